import { errorCode } from '@/shared/errors'
import type { AwaitedLearning, LearningPlan } from '@/profile/account'
import type { Profile } from '@/profile/profile'
import { LearningRouteUpdated } from './learningRouteUpdated'

/** Cards can be studied as they were before the last edits, so nobody waits for ever. */
const studyWaitMs = 15_000

const sending = 'Отправляем ваши правки, чтобы они вошли в обучение…'
const words: Record<NonNullable<AwaitedLearning>, string> = {
  edits: sending,
  refused: sending,
  download: 'Загружаем учебные данные…',
}

const refusal =
  'Сервер не принял эту колоду или правки в ней. Причина указана в библиотеке: «Подробнее о синхронизации».'

interface Start<Started> {
  plan: LearningPlan
  start: () => Promise<Started>
  /** Whether it may go on with what it began with, from the material as it was before the last edits. */
  canBeOlder?: (started: Started) => boolean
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
  { plan, start, canBeOlder, tellOlder, say }: Start<Started>,
): Promise<Started> {
  // Nothing that was begun may fail because this can't be told.
  const ask = async () => work?.awaitedLearning(plan).catch(() => null)
  const awaited = await ask()
  if (!work || !awaited) return start()
  // Something may be learned without it, as what was begun before signing in.
  if (awaited !== 'edits') {
    try {
      return await start()
    } catch (failure) {
      if (failure instanceof LearningRouteUpdated || errorCode(failure) === 'local_missing') throw failure
    }
  }
  const bring = () => {
    say(words[awaited])
    return work.bringLearning(plan)
  }
  let isHere = account?.online || !account?.connectionChecked ? bring() : undefined
  const patience = new Promise((done) => setTimeout(done, studyWaitMs))
  await (awaited === 'edits' && canBeOlder ? Promise.race([isHere, patience]) : isHere)
  const begin = async () => {
    try {
      const started = await start()
      if (!isHere || !canBeOlder || canBeOlder(started)) return started
    } catch (failure) {
      if (failure instanceof LearningRouteUpdated) throw failure
      // Nothing older is here to begin with, as of a new deck. The connection that would bring it may be back.
      if (!isHere) await account?.checkConnection()
      if (!isHere && !account?.online) throw failure
    }
    await (isHere ??= bring())
    return start()
  }
  try {
    const started = await begin()
    if (awaited === 'edits' && (await ask()) === 'edits') tellOlder?.()
    return started
  } catch (failure) {
    const missing = failure instanceof LearningRouteUpdated ? null : await ask()
    if (missing === 'refused') throw new Error(refusal, { cause: failure })
    if (!missing || !account?.online) throw failure
    throw new Error('Сервер пока не подготовил учебные данные. Попробуйте через минуту.', { cause: failure })
  }
}
