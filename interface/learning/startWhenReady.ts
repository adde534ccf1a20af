import { errorCode } from '@/shared/errors'
import type { AwaitedLearning } from '@/profile/account'
import type { Profile } from '@/profile/profile'
import { LearningRouteUpdated } from './learningRouteUpdated'

/** Cards can be studied as they were before the last edits, so nobody waits for ever. */
const studyWaitMs = 15_000

const words: Record<NonNullable<AwaitedLearning>, string> = {
  edits: 'Отправляем ваши правки, чтобы они вошли в обучение…',
  download: 'Загружаем учебные данные…',
}

interface Start<Started> {
  deck?: string
  start: () => Promise<Started>
  /** It can begin with the material as it was before the last edits. */
  canBeOlder?: boolean
  /** Hears that it began without the last edits. */
  tellOlder?: () => void
  /** Hears why it takes longer. */
  say: (text: string) => void
}

/**
 * The server makes the questions of a deck from its cards. Whoever learns right after an edit, or after signing in, waits
 * for the synchronisation that brings them.
 */
export async function startWhenReady<Started>(
  { account, work }: Pick<Profile, 'account' | 'work'>,
  { deck, start, canBeOlder = false, tellOlder, say }: Start<Started>,
): Promise<Started> {
  // Nothing that was begun may fail because this can't be told.
  const ask = async () => work?.awaitedLearning(deck).catch(() => null)
  const awaited = await ask()
  if (!work || !awaited) return start()
  // Something may be learned without it, as what was begun before signing in.
  if (awaited === 'download') {
    try {
      return await start()
    } catch (failure) {
      if (failure instanceof LearningRouteUpdated || errorCode(failure) === 'local_missing') throw failure
    }
  }
  if (account?.online || !account?.connectionChecked) {
    say(words[awaited])
    const isHere = work.bringLearning(deck)
    const enough = awaited === 'edits' && canBeOlder
    await (enough ? Promise.race([isHere, new Promise((done) => setTimeout(done, studyWaitMs))]) : isHere)
  }
  try {
    const started = await start()
    if (awaited === 'edits' && (await ask())) tellOlder?.()
    return started
  } catch (failure) {
    if (failure instanceof LearningRouteUpdated || !account?.online || !(await ask())) throw failure
    throw new Error('Сервер пока не подготовил учебные данные. Попробуйте через минуту.', { cause: failure })
  }
}
