import { afterAll, beforeAll, expect, test } from 'vitest'
import { startServer, type Server } from '../server/server.mjs'
import { App } from './driver'
import { makeDeck } from './material'

let server: Server
let app: App
beforeAll(async () => {
  server = await startServer()
  app = await App.start({ server, touch: true, display: { width: 900, height: 820 } })
  await app.resize(900, 820)
  await app.invoke('session_login', { email: 'anna@example.org', password: 'secret' })
  await app.eval(() => void window.dispatchEvent(new Event('online')))
  await app.until(() => !document.body.innerText.includes('Войти в аккаунт'))
  await makeDeck(app, 2)
})
afterAll(async () => {
  await app.close()
  server.close()
})

test('a finger brings the panel in and puts it away', async () => {
  await app.click('text=Столицы Европы')
  await app.find('.ai-launcher')
  await app.drag([700, 600], [600, 610])
  await app.find('.ai-panel')
  await app.until(() => document.querySelector('.ai-panel')!.getAnimations().length === 0)
  await app.drag([650, 300], [760, 310])
  await app.until(() => !document.querySelector('.ai-panel'))
  await app.drag([700, 500], [640, 620])
  expect(await app.eval(() => !!document.querySelector('.ai-panel'))).toBe(false)
})
