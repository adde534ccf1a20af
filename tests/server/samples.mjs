// Something to learn for whoever starts the server by hand: an own deck, one of the catalog and four programs.
import { box, card, diagram, formula, line, table, text } from '../../config/onboarding/layout.mjs'
import { newId } from './account/ids.mjs'

const green = ['teal-soft', 'teal-strong']
const yellow = ['apricot', 'apricot-strong']

/** A card with its text on the left and `aside` on the right, on a panel of the first colour. */
function lesson([panel, mark], title, body, aside, questions) {
  const { document, recallItems, quizzes } = card({
    ...{ key: title, title, description: '', section: 'memory', ...questions },
    blocks: [
      box([36, 0, 31, 45], panel),
      text([3, 4, 30, 6], `<h1>${title}</h1>`),
      line([3.5, 12], [7.5, 12], mark),
      text([3, 13, 30, 28], body),
      aside,
    ],
  })
  const identify = (item) => ({ ...item, id: newId() })
  return {
    ...{ id: newId(), title, description: '', document, meta: { tags: [] } },
    recallItems: recallItems.map(identify),
    quizzes: quizzes.map((quiz) => identify({ ...quiz, items: quiz.items.map(identify) })),
  }
}

const cell = [
  lesson(
    green,
    'Клетка',
    '<p>Клетка — самая малая живая часть организма. Она питается, растёт и делится сама.</p>' +
      '<p>У растений, животных и грибов клетки устроены похоже: оболочка, цитоплазма и ядро.</p>',
    diagram(
      [38, 12, 27, 20],
      'flowchart TD\n  A[Клетка] --> B[Мембрана]\n  A --> C[Цитоплазма]\n  A --> D[Ядро]',
      'Части клетки: мембрана, цитоплазма и ядро.',
    ),
    {
      recall: [['Из чего состоит клетка?', 'Из мембраны, цитоплазмы и ядра.']],
      quizzes: [['Где хранится ДНК?', ['* В ядре', 'В мембране // Мембрана отделяет клетку от среды.']]],
    },
  ),
  lesson(
    green,
    'Мембрана',
    '<p>Мембрана отделяет клетку от среды, но не запирает её: вода и кислород проходят, крупные молекулы — только через ' +
      'особые каналы.</p>',
    table(
      [38, 14, 27, 14],
      [
        ['Проходит само', 'Нужен канал'],
        ['Кислород', 'Глюкоза'],
        ['Углекислый газ', 'Ионы натрия'],
      ],
    ),
    {
      recall: [['Что проходит через мембрану без каналов?', 'Кислород, углекислый газ и понемногу вода.']],
      quizzes: [['Что проходит через мембрану само?', ['* Кислород', 'Глюкоза // Ей нужен белок-переносчик.']]],
    },
  ),
  lesson(
    green,
    'Дыхание клетки',
    '<p>В митохондриях клетка окисляет глюкозу и запасает энергию в молекулах АТФ.</p>' +
      '<p>Отходы — углекислый газ и вода: их мы и выдыхаем.</p>',
    formula([38, 19, 27, 6], 'C_6H_{12}O_6 + 6O_2 \\to 6CO_2 + 6H_2O', { fontSize: 'small' }),
    {
      recall: [['Где клетка получает энергию из глюкозы?', 'В митохондриях.']],
      quizzes: [['Что получается при дыхании клетки?', ['* Углекислый газ и вода', 'Кислород // Он расходуется.']]],
    },
  ),
]

const planets = [
  lesson(
    yellow,
    'Планеты земной группы',
    '<p>Меркурий, Венера, Земля и Марс невелики и тверды. Они ближе всех к Солнцу.</p>',
    table(
      [38, 13, 27, 18],
      [
        ['Планета', 'Сутки'],
        ['Меркурий', '176 земных'],
        ['Венера', '117 земных'],
        ['Марс', '24 ч 40 мин'],
      ],
    ),
    { recall: [['Назовите планеты земной группы.', 'Меркурий, Венера, Земля, Марс.']] },
  ),
  lesson(
    yellow,
    'Планеты-гиганты',
    '<p>Юпитер, Сатурн, Уран и Нептун состоят в основном из газов и льдов. У каждой из них есть кольца.</p>',
    diagram([38, 14, 27, 14], 'flowchart TD\n  A[Юпитер] --> B[Сатурн]\n  B --> C[Уран]\n  C --> D[Нептун]', ''),
    {
      quizzes: [
        ['У какой планеты есть кольца?', ['* У Сатурна', '* У Юпитера // Тонкие, их открыл «Вояджер-1».', 'У Марса']],
      ],
    },
  ),
]

const GIB = 1024 ** 3
const day = 86_400_000
const after = (days) => new Date(Date.now() + days * day).toISOString()
const payment = (id, days, amount_cents, status, title) => ({
  ...{ id: String(id), created_at: after(-days), amount_cents, currency: 'RUB', status },
  order: { title, public_order_no: `SV-${1000 + id}` },
})

export const finances = () => ({
  resources: {
    can_purchase: true,
    purchase_block_reason: null,
    offers: [
      { id: 'ai-100', type: 'ai', quantity: 100, price_cents: 19_900, currency: 'RUB', interval: null },
      { id: 'ai-500', type: 'ai', quantity: 500, price_cents: 79_900, currency: 'RUB', interval: null },
      { id: 'storage-10', type: 'storage', quantity: 10 * GIB, price_cents: 9_900, currency: 'RUB', interval: 'month' },
      {
        id: 'storage-10y',
        type: 'storage',
        quantity: 10 * GIB,
        price_cents: 99_000,
        currency: 'RUB',
        interval: 'year',
      },
    ],
    ai_balance: { purchased_available: 84, prices: { suggest_diagram: 10, suggest_recall_questions: 2 } },
    storage_grants: [
      {
        ...{ id: '1', addon_id: '1', offer_id: 'storage-10', bytes: 10 * GIB, interval: 'month' },
        ...{ ends_at: after(12), grace_until: after(42), auto_renew: true, renewal_fixed_at: after(11) },
        ...{ stop_renewing_at: null, next_offer_effective_at: null },
      },
    ],
  },
  payments: [
    payment(4, 18, 39_900, 'confirmed', 'Тариф «Основной» на месяц'),
    payment(3, 18, 9_900, 'confirmed', 'Место для изображений, 10 GB'),
    payment(2, 49, 39_900, 'refunded', 'Тариф «Основной» на месяц'),
    payment(1, 49, 39_900, 'failed', 'Тариф «Основной» на месяц'),
  ],
  payments_total: 9,
})

/** Gives the account of anna@example.org something to work with. */
export async function addSamples(server) {
  const change = (kind, id, payload) => server.do.change('anna@example.org', kind, id, 'create', payload)
  server.do.billing('anna@example.org', finances())
  const [folder, deck] = [newId(), newId()]
  await change('folder', folder, { title: 'Естественные науки', parentId: null })
  await change('deck', deck, {
    ...{ deckKind: 'deck', lineId: newId(), title: 'Биология клетки', folderId: folder },
    description: 'Три карточки о том, как устроена и чем живёт клетка.',
  })
  for (const each of cell) {
    await change('card', each.id, { bundle: { ...each, deckId: deck, assets: [], links: [] }, assetRefs: [] })
  }
  await server.do.catalogDeck({ title: 'Солнечная система', description: 'Восемь планет.', cards: planets })
  for (const name of ['memory', 'planets', 'moon', 'calendar']) server.do.program(name)
}
