import { afterEach, beforeEach, expect, test } from 'vitest'
import { startServer, type Server } from '../server/server.mjs'
import { App, Key } from './driver'
import { save } from './editing'

let server: Server
let app: App
let id: string
beforeEach(async () => {
  server = await startServer()
  id = server.do.program!('memory')
  app = await App.start({ server })
})
afterEach(async () => {
  await app.close()
  server.close()
})

const program = 'Как запоминать надолго'
const network = (event: 'online' | 'offline') => app.eval((name) => void window.dispatchEvent(new Event(name)), event)

/** Presses whatever leads on, answering questions with the first option. Answers what the screen was about. */
const press = () =>
  app.eval(() => {
    const page = document.querySelector('.authed-right')!
    const title = page.querySelector('h1')?.textContent?.trim() ?? ''
    const option = page.querySelector<HTMLInputElement>('.quiz__option input')
    if (option && !page.querySelector('.quiz__option input:checked')) option.click()
    const buttons = [...page.querySelectorAll<HTMLButtonElement>('button:not(:disabled)')]
    const ways =
      /^(Ответить|Следующий|Посмотреть|Завершить(?! по тесту)|Пропустить|Проверить карт|Открыть инт|Показать|Хорошо|Дальше|Начать|Перейти|Продолжить)/
    const next =
      buttons.find((button) => ways.test(button.textContent!.trim())) ??
      page.querySelector<HTMLButtonElement>('.session-arrow--next:not(:disabled)')
    if (next?.title) sessionStorage.setItem(next.title, 'pressed')
    next?.click()
    return title
  })
const learnUntil = (heading: string) => expect.poll(press, { timeout: 100_000, interval: 250 }).toBe(heading)

const waiting = () =>
  app.sql("SELECT count(*) FROM local_outbox WHERE entity_kind='program_learning' AND sync_receipt IS NULL")

async function open(title = program) {
  await app.invoke('session_login', { email: 'anna@example.org', password: 'secret' })
  await network('online')
  const ready = "SELECT min(thumbnails_complete) FROM local_deck_downloads WHERE root_kind='program'"
  await expect.poll(() => app.sql(ready), { timeout: 60_000 }).toEqual(['1'])
  await app.click(`text=${title}`)
}

async function disconnect() {
  server.faults.push({ match: '*', times: 0, drop: 'before' })
  await network('online') // looks for the server, and finds none
}
async function connect() {
  server.faults.length = 0
  await network('online')
}

test('a learner goes through a program, half of it without the server', { timeout: 240_000 }, async () => {
  await open()
  await learnUntil('Изучение темы завершено')

  await disconnect()
  await learnUntil('Работа с конспектом завершена')
  expect(Number(waiting())).toBeGreaterThan(0)

  await connect()
  await expect.poll(waiting, { timeout: 30_000 }).toEqual(['0'])
  await learnUntil('Программа завершена')
  expect(await app.eval(() => Object.keys(sessionStorage))).toContain('Завершить работу с конспектом')
  const refused = "SELECT sync_receipt FROM local_outbox WHERE json_extract(sync_receipt,'$.status')!='applied'"
  expect(app.sql(refused)).toEqual([])
})

test('a module that is updated under its learner begins anew', { timeout: 240_000 }, async () => {
  await open()
  await learnUntil('Что я забываю чаще всего')
  await server.do.updateModule!(id)
  const dialog = () => app.eval(() => document.querySelector('.app-dialog__title')?.textContent)
  // The device hears of it with its next step.
  await expect.poll(() => press().then(dialog), { timeout: 30_000, interval: 250 }).toBe('Модуль обновлён')
  await app.click('text=Начать')
  await learnUntil('Программа завершена')
})

test('a learner hears why the server refused what was done offline, and goes on', { timeout: 240_000 }, async () => {
  await open()
  await disconnect()
  await learnUntil('Узнать и вспомнить')
  await server.do.renewProgram!(id)
  await connect()
  await expect.poll(() => app.text(), { timeout: 30_000 }).toContain('Материалы программы изменились.')
  await app.click('text=На страницу программы')
  await expect.poll(() => app.text()).toContain('Последние шаги с этого устройства в неё не вошли')
  await learnUntil('Программа завершена')
})

test('work done offline waits while the program is suspended', { timeout: 240_000 }, async () => {
  await open()
  await disconnect()
  await learnUntil('Узнать и вспомнить')
  const before = waiting()
  await server.do.suspendProgram!(id)
  await connect()
  const text = () => app.eval(() => document.querySelector('.authed-right')!.textContent!)
  await expect.poll(text, { timeout: 30_000 }).toContain('Доступ к программе приостановлен')
  expect(await text()).not.toContain('продолжите отсюда')
  expect(waiting()).toEqual(before)

  await server.do.suspendProgram!(id, true)
  await app.click('text=Библиотека')
  await app.click('text=Синхронизировать')
  await expect.poll(waiting, { timeout: 30_000 }).toEqual(['0'])
  await app.click(`text=${program}`)
  await learnUntil('Изучение темы завершено')
})

test('the AI grades the notes beside the final test, once more after a failure', { timeout: 240_000 }, async () => {
  server.do.program!('moon')
  await open('Луна рядом с нами')
  await learnUntil('Работа с конспектом завершена')
  server.do.failAi!()
  await learnUntil('Тест завершён')
  await app.click('text=Повторить проверку')
  await expect.poll(() => app.text(), { timeout: 30_000 }).toContain('Программа завершена')
  expect(await app.text('.program-result')).toMatch(/Конспект\s+3,0/)
})

const deck = 'Память и повторение'
/** Chooses from the menu of a program's deck. */
async function act(action: string) {
  await app.click('text=Колоды')
  await app.click(`[aria-label="Действия: ${deck}"]`)
  await app.click(`text=${action}`)
}

test('a deck is learned within its program, along the route that was chosen', { timeout: 120_000 }, async () => {
  await server.do.addProgramRoute!(id, 'Коротко')
  await open()
  const back = async () => {
    await app.find('text=Все карточки: 3') // the page of the deck
    await app.click(`text=${program}`)
  }
  await act('Повторить')
  await app.find('text=Нет вопросов для повторения')

  await act('Учить')
  await app.click('[aria-label^="Выбрать маршрут обучения"]')
  await app.click('text=Коротко')
  await app.find('text=1 / 2') // a card and its quiz
  await app.click('text=выйти из режима обучения')
  await app.click('text=Выйти')
  await back()

  await act('Пройти тестирование')
  await app.find('text=1 / 1')
  await app.click('[aria-label^="Выбрать маршрут теста"]')
  await app.click('text=Все карточки')
  await app.find('text=1 / 3')
  await app.click('text=выйти из режима тестирования')
  await app.click('text=Завершить и выйти')
  await back()

  await act('Повторить')
  await app.click('text=Показать ответ')
  await app.click('text=Хорошо')
  await app.click('text=На страницу колоды')
  await back()
})

test('a way leads from a test of a program back to the program', { timeout: 120_000 }, async () => {
  await open()
  const isTest = () => app.eval(() => document.querySelector('.quiz__option') !== null)
  await expect.poll(async () => (await isTest()) || (await press()), { timeout: 60_000, interval: 250 }).toBe(true)
  await app.click(`text=${program}`)
  await app.find('text=Продолжить')
})

test('a program that teaches from an own deck lets its cards be edited', { timeout: 120_000 }, async () => {
  await server.do.ownProgramDeck!(id)
  await open()
  const isAtCard = () => app.eval(() => document.querySelector('.study-stage__card') !== null)
  await expect.poll(async () => (await isAtCard()) || (await press()), { timeout: 60_000, interval: 250 }).toBe(true)
  await app.click('[aria-label="Редактировать карточку"]')
  await app.click('[aria-label="Добавить текст"]')
  await app.keys('Проверено на себе')
  await save(app)
  await app.click('[aria-label="Закрыть редактор"]')
  await expect.poll(() => app.text('.authed-right')).toContain('Проверено на себе')
})

test('a learner deletes their own notes, not those of the program', { timeout: 120_000 }, async () => {
  await open()
  await app.click('text=Колоды')
  await app.click('text=Мой конспект')
  await app.click('text=Добавить карточку')
  await app.find('.app-dialog input:focus')
  await app.keys('Моя мысль')
  await app.click('text=Сохранить')
  await app.click('[aria-label="Закрыть редактор"]')
  const offered = async (card: string) => {
    await app.click(`[aria-label="Действия карточки «${card}»"]`)
    await app.find('[role=menu]')
    return app.eval(() => [...document.querySelectorAll('[role=menuitem]')].map((item) => item.textContent!.trim()))
  }
  expect(await offered('Что я забываю чаще всего')).toEqual(['Редактировать'])
  await app.keys(Key.Escape)
  expect(await offered('Моя мысль')).toEqual(['Редактировать', 'Удалить'])
  await app.click('text=Удалить')
  await app.click('.global-confirm .btn-danger')
  await app.find('text=Все карточки: 2')
})

test('the assistant leads back to the note that it was asked about', { timeout: 120_000 }, async () => {
  await open()
  await app.click('text=Колоды')
  await app.click('text=Мой конспект')
  await app.click('text=Мой план повторений')
  await app.find('.card-workspace')
  await app.click('.ai-launcher')
  await app.click('.ai-action__run[aria-label^="Предложи вопрос"]')
  await app.find('.ai-message')
  await app.click('[aria-label="Закрыть AI Сорвела"]')
  await app.click('[aria-label="Закрыть редактор"]')
  await app.click('.ai-launcher')
  await app.click('.ai-source')
  await app.find('.card-workspace')
})

test('a deck of a program leaves the device, and comes back to go on', { timeout: 120_000 }, async () => {
  await open()
  await app.click('text=Начать')
  const route = async () => {
    await app.click('text=Маршрут изучения')
    return app.text('.program-now')
  }
  await act('Удалить с устройства')
  await app.click('.app-dialog .btn-danger')
  await expect.poll(route, { timeout: 20_000 }).toContain('Материалы модуля отсутствуют на устройстве')
  await act('Скачать на устройство')
  await expect.poll(route, { timeout: 30_000 }).toContain('Начать')
})
