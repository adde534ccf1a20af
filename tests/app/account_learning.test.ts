import { afterEach, beforeEach, test } from 'vitest'
import { startServer, type Server } from '../server/server.mjs'
import { App, Key } from './driver'
import { save } from './editing'
import { makeDeck } from './material'
import { signIn } from './signIn'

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

async function enter() {
  await signIn(app)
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

  await enter()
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

test('a deck from another device is learned while the server is still listing what there is', async () => {
  const learn = async () => {
    await enter()
    await openDeck()
    await app.click('text=Учить')
    await shown('1 / 4')
  }
  await makeDeck(app, 2)
  await learn()
  await app.close()
  app = await App.start({ server })
  server.faults.push({ match: 'GET /sync/library*', delay: 5000 })
  await learn()
})

/** Answers the question on the screen by the card it belongs to. */
async function answer(right: boolean) {
  await app.find('.quiz__option')
  await app.eval((wanted) => {
    const prompt = document.querySelector('.question-panel__header h1')!.textContent!.trim()
    const options = [...document.querySelectorAll<HTMLLabelElement>('.quiz__option')]
    options.find((option) => (option.innerText.trim() === prompt) === wanted)!.click()
  }, right)
  await app.click('text=Ответить')
  await shown(right ? 'Верно' : 'Есть ошибка')
}
async function pickCard(title: string) {
  await app.click('[role=dialog] .btn-small')
  await app.keys(title)
  await shown('Доступно: 1')
  await app.click('text=Выбрать все')
  await app.keys(Key.Escape)
}

test('the mistakes of a test and a selection are learned as they are now', async () => {
  server.do.set({ renameResultRoutes: true })
  await makeDeck(app, 3)
  await enter()
  await openDeck()
  await app.click('[aria-label="Выбрать маршрут тестирования"]')
  await app.click('text=Все тесты')
  await app.keys(Key.Escape)
  await app.click('text=Пройти тестирование')
  await answer(false)
  await app.click('text=Следующий вопрос')
  await answer(true)
  await app.click('text=Следующий вопрос')
  await answer(false)
  await app.click('text=Завершить тест')
  await app.click('text=Создать маршрут по ошибкам')
  await app.click('text=Учить')
  await shown('1 / 4')

  await app.click('text=Библиотека')
  await app.click('text=Создать колоду / подборку')
  await app.click('text=Подборка')
  await app.type('#create-material input', 'К уроку')
  await pickCard('Париж')
  server.faults.push({ match: 'POST /sync/push', delay: 3000 }) // time to see what the page says meanwhile
  await app.click('text=Создать подборку')
  await app.click('text=К уроку')
  await shown('Загружаем данные для повторения…')
  await app.click('text=Учить')
  await shown('1 / 2')
  await app.click('text=К уроку')
  await app.click('text=Добавить карточки')
  await pickCard('Рим')
  await app.click('text=Сохранить')
  await app.click('text=Учить')
  await app.click('text=Начать заново')
  await shown('1 / 4')
})

test('a review goes on after its cards were edited, also one from before the account', async () => {
  await makeDeck(app, 2)
  await app.restart()
  await openDeck()
  await app.click('text=Учить')
  await shown('1 / 4')
  await app.click('[aria-label="Следующий шаг"]')
  await shown('2 / 4')
  await app.click('text=Библиотека')
  await openDeck()
  await app.click('text=Запустить повторение: 2 вопроса')
  await app.find('text=Показать ответ')
  await app.click('text=Библиотека')

  await enter()
  await openDeck()
  for (const title of ['Париж', 'Рим']) {
    await app.click(`text=${title}`)
    await app.click('.assessment-rail__entry')
    await app.type('textarea[placeholder="Вопрос для повторения"]', ' Скажите вслух.')
    await app.click('.app-dialog .btn-primary')
    await save(app)
    await app.keys(Key.Escape)
    await app.until(() => !document.querySelector('.workspace-title'))
  }
  await app.click('text=Запустить повторение: 2 вопроса')
  await shown('Скажите вслух.')
  await app.click('text=Показать ответ')
  await app.click('.is-good')
  await shown('2 из 2')

  await app.click('[aria-label="Редактировать карточку"]')
  await app.type('.workspace-title', ' и окрестности')
  await save(app)
  await app.keys(Key.Escape)
  await shown('окрестности')
  await app.click('text=Показать ответ')
  await app.click('.is-good')
  await shown('Повторение завершено')
  await shown('2 вопроса.')
})

test('a selection that loses the cards of the built-in deck is studied on after the sign-in', async () => {
  await makeDeck(app, 2)
  await app.restart()
  await app.click('text=Создать колоду / подборку')
  await app.click('text=Подборка')
  await app.type('#create-material input', 'К уроку')
  for (const title of ['Париж', 'Четыре честные оценки', 'Рим']) await pickCard(title)
  await app.click('text=Создать подборку')
  await app.click('text=К уроку')
  await app.click('text=Учить')
  for (const step of ['1 / 6', '2 / 6']) {
    await shown(step)
    await app.click('[aria-label="Следующий шаг"]')
  }
  await shown('3 / 6')
  await app.click('text=Библиотека')

  await enter()
  await app.click('text=К уроку')
  await app.click('text=Учить')
  await shown('2 / 4')
})
