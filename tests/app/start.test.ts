import { afterAll, beforeAll, expect, test } from 'vitest'
import { App } from './driver'

let app: App
beforeAll(async () => {
  app = await App.start()
})
afterAll(() => app.close())

test('the page finds its command channel and a secure origin', async () => {
  expect(await app.eval(() => [isSecureContext, (window as never as { sorvela: { label: string } }).sorvela.label])).toEqual([true, 'main'])
  expect(await app.invoke('take_intents')).toEqual([])
})
