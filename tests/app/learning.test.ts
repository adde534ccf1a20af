import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test } from 'vitest'
import type { CardBundle } from '@/document/types'
import { startServer } from '../server/server.mjs'
import { App, Key } from './driver'
import { addCard, cardId, deckId, identity, learningSent, library, makeDeck, mutate } from './material'

let app: App
afterEach(() => app.close())

const next = () => app.click('[aria-label="Следующий шаг"]')
const shown = (text: string) => app.until((wanted) => document.body.innerText.includes(wanted), text)
const stored = (table: string) => Number(app.sql(`SELECT count(*) FROM ${table}`)[0])

async function openDeck() {
  await app.click('text=Столицы Европы')
  await app.find('text=Учить')
}

/** Answers the quiz on the screen by the card it belongs to. */
async function answerQuiz(right: boolean) {
  await app.find('.quiz__option')
  await app.eval((wanted) => {
    const prompt = document.querySelector('.question-panel__header h1')!.textContent!.trim()
    const options = [...document.querySelectorAll<HTMLLabelElement>('.quiz__option')]
    const hit = options.find((option) => (option.innerText.trim() === prompt) === wanted)!
    hit.click()
  }, right)
  await app.click('text=Ответить')
  await shown(right ? 'Верно' : 'Есть ошибка')
}

test('a deck is studied to its end over a restart, and its questions come up for review', async () => {
  app = await App.start()
  await makeDeck(app, 3)
  await app.restart()
  await openDeck()
  await app.click('text=Учить')
  await shown('1 / 6')
  await next()
  await shown('2 / 6')
  await app.keys(Key.Right)
  await shown('3 / 6')
  // The learner stands on a card that is gone when the session is opened again.
  await mutate(app, { kind: 'card', action: 'delete', id: cardId(2) })

  await app.restart()
  await openDeck()
  await app.click('text=Учить')
  await shown('Карточка удалена')
  // The second half of a slow double click must not pass the question by: that would end the run.
  await app.eval(async () => {
    const press = () => document.querySelector<HTMLElement>('[aria-label="Следующий шаг"]')!.click()
    press()
    while (!document.querySelector('.quiz__option')) await new Promise(requestAnimationFrame)
    press()
  })
  await answerQuiz(true)

  await app.restart()
  await openDeck()
  await app.click('text=Учить')
  await shown('Верно')
  await app.click('text=Дальше')
  await answerQuiz(false)
  await app.keys(Key.Enter)
  await answerQuiz(true)
  await app.click('text=Дальше')
  await shown('Изучение колоды завершено')
  await app.click('text=На страницу колоды')

  await app.click('text=Запустить повторение: 2 вопроса')
  await app.find('text=Показать ответ')
  await app.click('.question-panel__header')
  await app.keys(' ')
  await shown('Хорошо')
  // A hand that trembles gives one rating.
  await app.keys('33')
  await app.until(() => document.body.innerText.includes('Показать ответ'))
  expect(stored("local_outbox WHERE entity_kind='review_event'")).toBe(1)
  await app.click('text=Показать ответ')
  await app.click('.is-again')
  await shown('Повторение завершено')
  const queue = await library<{ items: { actions: { rating: string }[] }[] }>(app, {
    type: 'review',
    request: { type: 'queue', query: { deckId }, remember: false },
  })
  expect(queue.items.flatMap((item) => item.actions.map((action) => action.rating)).sort()).toEqual(['again', 'good'])
})

test('a card that is added to an imported deck is studied, and goes into the account as the server names it', async () => {
  const server = await startServer()
  onTestFinished(() => void server.close())
  // A file from an account has the deck's default route.
  const author = await App.start({ server })
  onTestFinished(() => author.close())
  await makeDeck(author, 2)
  server.do.user!('boris@example.org', 'secret')
  await author.invoke('session_login', { email: 'boris@example.org', password: 'secret' })
  await author.restart()
  await author.until(() => document.body.innerText.includes('Библиотека синхронизирована'))
  const file = join(author.data, 'Столицы.sorvela')
  const account = await identity(author)
  await author.invoke('archive_http', { identity: account, request: { type: 'refresh_permission', deck: deckId } })
  author.answer(file)
  await author.invoke('save_archive_export', { identity: account, localDeck: deckId })

  app = await App.start({ server })
  app.answer(file)
  const imported = await app.invoke<{ deckId: string }>('import_deck_archive', { identity: await identity(app) })
  await addCard(app, 2, imported.deckId)
  await app.restart()

  await openDeck()
  await app.click('text=Учить')
  for (const step of [1, 2, 3]) {
    await shown(`${step} / 6`)
    await next()
  }
  await answerQuiz(true)
  await app.click('text=Библиотека')

  await app.invoke('session_login', { email: 'anna@example.org', password: 'secret' })
  await app.restart()
  const opened = () =>
    app.sql("SELECT id FROM local_learning_server_records WHERE kind='route_item_progress' ORDER BY id")
  await expect.poll(() => opened().length, { timeout: 30_000 }).toBeGreaterThanOrEqual(3)
  const [route] = server.do.state!('anna@example.org').entities.filter(
    ({ kind, action }: Record<string, string>) => kind === 'route' && action === 'upsert',
  )
  expect(opened()).toEqual(route.data.unsectionedItems.map(({ id }: { id: string }) => id).sort())
}, 90_000)

test('a route test is answered to its result', async () => {
  app = await App.start()
  await makeDeck(app, 3)
  await app.restart()
  await openDeck()
  await app.click('[aria-label="Выбрать маршрут тестирования"]')
  await app.click('text=Все тесты')
  await app.click('.launch-panel .sidebar-item')
  // Skipped, looked at again and left: no question may become a dead end.
  const at = (place: string) =>
    app.until((wanted) => document.querySelector('.question-panel__header span')?.textContent === wanted, place)
  /** As many people do it, with a double click: it must not take the next question along. */
  const skip = async (next: string) => {
    await new Promise((done) => setTimeout(done, 700))
    await app.mouse('.session-arrow--next', { clicks: 2 })
    await at(next)
  }
  await at('1 / 3')
  await skip('2 / 3')
  await skip('3 / 3')
  // The arrow never ends a test.
  expect(await app.eval(() => document.querySelector<HTMLButtonElement>('.session-arrow--next')!.disabled)).toBe(true)
  await app.keys(Key.Left)
  await at('2 / 3')
  await app.keys(Key.Left)
  await at('1 / 3')
  await skip('2 / 3')
  await answerQuiz(false)
  await app.keys(Key.Left)
  await at('1 / 3')
  await answerQuiz(true)
  await app.keys(Key.Enter)
  await at('2 / 3')
  await app.click('text=Следующий вопрос')
  await answerQuiz(true)
  await app.click('text=Завершить тест')
  await shown('Верно 2 из 3')
  // Routes of one's own come with an account: a button that can only fail would mislead.
  expect(await app.text()).not.toContain('Создать маршрут')
  const [status] = app.sql("SELECT json_extract(test,'$.status') FROM local_learning_test_work")
  expect(status).toBe('completed')
})

test('the statistics count what a learner far from home has just answered', async () => {
  const server = await startServer()
  const email = 'boris@example.org'
  try {
    // Where the account's day always began before the device's.
    server.do.user!(email, 'secret', { timezone: 'Pacific/Kiritimati' })
    app = await App.start({ server, env: { TZ: 'Etc/GMT+12' } })
    await makeDeck(app, 1)
    await app.invoke('session_login', { email, password: 'secret' })
    await app.eval(() => void window.dispatchEvent(new Event('online')))
    await shown('Библиотека синхронизирована')
    await openDeck()
    await app.click('text=Учить')
    await next()
    await answerQuiz(true)
    await app.click('text=Дальше')
    await app.click('text=На страницу колоды')
    await learningSent(app)
    await app.click('text=Запустить повторение: 1 вопрос')
    await app.click('text=Показать ответ')
    await app.click('.is-good')
    await shown('Повторение завершено')
    await app.click('[aria-label="Открыть основные разделы"]')
    await app.click('text=Статистика')
    await shown('текущая серия: 1 день')
  } finally {
    server.close()
  }
})

test('the same learning gives the same figures before and after the first sign-in', { timeout: 120_000 }, async () => {
  const server = await startServer()
  onTestFinished(() => void server.close())
  app = await App.start({ server })
  await makeDeck(app, 2)
  const selection = '01JGZ6W2K3M4N5P6S000000001'
  const chosen = { deckKind: 'selection', lineId: selection, title: 'Подборка', cardIds: [cardId(0), cardId(1)] }
  await mutate(app, { kind: 'deck', action: 'create', id: selection, ...chosen })
  await app.restart()
  const open = (place: object) =>
    app.eval(
      (to) => void (document.querySelector('#app') as any).__vue_app__.config.globalProperties.$router.push(to),
      place,
    )
  async function rate(questions: number, grade: string) {
    for (; questions > 0; --questions) {
      await app.click('text=Показать ответ')
      await app.click(grade)
    }
    await shown('Повторение завершено')
  }

  for (const studied of [deckId, selection]) {
    await open({ name: 'deck.study', params: { deckId: studied } })
    await shown('1 / 4')
    await next()
    await shown('2 / 4')
    await next()
    for (let quiz = 0; quiz < 2; ++quiz) {
      await answerQuiz(true)
      await app.click('text=Дальше')
    }
    await app.click('text=На страницу колоды')
    await app.find('text=Учить')
  }
  await app.click('text=Запустить повторение: 2 вопроса')
  await rate(2, '.is-good')

  const { bundle, localRevision } = await library<{ bundle: CardBundle; localRevision: number }>(app, {
    type: 'card',
    id: cardId(0),
  })
  bundle.recallItems[0]!.prompt = 'Столица Франции?'
  await mutate(app, { kind: 'card', action: 'update', id: cardId(0), expectedLocalRevision: localRevision, bundle })
  for (const number of [2, 3, 4]) await addCard(app, number)
  await app.restart()
  await openDeck()
  // Nothing is due, and the corrected question goes on from where it was.
  const launch = '.learning-actions > .btn:not(:disabled)'
  await app.find(launch)
  expect((await app.text(launch)).trim()).toBe('Запустить повторение')
  await open({ name: 'review.session', query: { mode: 'extra', deckId } })
  await rate(2, '.is-hard')

  await open({ name: 'statistics' })
  const figures = () =>
    app.eval(() => {
      const texts = (parts: string) =>
        [...document.querySelectorAll<HTMLElement>(parts)].map((part) => part.innerText.replace(/\s+/g, ' ').trim())
      return [
        document.querySelector('.chart canvas')?.getAttribute('aria-label'),
        ...texts('.stat-coverage > :not(:last-child), .stat-total, .stat-now button'),
      ]
    })
  const tally = [
    'Динамика обучения: 4 ответа на повторении, 4 открытых шага изучения.',
    'Открыто шагов 4 из 7 57% материала маршрутов',
    'Завершено маршрутов 2 100% учебных маршрутов',
    'Всего вопросов: 2',
    '0 назначено сейчас',
    '0 новых вопросов',
    '2 сложных последних ответа',
  ]
  await expect.poll(figures).toEqual(tally)

  await app.invoke('session_login', { email: 'anna@example.org', password: 'secret' })
  await app.restart()
  await shown('Библиотека синхронизирована')
  await open({ name: 'statistics' })
  await expect.poll(figures, { timeout: 30_000 }).toEqual(tally)
})
