import { flushPromises, mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { session, type SessionStatus } from '@/native/bridge'
import { useSession, type Session } from './useSession'

const local: SessionStatus = { state: 'local', installation_id: 'i', context_id: 'c' }
const ready = (device: string): SessionStatus => ({
  state: 'ready',
  profile: { user_id: 'u', workspace_id: 'w', device_id: device, name: '', email: '', workspace_name: '' },
  can_read_own: true,
  can_create: true,
  is_platform_admin: false,
  download_quota_bytes: 0,
})

let answers: { command: string; resolve(answer: unknown): void; reject(error: unknown): void }[]
const answer = async (command: string, value: unknown) => {
  const index = answers.findIndex((asked) => asked.command === command)
  const [asked] = answers.splice(index, 1)
  if (value instanceof Error) asked!.reject(value)
  else asked!.resolve(value)
  await flushPromises()
}

const followers = {
  prepare: async () => {},
  apply: vi.fn(),
  connected: vi.fn(),
  disconnected: vi.fn(),
  returned: vi.fn(),
}
let held: Session
let page: VueWrapper
beforeEach(async () => {
  vi.clearAllMocks()
  answers = []
  window.sorvela = {
    label: 'main',
    invoke: (command) => new Promise((resolve, reject) => answers.push({ command, resolve, reject })),
    listen: async () => () => {},
  }
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/', component: {} }] })
  const component = { render: () => null, setup: () => void (held = useSession(followers)) }
  page = mount(component, { global: { plugins: [router] } })
  await flushPromises()
})
afterEach(() => {
  page.unmount()
  delete window.sorvela
})

test('what was asked before a sign-in never replaces its answer', async () => {
  const signIn = held.act(async () => held.acceptFromServer(await session.login('a@b.c', 'secret')), vi.fn())
  await answer('session_login', ready('d'))
  await answer('session_status', local)
  await signIn
  expect(held.status.value).toEqual(ready('d'))
  expect(followers.connected).toHaveBeenCalledOnce()
})

test('whoever asks for the connection right after the start waits for the answer', async () => {
  const asked = held.check().then(() => held.online.value)
  await answer('session_status', ready('d'))
  await answer('session_revalidate', ready('d'))
  expect(await asked).toBe(true)
  expect(answers).toEqual([])
})

test('a lost server leaves the account open, and another device of it starts unconnected', async () => {
  await answer('session_status', ready('d'))
  await answer('session_revalidate', ready('d'))
  expect(held.online.value).toBe(true)

  void held.check()
  await answer('session_status', ready('d'))
  await answer('session_revalidate', new Error('network'))
  await answer('session_status', ready('d'))
  expect([held.status.value.state, held.online.value, held.checked.value]).toEqual(['ready', false, true])
  expect(followers.disconnected).toHaveBeenCalledOnce()
  expect(followers.apply).toHaveBeenCalledOnce()

  // A full disk is no lost server.
  void held.check()
  await answer('session_status', ready('d'))
  await answer('session_revalidate', Object.assign(new Error(), { code: 'local_no_space' }))
  expect(held.online.value).toBe(true)

  held.accept(ready('other'))
  expect(held.checked.value).toBe(false)
})

test('a check that is asked for while the user acts comes afterwards', async () => {
  await answer('session_status', ready('d'))
  await answer('session_revalidate', ready('d'))
  const work = held.act(() => session.devices(), vi.fn())
  void held.check()
  expect(answers.map(({ command }) => command)).toEqual(['session_devices'])
  await answer('session_devices', [])
  await work
  expect(answers.map(({ command }) => command)).toEqual(['session_status'])
})
