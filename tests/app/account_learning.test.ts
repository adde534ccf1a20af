import { afterEach, beforeEach, test } from 'vitest'
import { startServer, type Server } from '../server/server.mjs'
import { App, Key } from './driver'
import { makeDeck } from './material'

// What a learner does in an account right after doing something else, before the next synchronisation would have come.
let server: Server
let app: App
beforeEach(async () => {
  server = await startServer()
  app = await App.start({ server })
})
afterEach(async () => {
  await app.close()
  server.close()
})

async function signIn() {
  await app.click('text=Войти в аккаунт')
  await app.type('input[name=email]', 'anna@example.org')
  await app.type('input[name=password]', 'secret')
  await app.click('.login-form [type=submit]')
  await app.find('text=Меню аккаунта')
}
const shown = (text: string) => app.until((wanted) => document.body.innerText.includes(wanted), text)
const openDeck = () => app.click('text=Столицы Европы')

test('a deck is learned right after it was made, and right after the first sign-in', async () => {
  await makeDeck(app, 2)
  await app.restart()
  await openDeck()
  await app.click('text=Учить')
  await shown('1 / 4')
  await app.click('[aria-label="Следующий шаг"]')
  await shown('2 / 4')
  await app.click('text=Библиотека')

  await signIn()
  await openDeck()
  await app.click('text=Пройти тестирование')
  await shown('1 / 2')
  await app.click('text=Библиотека')
  await openDeck()
  await app.click('text=Учить')
  await shown('2 / 4')

  await app.click('text=Библиотека')
  await app.click('text=Создать колоду / подборку')
  await app.type('#create-material input', 'Реки' + Key.Enter)
  await app.type('[role=dialog] input', 'Сена' + Key.Enter)
  await app.find('.workspace-title')
  await app.keys(Key.Escape)
  await app.click('text=Учить')
  await shown('1 / 1')
})
