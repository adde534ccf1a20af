import { expect, test, vi } from 'vitest'
import type { AwaitedLearning } from '@/profile/account'
import type { Profile } from '@/profile/profile'
import { startWhenReady } from './startWhenReady'

const refused = () => Object.assign(new Error('Подключитесь к сети'), { code: 'learning_changes_pending' })

/** `awaited`: what the server still owes the deck, and after `bringLearning` what it owes then. */
function deck({
  awaited = ['edits', null] as AwaitedLearning[],
  online = true,
  isBack = false,
  brings = () => Promise.resolve(),
}) {
  const said: string[] = []
  const start = vi.fn(async () => {
    if (awaited[0]) throw refused()
    return 'started'
  })
  const bringLearning = vi.fn(async () => {
    await brings()
    awaited.shift()
  })
  const account = { online, connectionChecked: true }
  const profile = {
    account: Object.assign(account, { checkConnection: async () => void (account.online = isBack) }),
    work: { awaitedLearning: async () => awaited[0], bringLearning },
  } as unknown as Profile
  const begin = (canBeOlder?: (started: string) => boolean) =>
    startWhenReady(profile, {
      ...{ plan: { deck: 'D' }, start, canBeOlder, say: (text: string) => said.push(text) },
      tellOlder: () => said.push('older'),
    })
  return { begin, start, said, bringLearning, profile }
}

test('waits for what the server makes of the cards, and says so', async () => {
  const edited = deck({})
  expect(await edited.begin()).toBe('started')
  expect(edited.said).toEqual(['Отправляем ваши правки, чтобы они вошли в обучение…'])
  expect(edited.start).toHaveBeenCalledTimes(1)

  const nothing = deck({ awaited: [null] })
  expect(await nothing.begin()).toBe('started')
  expect(nothing.bringLearning).not.toHaveBeenCalled()
})

test('without a connection nobody waits, and a server that fails is named', async () => {
  const away = deck({ online: false })
  await expect(away.begin()).rejects.toThrow('Подключитесь к сети')
  expect(away.bringLearning).not.toHaveBeenCalled()
  expect(await deck({ online: false, isBack: true }).begin()).toBe('started')
  await expect(deck({ awaited: ['edits', 'edits'] }).begin()).rejects.toThrow('Сервер пока не подготовил')
  for (const online of [true, false]) {
    await expect(deck({ awaited: ['refused', 'refused'], online }).begin()).rejects.toThrow('Сервер не принял')
  }
})

test('what was begun stays begun when nobody can tell any more whether edits are missing', async () => {
  const edited = deck({})
  edited.profile.work!.awaitedLearning = vi.fn().mockResolvedValueOnce('edits').mockRejectedValue(new Error('closed'))
  expect(await edited.begin()).toBe('started')
})

test('cards that can be studied as they were are not waited for without end', async () => {
  vi.useFakeTimers()
  const slow = deck({ brings: () => new Promise(() => {}) })
  slow.start.mockResolvedValue('started')
  const begun = slow.begin(() => true)
  await vi.advanceTimersByTimeAsync(15_000)
  expect(await begun).toBe('started')
  expect(slow.said.at(-1)).toBe('older')

  const emptied = deck({ brings: () => new Promise((done) => setTimeout(done, 60_000)) })
  emptied.start.mockResolvedValueOnce('nothing').mockResolvedValue('started')
  const complete = emptied.begin((started) => started !== 'nothing')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await complete).toBe('started')

  const made = deck({ brings: () => new Promise((done) => setTimeout(done, 60_000)) }).begin(() => true)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await made).toBe('started')
  vi.useRealTimers()
})
