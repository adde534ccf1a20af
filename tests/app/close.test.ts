import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { App } from './driver'

let app: App
beforeEach(async () => {
  app = await App.start()
})
afterEach(() => app.close())

const log = () => readFileSync(join(app.profile, 'desktop.log'), 'utf8').trim().split('\n').map(line => JSON.parse(line))
const closeRecords = () => log().filter(record => record.event === 'window_close').map(record => record.result.status)

test('the page settles its work and the application ends', async () => {
  await app.invoke('request_window_close')
  await app.ended()
  expect(closeRecords()).toEqual(['waiting', 'ready'])
})

test('a silent page may be closed by force after five seconds, or kept', async () => {
  // A page that never answers: its own listeners are gone.
  await app.eval(() => {
    window.addEventListener('native:desktop-close', event => event.stopImmediatePropagation(), true)
  })
  await app.eval(() => location.replace('/thumbnail.html'))
  await app.until(() => location.pathname === '/thumbnail.html' && 'sorvela' in window)
  const begun = Date.now()
  await app.invoke('request_window_close')
  expect(await app.asked()).toEqual([{ ask: 'Закрыть Сорвелу принудительно?', buttons: ['Остаться', 'Закрыть принудительно'] }])
  expect(Date.now() - begun).toBeGreaterThan(4900)
  expect(await app.invoke('finish_close', { requestId: 1 })).toBe(false)
  app.answer('Остаться')

  await app.until(async () => {
    const { invoke } = (window as never as { sorvela: { invoke(c: string, a?: object): Promise<unknown> } }).sorvela
    await invoke('request_window_close')
    return invoke('finish_close', { requestId: 2 })
  })
  expect(await app.invoke('finish_close', { requestId: 2, confirmed: false })).toBe(true)
  await app.invoke('request_window_close')
  await app.asked(2)
  app.answer('Закрыть принудительно')
  await app.ended()
  expect(closeRecords()).toEqual([])
})
