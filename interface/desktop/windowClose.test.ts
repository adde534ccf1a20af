import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { registerCloseGuard, type CloseAnswer } from '@/shared/closeGuard'
import { useUiStore } from '@/shared/ui'
import { replaceWindowShell } from '@/native/shell'
import { answerCloseRequest } from './windowClose'

let log: unknown[]
let pending: boolean
let refusal: unknown
let restore = () => {}
let unregister = () => {}

beforeEach(() => {
  setActivePinia(createPinia())
  log = []
  pending = true
  refusal = undefined
  restore = replaceWindowShell({
    label: 'main',
    listen: async () => () => {},
    async invoke(command, args) {
      log.push(command === 'request_window_close' ? 'requested' : (args?.confirmed ?? 'acknowledge'))
      if (args?.confirmed && refusal) throw refusal
      return pending
    },
  })
})
afterEach(() => {
  restore()
  unregister()
})

const steps = {
  settleWrites: async () => void log.push('settled'),
  prepare: () => void log.push('prepared'),
  recover: () => void log.push('recovered'),
}
const editor = (answer: CloseAnswer) => {
  unregister = registerCloseGuard({ id: 'editor', isDirty: () => true, requestClose: async () => answer })
}

test('the window closes once its edits are saved', async () => {
  await answerCloseRequest(1, steps)
  expect(log).toEqual(['acknowledge', 'settled', 'prepared', true])
})

test('a request that the native half has taken over is left alone', async () => {
  pending = false
  await answerCloseRequest(1, steps)
  expect(log).toEqual(['acknowledge'])
})

test('an editor may keep the window', async () => {
  editor('cancelled')
  await answerCloseRequest(1, steps)
  expect(log).toEqual(['acknowledge', 'settled', false])
})

test('who keeps a window that takes long to close can work on in it', async () => {
  await answerCloseRequest(1, { ...steps, prepare: () => void (pending = false) })
  expect(log).toEqual(['acknowledge', 'settled', true, 'recovered'])
})

test('an editor that lets the window go after the user had kept it closes it with a new request', async () => {
  const requestClose = async (): Promise<CloseAnswer> => {
    pending = false
    return 'closed'
  }
  unregister = registerCloseGuard({ id: 'editor', isDirty: () => true, requestClose })
  await answerCloseRequest(1, steps)
  expect(log).toEqual(['acknowledge', 'settled', 'acknowledge', 'recovered', 'requested'])
})

test('edits that cannot be saved keep the window unless their author gives them up', async () => {
  editor('cancelled')
  const settleWrites = () => Promise.reject({ code: 'local_no_space', message: 'Нет места на диске.' })
  const ui = useUiStore()
  const answer = async (giveUp: boolean) => {
    log = []
    const answered = answerCloseRequest(1, { ...steps, settleWrites })
    await vi.waitFor(() => expect(ui.confirmOpen).toBe(true))
    expect(ui.confirmMessage).toMatch(/^Нет места на диске\./)
    ui.resolveConfirm(giveUp)
    await answered
    return log
  }
  expect(await answer(false)).toEqual(['acknowledge', 'recovered', false])
  expect(ui.toastText).toBe('Нет места на диске.')
  expect(await answer(true)).toEqual(['acknowledge', 'acknowledge', 'prepared', true])
})

const broken = () => {
  throw new TypeError('settle is not a function')
}
test.each([
  ['the editor', { requestClose: async () => broken() }, {}],
  ['the question whether anything is unsaved', { isDirty: broken }, {}],
  ['the last preparations', {}, { prepare: broken }],
])('a fault in %s keeps the window only as long as the user wants', async (_, guard, step) => {
  unregister = registerCloseGuard({ id: 'editor', isDirty: () => true, requestClose: async () => 'closed', ...guard })
  const ui = useUiStore()
  for (const giveUp of [false, true]) {
    log = []
    const closes = answerCloseRequest(1, { ...steps, ...step })
    await vi.waitFor(() => expect(ui.confirmOpen).toBe(true))
    expect(log).not.toContain(true)
    ui.resolveConfirm(giveUp)
    expect([await closes, log.at(-1)]).toEqual([giveUp, giveUp])
  }
})

test('a close that fails in the native half leaves a working window', async () => {
  refusal = 'Не удалось установить обновление.'
  await answerCloseRequest(1, steps)
  expect(log).toEqual(['acknowledge', 'settled', 'prepared', true, 'recovered', false])
  expect(useUiStore().toastText).toBe(refusal)
})
