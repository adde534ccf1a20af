import { afterEach, expect, test, vi } from 'vitest'
import { archives, errorCode, errorText, HttpError, renderThumbnail, server, subscribeImageDrop } from './bridge'
import { stableKey } from '@/shared/stableKey'
import { replaceWindowShell } from './shell'

const identity = { installation_id: 'i', context_id: 'c' }
let restore = () => {}
afterEach(() => restore())

function shell(invoke: (command: string, args?: Record<string, unknown>) => Promise<unknown>) {
  const listeners: ((payload: unknown) => void)[] = []
  restore = replaceWindowShell({
    label: 'main',
    invoke,
    listen: async (_, handler) => (listeners.push(handler), () => {}),
  })
  return listeners
}

test.each([
  [{ code: 'local_conflict', message: 'Данные изменились.' }, 'Данные изменились.', 'local_conflict'],
  ['invalid args', 'Не удалось выполнить действие.', undefined],
  [{ message: 5, code: 7 }, 'Не удалось выполнить действие.', undefined],
  [null, 'Не удалось выполнить действие.', undefined],
])('the message and the code of %j', (error, message, code) => {
  expect([errorText(error), errorCode(error)]).toEqual([message, code])
})

test('pictures wait their turn for the renderer, also behind one that fails', async () => {
  let isDrawing = false
  shell(async (_, args) => {
    if (isDrawing) throw 'busy'
    isDrawing = true
    await new Promise((done) => setTimeout(done))
    isDrawing = false
    if (args!.bundle === 'broken') throw 'not drawn'
    return args!.bundle
  })
  const pictures = ['small', 'broken', 'preview'].map((bundle) => renderThumbnail(bundle, false).catch(String))
  expect(await Promise.all(pictures)).toEqual(['small', 'not drawn', 'preview'])
})

test('server failures of the account commands become HTTP errors, others pass unchanged', async () => {
  const refused = { code: 'x', message: 'Пароль неверен.', status: 422, request_id: 'r' }
  shell(() => Promise.reject(refused))
  const error = await server.profile(identity, { type: 'update_name' }).catch((caught: unknown) => caught)
  expect(error).toBeInstanceOf(HttpError)
  expect(error).toMatchObject({ status: 422, requestId: 'r', message: 'Пароль неверен.', data: refused })

  restore()
  const offline = { code: 'network', message: 'Нет связи.', status: null }
  shell(() => Promise.reject(offline))
  await expect(server.ai(identity, { method: 'GET', path: '/ai' })).rejects.toBe(offline)
})

test.each([
  [404, { message: 'Not found' }, 'Ресурс не найден', false],
  [500, { error: { message: 'Сбой сервера' } }, 'Сбой сервера', false],
  [500, null, 'Не удалось выполнить запрос', false],
  [403, { feature: 'ai' }, 'Не удалось выполнить запрос', true],
  [409, { code: 'limit_reached', resource: 'cards' }, 'Не удалось выполнить запрос', true],
])('HTTP status %i with %j', (status, data, message, stale) => {
  const heard = vi.fn()
  window.addEventListener('sorvela:access-state-stale', heard, { once: true })
  expect(new HttpError('GET', '/', status, data).message).toBe(message)
  expect(heard).toHaveBeenCalledTimes(stale ? 1 : 0)
  window.removeEventListener('sorvela:access-state-stale', heard)
})

test('an aborted AI request is not sent, and a late answer is dropped', async () => {
  const invoke = vi.fn(async () => 'answer')
  shell(invoke)
  const controller = new AbortController()
  const request = server.ai(identity, { method: 'GET', path: '/ai' }, controller.signal)
  controller.abort()
  await expect(request).rejects.toMatchObject({ name: 'AbortError' })
  await expect(server.ai(identity, { method: 'GET', path: '/ai' }, controller.signal)).rejects.toThrow()
  expect(invoke).toHaveBeenCalledTimes(1)
})

test('archive answers are unwrapped and dropped images become files', async () => {
  const listeners = shell(async (command) =>
    command === 'archive_http' ? { data: 7 } : [{ name: 'a.png', mime: 'image/png', data: btoa('\x89PNG') }],
  )
  expect(await archives.request(identity, {})).toBe(7)
  let files: File[] = []
  await subscribeImageDrop(async (drop) => {
    files = await drop.read()
  })
  listeners[0]!({ id: 'd', x: 1, y: 2 })
  await vi.waitFor(() => expect(files).toHaveLength(1))
  expect([files[0]!.name, files[0]!.type, [...new Uint8Array(await files[0]!.arrayBuffer())]]).toEqual([
    'a.png',
    'image/png',
    [0x89, 0x50, 0x4e, 0x47],
  ])
})

test('the stable key ignores the order of members and absent ones', () => {
  expect(stableKey({ b: [1, null], a: undefined, c: { y: 'ё', x: 1 } })).toBe(
    stableKey({ c: { x: 1, y: 'ё' }, b: [1, undefined] }),
  )
  expect(stableKey({ a: 1 })).not.toBe(stableKey({ a: '1' }))
})
