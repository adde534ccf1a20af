import { afterEach, beforeEach, expect, test } from 'vitest'
import { startServer, type Server } from '../server/server.mjs'
import { App, Key } from './driver'
import { save, saved } from './editing'
import { addCard, cardId, deckId, identity, learningSent, library, makeDeck, mutate } from './material'

const account = 'anna@example.org'
const folderId = '01JGZ6W2K3M4N5P6F000000001'
const selectionId = '01JGZ6W2K3M4N5P6S000000001'
const routeId = '01JGZ6W2K3M4N5P6R000000001'
const ownDeckId = '01JGZ6W2K3M4N5P6D000000009'

let server: Server
let devices: App[]
beforeEach(async () => {
  server = await startServer()
  devices = []
})
afterEach(async () => {
  await Promise.all(devices.map((app) => app.close()))
  server.close()
})

async function startDevice() {
  const app = await App.start({ server })
  devices.push(app)
  return app
}
async function signIn(app: App) {
  await app.invoke('session_login', { email: account, password: 'secret' })
  await app.eval(() => void window.dispatchEvent(new Event('online')))
  await panelSays(app, 'Библиотека синхронизирована')
}
const panelSays = (app: App, text: string) =>
  app.until((wanted) => document.querySelector('.desktop-library-sync__texts p')?.textContent?.includes(wanted), text)

const shown = (app: App, text: string) => app.until((wanted) => document.body.innerText.includes(wanted), text)

async function synchronise(app: App, outcome = 'Библиотека синхронизирована') {
  await app.click('text=Синхронизировать')
  await app.until(() => !document.querySelector<HTMLButtonElement>('.desktop-library-sync .btn')!.disabled)
  await panelSays(app, outcome)
}

/** Everything a learner would miss, in a form that is the same on every device. */
function held(app: App) {
  const own = `scope=(SELECT id FROM local_workspaces WHERE user_id!='@installation') AND deck_id!='${builtInDeck}'`
  return app.sql(
    `SELECT json_array('folder',id,parent_id,title) FROM local_folders WHERE ${own.split(' AND')[0]}
     UNION ALL SELECT json_array('deck',id,folder_id,title,description,kind,cover_card_id) FROM local_decks
       WHERE ${own.replace('deck_id', 'id')}
     UNION ALL SELECT json_array('member',deck_id,card_id,position) FROM local_card_refs WHERE ${own}
     UNION ALL SELECT json_array('card',id,deck_id,card_key,title,json_extract(bundle,'$.document'),
       json_extract(bundle,'$.recallItems'),json_extract(bundle,'$.quizzes'),json_extract(bundle,'$.meta.tags'))
       FROM local_cards WHERE ${own}
     UNION ALL SELECT json_array('route',id,deck_id,json(structure)) FROM local_routes WHERE ${own}
     ORDER BY 1`,
  )
}
const builtInDeck = '01M49THV00HM52H949E3WZE96Y'

/** Passes until nobody has anything to send or to hear. */
async function exchange(...apps: App[]) {
  for (const app of [...apps, ...apps]) await synchronise(app)
  const [first, ...others] = apps.map(held)
  for (const other of others) expect(other).toEqual(first)
  const titles = (server.do.state!(account) as { entities: { action: string; data?: { title?: string } }[] }).entities
    .filter(({ action }) => action === 'upsert')
    .map(({ data }) => data?.title ?? data)
  expect(titles.length).toBe(first!.filter((row) => !String(row).startsWith('["member"')).length)
  return first!
}

type Bundle = { title: string; recallItems: object[]; document: { nodes: { content: { html: string } }[] } }
async function changeCard(app: App, number: number, change: (bundle: Bundle) => void) {
  const card = await library<{ bundle: Bundle; localRevision: number }>(app, { type: 'card', id: cardId(number) })
  change(card.bundle)
  const { bundle, localRevision } = card
  await mutate(app, {
    ...{
      kind: 'card',
      action: 'update',
      id: cardId(number),
      expectedLocalRevision: localRevision,
      uploads: {},
      bundle,
    },
  })
}

/** Two devices of one account, the second with the deck open. */
async function openElsewhere() {
  const [first, second] = [await startDevice(), await startDevice()]
  await signIn(first)
  await makeDeck(first)
  await synchronise(first)
  await signIn(second)
  await second.click('text=Столицы Европы')
  return [first, second] as const
}

/** One device deletes the deck, and the other hears of it: it looks for changes once the server is reached again. */
async function deleteElsewhere(first: App, second: App) {
  await mutate(first, { kind: 'deck', action: 'delete', id: deckId })
  await synchronise(first)
  const look = () => second.eval(() => void window.dispatchEvent(new Event('online')))
  server.faults.push({ match: '*', drop: 'before' })
  await look()
  await expect.poll(() => server.faults).toEqual([])
  await look()
}

/** As after two minutes in another window. */
const comeBack = (app: App) =>
  app.eval(() => {
    const now = Date.now
    Date.now = () => now() + 120_000
    window.dispatchEvent(new Event('focus'))
  })

async function beginTest(app: App) {
  await app.click('[aria-label="Выбрать маршрут тестирования"]')
  await app.click('text=Все тесты')
  await app.keys(Key.Escape)
  await app.click('text=Пройти тестирование')
}

test('a deck that another device deleted says so on its open page', async () => {
  const [first, second] = await openElsewhere()
  await second.find('[aria-label="Действия: Столицы Европы"]')
  await deleteElsewhere(first, second)
  await second.find('text=Колода удалена или снята с устройства')
  await second.click('text=К материалам')
  await second.find('text=Учебные материалы')
})

test('a card that is being written while another device deletes its deck can still be saved', async () => {
  const [first, second] = await openElsewhere()
  await second.click('text=Париж')
  await second.type('.workspace-title', ' весной')
  await deleteElsewhere(first, second)
  const titled = (title: string) => second.sql(`SELECT id FROM local_cards WHERE title='${title}'`)
  await expect.poll(() => titled('Париж'), { timeout: 15_000 }).toEqual([])

  await second.type('.workspace-title', ' и летом')
  await second.keys(Key.Control + 's')
  await second.click('text=Сохранить мою версию')
  await expect.poll(() => titled('Париж весной и летом')).toHaveLength(1)
  await second.click('text=К материалам')
  await second.find('text=Париж весной и летом (восстановлено)')
})

test('whoever comes back to an open window finds what another device did meanwhile', async () => {
  const [first, second] = [await startDevice(), await startDevice()]
  await signIn(first)
  await signIn(second)
  await makeDeck(first)
  await synchronise(first)
  await comeBack(second)
  await second.find('text=Столицы Европы')
})

test('three devices with work of their own end up equal', async () => {
  const [home, train, school] = (await Promise.all([startDevice(), startDevice(), startDevice()])) as [App, App, App]
  await makeDeck(home, 4)
  await mutate(train, {
    ...{ kind: 'deck', action: 'create', deckKind: 'deck', id: ownDeckId, lineId: ownDeckId, title: 'Из поезда' },
  })
  for (const app of devices) await signIn(app)
  expect((await exchange(...devices)).join()).toContain('Из поезда')

  // The same evening, without a word between them.
  await mutate(home, { kind: 'folder', action: 'create', id: folderId, title: 'География', parentId: null })
  await mutate(home, { kind: 'deck', action: 'update', id: deckId, title: 'Столицы', description: null, folderId })
  await changeCard(home, 0, (card) => (card.title = 'Париж, город света'))
  await changeCard(train, 0, (card) => (card.document.nodes[0]!.content.html = '<p>Столица Франции</p>'))
  await mutate(train, { kind: 'card', action: 'delete', id: cardId(1) })
  await mutate(train, { kind: 'deck', action: 'delete', id: ownDeckId })
  const cardIds = [cardId(1), cardId(2)]
  await mutate(school, {
    ...{
      kind: 'deck',
      action: 'create',
      deckKind: 'selection',
      id: selectionId,
      lineId: selectionId,
      title: 'К уроку',
    },
    cardIds,
  })
  const items = [cardId(2), cardId(3)].map((card, place) => ({ id: cardId(100 + place), cardId: card }))
  const structure = { title: 'Юг', description: null, isDefault: false, quizPolicy: 'optional', sections: [] }
  await mutate(school, {
    ...{ kind: 'route', action: 'create', id: routeId, deckId, structure: { ...structure, unsectionedItems: items } },
  })

  const library = (await exchange(...devices)).join('\n')
  for (const kept of ['География', 'Столицы', 'город света', 'Столица Франции', 'К уроку', 'Юг']) {
    expect(library).toContain(kept)
  }
  expect(library).not.toContain('Рим')
  expect(library).not.toContain('Из поезда')
}, 120_000)

test('of a card that two devices changed, the learner chooses a version', async () => {
  const home = await startDevice()
  await makeDeck(home, 1)
  await signIn(home)
  const train = await startDevice()
  await signIn(train)
  await changeCard(train, 0, (card) => (card.title = 'Париж из поезда'))
  await synchronise(train)

  await changeCard(home, 0, (card) => (card.title = 'Париж из дома'))
  await synchronise(home, 'Есть конфликты синхронизации')
  const [main] = await home.windows()
  await home.click('text=Подробнее о синхронизации')
  await home.click('text=Париж из дома · открыть в новом окне')
  while ((await home.windows()).length < 2);
  await home.use((await home.windows()).find((handle) => handle !== main)!)
  await home.click('text=Синхронизация')
  await home.click('text=Сохранить мою версию')
  await home.click('.global-confirm .btn-primary')

  // The library hears of it and sends the choice by itself.
  await home.use(main!)
  await panelSays(home, 'Библиотека синхронизирована')
  await home.find('text=Нет проблем синхронизации')
  await synchronise(train)
  expect(held(train)).toEqual(held(home))
  expect(held(train).join()).toContain('Париж из дома')
})

test('of a deck that two devices renamed, the learner chooses the name and keeps all else', async () => {
  const home = await startDevice()
  await makeDeck(home, 2)
  await mutate(home, { kind: 'folder', action: 'create', id: folderId, title: 'География', parentId: null })
  await signIn(home)
  await synchronise(home)
  const deck = { deckKind: 'deck', title: 'Столицы мира', description: 'Из поезда', folderId: null }
  await server.do.change!(account, 'deck', deckId, 'update', deck)
  await mutate(home, { kind: 'deck', action: 'update', id: deckId, title: 'Столицы', description: null, folderId })

  await synchronise(home, 'Есть конфликты синхронизации')
  await home.click('text=Подробнее о синхронизации')
  await home.find('text=Название: здесь «Столицы», на сервере «Столицы мира»')
  await home.mouse('text=Сохранить мою версию', { clicks: 2 })
  await home.find('text=Нет проблем синхронизации')
  expect(await home.text('.global-toast')).toBe('')
  const kept = { title: 'Столицы', description: 'Из поезда', folderId }
  const sent = () => server.do.state!(account).entities.find(({ id }: { id: string }) => id === deckId).data
  await expect.poll(sent).toMatchObject(kept)
})

test('what was written in a deck that another device deleted stays in the library', async () => {
  const home = await startDevice()
  await makeDeck(home, 2)
  await signIn(home)
  await synchronise(home)
  await server.do.change!(account, 'deck', deckId, 'delete')
  await changeCard(home, 0, (card) => (card.title = 'Париж из дома'))
  await home.click('text=Синхронизировать')
  await home.find(
    'text=Удалено на другом устройстве, но изменено здесь: 1 материал. Ваши версии сохранены в библиотеке.',
  )
  await home.find('text=Столицы Европы (восстановлено)')
  await synchronise(home)
  expect(held(home).join()).toContain('Париж из дома')
})

/** A card in a window of its own at home, and another device. */
async function openCardWindow() {
  const home = await startDevice()
  await makeDeck(home, 1)
  await signIn(home)
  const train = await startDevice()
  await signIn(train)
  const [main] = await home.windows()
  await home.invoke('open_sync_card_window', { identity: await identity(home), card: cardId(0), program: null })
  while ((await home.windows()).length < 2);
  const editor = (await home.windows()).find((handle) => handle !== main)!

  async function pass() {
    await home.use(main!)
    await synchronise(home)
    await home.use(editor)
  }
  async function changeOnTrain(change: (card: Bundle) => void) {
    await synchronise(train)
    await changeCard(train, 0, change)
    await synchronise(train)
    await pass()
  }
  await home.use(editor)
  return { home, train, pass, changeOnTrain }
}

test('an open card follows other devices, but for what is unsaved in it', async () => {
  const { home, pass, changeOnTrain } = await openCardWindow()
  const fromTrain = (title: string, html: string) =>
    changeOnTrain((card) => {
      card.title = title
      card.document.nodes[0]!.content.html = html
    })
  const isTitled = (title: string) =>
    home.until((title) => document.querySelector<HTMLInputElement>('.workspace-title')?.value === title, title)
  const text = () => home.text('.workspace-node')

  // The caret stays where it was, and the card is saved as if it had been opened like this.
  await home.openBlock('.workspace-node')
  await home.keys(Key.Control + Key.Home)
  await fromTrain('Париж вечером', '<p>Город света</p>')
  await isTitled('Париж вечером')
  await home.until(() => document.activeElement?.textContent === 'Город света')
  expect(await home.eval(() => document.querySelector<HTMLButtonElement>('[aria-label="Отменить"]')!.disabled)).toBe(
    true,
  )
  await home.keys('О, ')
  await save(home)
  expect(await text()).toContain('О, Город света')

  // What synchronisation brings back of the author's own save is no other version.
  await home.keys('мой ')
  await pass()
  await save(home)

  await home.keys('милый ')
  await fromTrain('Париж утром', '<p>Город кофе</p>')
  await home.keys(Key.Control + 's')
  await home.find('text=Сохранить мою версию')
  expect(await text()).toContain('О, мой милый Город света')
  await home.click('text=Открыть новую версию')
  await home.find('.global-confirm .btn-danger')
  await home.click('.global-confirm .btn-danger')
  await isTitled('Париж утром')
  expect(await text()).toContain('Город кофе')
}, 60_000)

test('a save keeps what a pass brought in meanwhile, and asks only about what both have changed', async () => {
  const { home, train, pass, changeOnTrain } = await openCardWindow()
  const question = (number: number, prompt: string) => ({
    ...{ id: `01JGZ6W2K3M4N5P6Q00000000${number}`, clientKey: `train-${number}` },
    ...{ prompt, answer: 'Да', context: { kind: 'card' } },
  })
  const onTrain = async () => {
    await pass()
    await synchronise(train)
    return held(train).join()
  }

  await home.openBlock('.workspace-node')
  await home.keys(Key.Control + Key.Home)
  await home.keys('Мой ')
  await changeOnTrain((card) => card.recallItems.push(question(1, 'Сена?')))
  await save(home)
  // The caret is where it was, and neither undo nor the next save takes the question away.
  await home.keys('милый ')
  await save(home)
  expect(await onTrain()).toMatch(/Мой милый Париж.*Сена\?/)
  for (let step = 0; step < 5; step++) await home.keys(Key.Control + 'z')
  await home.keys('старый ')
  await save(home)
  expect(await onTrain()).toMatch(/старый.*Сена\?/)

  await home.keys('добрый ')
  await changeOnTrain((card) => {
    const { nodes } = card.document
    card.title = 'Париж утром'
    card.recallItems.push(question(2, 'Лувр?'))
    nodes.push({
      ...nodes[0]!,
      ...{ id: 'more', y: 24, h: 8 },
      content: { ...nodes[0]!.content, html: '<p>Монмартр</p>' },
    })
    nodes[0]!.content.html = '<p>Город кофе</p>'
  })
  await home.keys(Key.Control + 's')
  await home.find('text=Сохранить мою версию')
  expect(await home.text('.workspace-error')).toContain('Структура карточки, Блок №1 (текст).')
  await home.click('text=Сохранить мою версию')
  await saved(home)
  expect(await onTrain()).toMatch(/Париж утром.*добрый.*Монмартр.*Сена\?.*Лувр\?/)
}, 90_000)

test('says what happens while the server is away, and goes on by itself', async () => {
  const app = await startDevice()
  await signIn(app)
  server.faults.push({ match: '*', times: 0, drop: 'before' })
  await makeDeck(app, 1)
  await app.click('text=Синхронизировать')
  await panelSays(app, 'Обмен с сервером прерван')
  await app.eval(() => void window.dispatchEvent(new Event('offline')))
  await panelSays(app, 'Нет связи с сервером')
  await app.click('text=Подробнее о синхронизации')
  await app.find('text=Правки сохранены на устройстве. Отправка возобновится, когда сервер ответит.')

  server.faults.length = 0
  await app.click('text=Повторить синхронизацию')
  await app.find('text=Нет проблем синхронизации')
  expect(JSON.stringify(server.do.state!(account))).toContain('Столицы Европы')
})

test('an edit is sent by itself, and what was just added can be learned at once', async () => {
  const app = await startDevice()
  await makeDeck(app, 1)
  await signIn(app)
  await app.click('text=Столицы Европы')
  await app.click('.app-shell__panel [aria-label="Действия: Столицы Европы"]')
  await app.click('text=Редактировать')
  await app.type('[role=dialog] textarea', 'К уроку географии')
  await app.click('text=Сохранить')
  const sent = () => JSON.stringify(server.do.state!(account)).includes('К уроку географии')
  for (const end = Date.now() + 15_000; !sent(); await new Promise((done) => setTimeout(done, 100))) {
    expect(Date.now()).toBeLessThan(end)
  }

  // Nobody has told the interface of these cards: the learner is faster than the next synchronisation.
  await addCard(app, 1)
  await app.click('text=Учить')
  await shown(app, '1 / 4')
  await app.click('text=Столицы Европы')
  await addCard(app, 2)
  await beginTest(app)
  await shown(app, '1 / 3')
}, 60_000)

async function study(app: App) {
  await app.click('text=Столицы Европы')
  await app.click('text=Учить')
}

async function answer(app: App) {
  await app.eval(() => {
    const prompt = document.querySelector('.question-panel__header h1')!.textContent!.trim()
    const options = [...document.querySelectorAll<HTMLLabelElement>('.quiz__option')]
    options.find((option) => option.innerText.trim() === prompt)!.click()
  })
  await app.click('text=Ответить')
  await shown(app, 'Верно')
}

test('what is learned on one device goes on on another', async () => {
  const [home, train] = (await Promise.all([startDevice(), startDevice()])) as [App, App]
  await makeDeck(home, 2)
  await signIn(home)
  await signIn(train)
  const leave = async (app: App) => {
    await app.click('text=Библиотека')
    await synchronise(app)
  }

  await study(home)
  await shown(home, '1 / 4')
  await home.click('[aria-label="Следующий шаг"]')
  await shown(home, '2 / 4')
  await home.click('[aria-label="Следующий шаг"]')
  await home.find('.quiz__option')
  await answer(home)
  await leave(home)

  await synchronise(train)
  await study(train)
  await shown(train, 'Верно')
  await train.click('text=Дальше')
  await train.find('.quiz__option')
  await answer(train)
  await train.click('text=Дальше')
  await shown(train, 'Изучение колоды завершено')
  await train.click('text=На страницу колоды')
  await learningSent(train)
  await train.click('text=Запустить повторение: 2 вопроса')
  await train.click('text=Показать ответ')
  await train.click('.is-again')
  await train.click('text=Показать ответ')
  await leave(train)

  await synchronise(home)
  const review = { type: 'review', request: { type: 'queue', query: { deckId }, remember: false } }
  const [rated] = (await library<{ items: { history: object[] }[] }>(home, review)).items
  expect(rated).toMatchObject({ state: { version: 1, state: 'learning' }, history: [{ rating: 'again' }] })
})

test('a test whose deck another device extends begins anew with all questions', async () => {
  const [home, train] = [await startDevice(), await startDevice()]
  await makeDeck(home, 3)
  await signIn(home)
  await signIn(train)
  await train.click('text=Столицы Европы')
  await beginTest(train)
  await shown(train, '1 / 3')
  await addCard(home, 3)
  await synchronise(home)
  await comeBack(train)
  await train.click('text=Начать заново')
  await shown(train, '1 / 4')
}, 60_000)

test('a run that was finished after another device extended its deck is sent by itself, and the next one begins', async () => {
  const [home, train] = [await startDevice(), await startDevice()]
  await makeDeck(home, 1)
  await signIn(home)
  await signIn(train)
  const runs = () => {
    const receipts: Record<string, string>[] = server.do.state!(account).receipts
    return new Set(receipts.flatMap(({ kind, id, status }) => (kind + status === 'study_runapplied' ? [id] : []))).size
  }
  await study(train)
  await shown(train, '1 / 2')
  await train.click('text=Библиотека')
  await expect.poll(runs, { timeout: 10_000 }).toBe(1)

  await study(train)
  await addCard(home, 1)
  await synchronise(home)
  await train.click('[aria-label="Следующий шаг"]')
  await train.find('.quiz__option')
  await answer(train)
  await train.click('text=Дальше')
  await shown(train, 'Изучение колоды завершено')
  await train.click('text=Библиотека')
  // What no longer fits the interrupted run went as a run of its own.
  await expect.poll(runs, { timeout: 10_000 }).toBe(2)
  await panelSays(train, 'Библиотека синхронизирована')
  await study(train)
  await shown(train, '1 / 4')
}, 60_000)
