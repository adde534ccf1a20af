import { afterEach, beforeEach, expect, test } from 'vitest'
import { startServer, type Server } from '../server/server.mjs'
import { App, Key } from './driver'
import { save } from './editing'
import { cardId, deckId, makeDeck, mutate } from './material'

let server: Server
let app: App
const card = cardId(7)

beforeEach(async () => {
  server = await startServer()
  app = await App.start({ server })
  await app.resize(1280, 900)
  await app.invoke('session_login', { email: 'anna@example.org', password: 'secret' })
  await app.eval(() => void window.dispatchEvent(new Event('online')))
  await app.until(() => !document.body.innerText.includes('Войти в аккаунт'))
})
afterEach(async () => {
  await app.close()
  server.close()
})

const words = '<p>Осло стоит на берегу <strong>фьорда</strong> и окружён лесом.</p>'

async function makeCard(tableTop = 16, html = words) {
  await makeDeck(app, 2)
  const cell = (columnId: string, text: string) => ({ columnId, text, html: text && `<p>${text}</p>` })
  const place = { x: 2, w: 40, z: 1 }
  const nodes = [
    {
      ...place,
      id: 'words',
      type: 'text',
      y: 2,
      h: 12,
      content: { format: 'html', html },
      style: {},
    },
    {
      ...place,
      id: 'values',
      type: 'table',
      y: tableTop,
      h: 12,
      content: {
        columns: [{ id: 'a' }, { id: 'b' }],
        rows: [
          { id: 'head', cells: [cell('a', 'Страна'), cell('b', 'Столица')] },
          { id: 'row', cells: [cell('a', 'Норвегия'), cell('b', '')] },
        ],
      },
      style: { variant: 'simple', headerRow: true },
    },
  ]
  const bundle = {
    deckId,
    title: 'Осло',
    description: 'Где стоит столица Норвегии',
    assignmentEditable: true,
    assignment: { version: 2, aspects: [{ key: 'place', requirement: 'Названа страна' }], sources: [] },
    meta: { tags: [] },
    document: {
      schemaVersion: 2,
      card: { orientation: 'landscape', width: 1340, height: 900, background: { color: 'white' } },
      grid: { columns: 66, rowHeight: 20, gap: 0 },
      nodes,
    },
    assets: [],
    recallItems: [],
    quizzes: [],
  }
  await mutate(app, { kind: 'card', action: 'create', id: card, expectedLocalRevision: 0, bundle })
  // The other cards of the deck are what links lead to.
  await app.until(() => {
    document.querySelector<HTMLButtonElement>('.desktop-library-sync .btn')?.click()
    return document.body.innerText.includes('Библиотека синхронизирована')
  })
}

async function openCard() {
  await app.click('text=Столицы Европы')
  await app.click('text=Осло')
  await app.until(() => document.querySelector('.card-workspace') !== null)
}

async function openPanel() {
  await app.click('.ai-launcher')
  await app.click('text=Закрепить справа')
}

/** What the author sees of the card. */
const shownCard = () =>
  app.eval(() => {
    const text = document.querySelector<HTMLElement>('.workspace-page')!.innerText.replace(/\u00ad/g, '')
    const count = (selector: string) => document.querySelectorAll(selector).length
    const words = text.replace(/\s+/g, ' ')
    return `${words} ссылок: ${count('.workspace-page a')} вопросов: ${count('.assessment-rail__entry')}`
  })

const starts = () => server.requests.filter(({ method, path }) => method === 'POST' && path.endsWith('/ai/operations'))
const messages = () => app.eval(() => document.querySelectorAll('.ai-message').length)

async function ask(label: string) {
  const before = await messages()
  const button = `.ai-action__run[aria-label^="${label}"]`
  const place = () => app.eval((selector) => document.querySelector(selector)!.getBoundingClientRect().left, button)
  await app.click(button)
  const pressed = await place()
  await app.until((count) => document.querySelectorAll('.ai-message').length > count, before)
  // The window coming into sight is when the panel asks at once.
  await app.until(() => {
    const last = [...document.querySelectorAll('.ai-answer')].at(-1)
    if (last?.getAttribute('aria-busy') === 'false') return true
    document.dispatchEvent(new Event('visibilitychange'))
    return false
  })
  // Another one in its place would be started by the next press.
  expect(await place()).toBe(pressed)
}

/** Takes the newest answer over, whole. */
async function apply() {
  await app.until(() => {
    const last = [...document.querySelectorAll('.ai-answer')].at(-1)!
    for (const box of last.querySelectorAll<HTMLInputElement>('.checkbox:not(:checked, :disabled)')) box.click()
    const button = last.querySelector<HTMLButtonElement>('.ai-actions__apply')
    if (!button || button.disabled) return false
    button.click()
    return true
  })
}

/** The newest answer is in sight and can be applied, if need be after something of it was chosen. */
const canTakeOver = () =>
  app.eval(() => {
    const last = [...document.querySelectorAll('.ai-answer')].at(-1)!
    const panel = document.querySelector('.ai-conversation')!.getBoundingClientRect()
    const controls = last.querySelectorAll('.ai-actions__apply:enabled, .checkbox:enabled:not(:checked)')
    return controls.length > 0 && last.getBoundingClientRect().bottom <= panel.bottom
  })

test('every answer changes the card, and is taken back with one step', { timeout: 180_000 }, async () => {
  await makeCard()
  await openCard()
  await openPanel()
  const original = await shownCard()

  const takesOver = async (label: string, expected: string) => {
    await ask(label)
    await apply()
    await expect.poll(shownCard, { message: label }).toContain(expected)
    await app.click('text=Отменить')
    await expect.poll(shownCard, { message: label }).toBe(original)
    await expect.poll(canTakeOver, { message: `${label} again` }).toBe(true)
  }
  const unselect = () => app.mouse('.workspace-page', { dx: 380, dy: 200 })

  for (const [label, expected] of [
    ['Предложи таблицу', 'То, что вызывает следствие'],
    ['Предложи диаграмму', 'Следствие'],
    ['Предложи улучшение', 'Вывод следует из сказанного.'],
    ['Предложи ссылки', 'ссылок: 1'],
    ['Предложи вопрос', 'вопросов: 1'],
    ['Предложи тест', 'вопросов: 1'],
    ['Сгенерируй карточку', 'Краткое содержание карточки.'],
  ] as const) {
    await takesOver(label, expected)
    await unselect()
  }

  const answer = 'Та же мысль, сказанная короче и проще.'
  for (const label of ['Сократи текст', 'Упрости объяснение', 'Дополни текст', 'Углуби объяснение', 'Приведи пример']) {
    await app.mouse('[data-card-node-id="words"]')
    await takesOver(label, answer)
  }

  // Of a fragment only the fragment changes.
  const markWord = async () => {
    await app.openBlock('[data-card-node-id="words"]')
    await app.eval(() => {
      const word = document.querySelector('[data-card-node-id="words"] strong')!
      document.getSelection()!.selectAllChildren(word)
    })
    await app.until(() => document.querySelector('.ai-footer')!.textContent!.includes('Объясни термин'))
  }
  await markWord()
  await takesOver('Объясни термин', answer)
  await markWord()
  await takesOver('Сократи текст', `Осло стоит на берегу ${answer} и окружён лесом.`)

  const cell = (column: string) =>
    `[data-card-node-id="values"] [data-row-id="row"][data-column-id="${column}"] [contenteditable]`
  const enterCell = async (column: string) => {
    await app.openBlock('[data-card-node-id="values"]')
    await app.click(cell(column))
  }
  await enterCell('b')
  await takesOver('Заполни ячейку', 'Значение')
  await enterCell('a')
  await takesOver('Упрости объяснение', answer)

  await unselect()
  await ask('Проверь карточку')
  expect(await app.text('.ai-messages')).toContain('Рекомендации по карточке')
  await ask('Измени оформление')
  expect(await app.text('.ai-messages')).toContain('Карточка уже хорошо оформлена.')
})

test('an answer can still be applied after another one, a save and a restart', async () => {
  await makeCard()
  await openCard()
  await openPanel()
  await ask('Предложи таблицу')
  await ask('Предложи вопрос')
  await apply()
  await expect.poll(shownCard).toContain('вопросов: 1')
  await ask('Предложи диаграмму')
  await save(app)
  await app.restart()

  await openCard()
  await app.click('.ai-launcher')
  for (const expected of ['Следствие', 'То, что вызывает следствие']) {
    await app.until(() => {
      document.dispatchEvent(new Event('visibilitychange'))
      const buttons = [...document.querySelectorAll<HTMLButtonElement>('.ai-actions__apply')]
      const next = buttons.findLast((button) => button.textContent!.includes('Применить'))
      if (!next || next.disabled) return false
      next.click()
      return true
    })
    await expect.poll(shownCard).toContain(expected)
  }
  // What the card has is not offered a second time, however often the application starts.
  await app.keys(Key.Escape)
  await save(app)
  await app.restart()
  await openCard()
  await app.click('.ai-launcher')
  await app.until(() => document.querySelectorAll('.ai-actions__apply').length === 3)
  await expect
    .poll(() =>
      app.eval(() => [...document.querySelectorAll('.ai-actions__apply')].map((each) => each.textContent?.trim())),
    )
    .toEqual(['Применено', 'Применено', 'Применено'])
})

test('answers still fit the card when the save has trimmed its title', async () => {
  await makeCard()
  await openCard()
  await openPanel()
  const takesOver = async (label: string, expected: string, choose?: () => Promise<unknown>) => {
    await app.type('.workspace-title', ' зимой ')
    await choose?.()
    await ask(label)
    await save(app)
    await apply()
    await expect.poll(shownCard, { message: label }).toContain(expected)
    await app.mouse('.workspace-page', { dx: 380, dy: 200 })
  }
  await takesOver('Предложи вопрос', 'вопросов: 1')
  await takesOver('Предложи улучшение', 'Вывод следует из сказанного.')
  await takesOver('Заполни ячейку', 'Значение', async () => {
    await app.openBlock('[data-card-node-id="values"]')
    await app.click('[data-row-id="row"][data-column-id="b"] [contenteditable]')
  })
})

test('an answer that can’t be drawn fails alone, and can be removed', async () => {
  await makeCard()
  await openCard()
  await openPanel()
  for (const label of ['Предложи таблицу', 'Сгенерируй карточку', 'Предложи вопрос']) await ask(label)
  const [table, blocks] = await app.eval(() =>
    [...document.querySelectorAll<HTMLElement>('[data-operation]')].map(({ dataset }) => dataset.operation!),
  )
  // Neither a text nor a number can be made of it.
  const odd = { toString: 1, valueOf: 1 }
  server.do.ai!(table, { units_spent: odd })
  const payloads = [{ type: odd }, { type: 'text', html: '<p>Целый блок</p>' }]
  server.do.ai!(blocks, { suggestions: payloads.map((payload, index) => ({ id: `block-${index}`, payload })) })
  await app.restart()

  await openCard()
  await app.click('.ai-launcher')
  for (const shown of ['Не удалось отобразить ответ.', 'Целый блок', 'О её главной мысли.']) {
    await expect.poll(() => app.text('.ai-messages')).toContain(shown)
  }
  expect(await app.text('body')).not.toContain('Ошибка приложения')
  await app.click(`[data-operation="${table}"] button`)
  await app.click('text=Удалить')
  await expect.poll(messages).toBe(2)
})

test('a new arrangement is shown before it moves the blocks, and brings nothing else along', async () => {
  await makeCard()
  await openCard()
  await openPanel()
  await ask('Измени оформление')
  const request = server.requests.findLast(({ path, method }) => method === 'POST' && path.endsWith('/ai/operations'))!
  const { document: arranged } = structuredClone(request.body.snapshot.layout.source)
  const words = arranged.nodes.find(({ id }: { id: string }) => id === 'words')
  Object.assign(words, { x: 20, y: 30, content: { format: 'html', html: '<p>Чужое</p>' } })
  const id = await app.eval(() => document.querySelector<HTMLElement>('[data-operation]')!.dataset.operation!)
  const suggestions = [{ id: 'layout', payload: { layout_changes: [] } }]
  server.do.ai!(id, { outcome: 'success', result: { layout: { document: arranged } }, suggestions })

  await app.until(() => {
    document.dispatchEvent(new Event('visibilitychange'))
    return document.querySelector('.ai-layout') !== null
  })
  const left = () => app.eval(() => document.querySelector<HTMLElement>('[data-card-node-id="words"]')!.style.left)
  const before = await left()
  await apply()
  await expect.poll(left).not.toBe(before)
  expect(await shownCard()).toContain('Осло стоит на берегу фьорда')
  await app.click('text=Отменить')
  await expect.poll(left).toBe(before)
})

test('improvements are shown on the card; one that made a block grow leaves the others usable', async () => {
  await makeCard()
  await openCard()
  await openPanel()
  await ask('Предложи улучшение')
  const id = await app.eval(() => document.querySelector<HTMLElement>('[data-operation]')!.dataset.operation!)
  const suggestion = (reason: string, node_id: string, content: object) => ({
    id: node_id,
    payload: { reason, edits: [{ node_id, operation: 'replace_content', content }] },
  })
  const html = `<p>${'Осло стоит на берегу фьорда. '.repeat(22)}</p>`
  const rows = [{ id: 'row', cells: [{ columnId: 'b', html: '<p>Столица Осло</p>' }] }]
  const suggestions = [suggestion('Подробнее', 'words', { html }), suggestion('Столица', 'values', { rows })]
  server.do.ai!(id, { suggestions })

  const width = () => app.eval(() => document.querySelector<HTMLElement>('[data-card-node-id="words"]')!.offsetWidth)
  const before = await width()
  for (const chosen of ['words', 'values']) {
    await app.until((value) => {
      document.dispatchEvent(new Event('visibilitychange'))
      const box = document.querySelector<HTMLInputElement>(`.ai-candidate .checkbox[value="${value}"]:not(:disabled)`)
      box?.click()
      return box?.checked
    }, chosen)
    await app.click('.ai-actions__apply')
    await expect.poll(shownCard).toContain(chosen === 'words' ? 'фьорда. Осло' : 'Столица Осло')
  }
  expect(await width()).toBeGreaterThan(before)
})

test('blocks that lie over one another are arranged so that all can be read', async () => {
  await makeCard(4)
  await openCard()
  await openPanel()
  const covered = () =>
    app.eval(() => {
      const [a, b] = ['words', 'values'].map((id) =>
        document.querySelector(`.workspace-page [data-card-node-id="${id}"]`)!.getBoundingClientRect(),
      ) as [DOMRect, DOMRect]
      return a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom
    })
  expect(await covered()).toBe(true)
  await ask('Измени оформление')
  await apply()
  await expect.poll(covered).toBe(false)
  expect(await shownCard()).toContain('Осло стоит на берегу фьорда')
})

test.each(['before', 'after'] as const)(
  'a request whose connection broke %s it was heard runs once, over a crash',
  async (drop) => {
    await makeCard()
    await openCard()
    await openPanel()
    server.faults.push(
      { match: 'POST /device-sessions/ai/operations', drop, times: 0 },
      { match: 'POST /device-sessions/ai/recover', drop: 'before', times: 0 },
    )
    await app.click('.ai-action__run[aria-label^="Предложи вопрос"]')
    await app.until(() => document.body.innerText.includes('Не удалось подтвердить запуск'))
    // Nothing else may be started before it is known what became of this one.
    await app.click('.ai-action__run[aria-label^="Предложи тест"]')
    await app.kill()
    server.faults.length = 0

    await app.restart()
    await openCard()
    await app.click('.ai-launcher')
    await app.until(() => {
      document.dispatchEvent(new Event('visibilitychange'))
      return document.querySelector('.ai-messages')?.textContent?.includes('О её главной мысли.')
    })
    expect(await messages()).toBe(1)
    expect(new Set(starts().map(({ body }) => body.idempotency_key)).size).toBe(1)
  },
)

test('a card is saved by its key while the panel lies over it', async () => {
  await makeCard()
  await openCard()
  await app.type('.workspace-title', ' вечером')
  await app.click('.ai-launcher')
  await app.find('.ai-layer--over')
  await save(app)
})

test('an action takes the settings chosen beside it, and says so when the card changes before it begins', async () => {
  await makeCard()
  await openCard()
  await openPanel()
  const settings = '[aria-label="О действии «Предложи диаграмму»"]'
  await app.click(settings)
  await app.click('[aria-label^="Тип диаграммы"]')
  const chosen = () =>
    app.eval(() => document.querySelector('[role=listbox] [aria-selected=true]')?.textContent?.trim())
  await expect.poll(chosen).toBe('Подобрать автоматически')
  await app.keys('Хрон' + Key.Enter)
  await app.find('[aria-label="Тип диаграммы: Хронология"]:focus')
  await app.click('text=Запустить')
  await expect.poll(() => starts()[0]?.body.parameters).toEqual({ diagram_type: 'timeline' })

  server.faults.push({ match: '*/ai/availability*', times: 0, delay: 2000 })
  await app.click('.ai-action__run[aria-label^="Предложи таблицу"]')
  await app.click('[aria-label="Добавить текст"]')
  await app.find('text=Исходная карточка изменилась. Выберите действие заново.')
})

test('the panel is at the same words, and at the same button, when it moves', async () => {
  await makeCard()
  await openCard()
  await openPanel()
  for (const _ of [1, 2, 3]) await ask('Предложи вопрос')
  await app.resize(1280, 600)
  const place = () => app.eval(() => document.querySelector('.ai-conversation')!.scrollTop)
  await expect.poll(place).toBeGreaterThan(200)
  await app.eval(() => void (document.querySelector('.ai-conversation')!.scrollTop = 70))
  for (const move of ['Показать поверх страницы', 'Закрепить справа']) {
    await app.click(`[aria-label="${move}"]`)
    await app.until((move) => !document.querySelector(`[aria-label="${move}"]`), move)
    await expect.poll(place).toBe(70)
    await app.find('.ai-panel header :focus')
  }
})

test('links of the panel lead away from a card that is open, and the panel comes along', async () => {
  await makeCard()
  await openCard()
  await openPanel()
  await ask('Предложи вопрос')
  await app.click('[aria-label="Помощь по AI Сорвела"]')
  await app.until(() => document.body.innerText.includes('Помощник при создании карточек'))
  await app.until(() => document.querySelector('.ai-layer--docked') && !document.querySelector('.modal-overlay'))
})

test('a text too long for any page is offered shorter, and comes back with one step', async () => {
  const text = 'Столица не велика. ' + 'Лес шумит над холодной водой фьорда, и лодки стоят у берега. '.repeat(38)
  await makeCard(16, `<p>${text.trim()}</p>`)
  await openCard()
  await openPanel()
  const long = await shownCard()
  await ask('Измени оформление')
  await apply()
  await expect.poll(async () => (await shownCard()).length).toBeLessThan(long.length)
  expect(await shownCard()).toContain('Столица не велика.')
  expect(await app.eval(() => document.querySelector('.workspace-page [data-text-overflow="true"]'))).toBeNull()
  await app.click('text=Отменить')
  await expect.poll(shownCard).toBe(long)
})
