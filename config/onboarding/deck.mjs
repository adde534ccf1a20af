import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import blocks from './cards/blocks.mjs'
import library from './cards/library.mjs'
import memory from './cards/memory.mjs'
import sessions from './cards/sessions.mjs'
import { sections } from './layout.mjs'

const parts = { memory, sessions, blocks, library }

export const cards = Object.values(parts).flat()

const section = (key, title, description, cards) => ({ key, title, description, cards })
const keysOf = (part) => parts[part].map(({ key }) => key)

export const deck = {
  deck: {
    lineId: '01M49THV00HM52H949E3WZE96Y',
    key: 'sorvela-onboarding-how-to-learn',
    title: 'Как учиться с Сорвелой',
    versionLabel: '1.0',
    language: 'ru',
    description: 'Как работает память, как устроены занятия и как собрать свою первую колоду.',
    fullDescription:
      'Двадцать карточек, с которых удобно начать. Каждая объясняет одну мысль, показывает её на примере и предлагает ' +
      'сразу что-нибудь попробовать.',
    learningOutcomes: [
      'Понимать, почему вспоминать полезнее, чем перечитывать',
      'Честно оценивать ответы и не пропускать повторения',
      'Писать вопросы, которые помогают запомнить',
      'Собирать карточки с таблицами, формулами, схемами и рисунками',
    ],
  },
  routes: [
    {
      key: 'default',
      title: 'Все карточки',
      isDefault: true,
      quizPolicy: 'optional',
      sections: [
        section('memory', sections.memory.title, 'Почему одно остаётся в памяти, а другое нет.', keysOf('memory')),
        section('sessions', sections.sessions.title, 'Вопросы, проверки и маршруты.', keysOf('sessions')),
        section('blocks', sections.blocks.title, 'Восемь видов блоков на живых примерах.', keysOf('blocks')),
        section('library', sections.library.title, 'Порядок, поиск, обмен и работа без связи.', keysOf('library')),
      ],
    },
    {
      key: 'quick-start',
      title: 'Быстрый старт',
      quizPolicy: 'optional',
      sections: [
        section('why', 'Почему это работает', 'Две мысли, на которых держится всё остальное.', ['SVL-02', 'SVL-03']),
        section('how', 'Что делать', 'Оценить ответ, написать вопрос, собрать карточку.', [
          'SVL-04',
          'SVL-05',
          'SVL-08',
        ]),
      ],
    },
  ],
  source: { app: 'sorvela' },
}

const digest = (...parts) => parts.reduce((hash, part) => hash.update(part), createHash('sha256')).digest('hex')
const read = (...path) => readFileSync(join(import.meta.dirname, ...path))

/** What every image that is drawn from something else depends on; the file `drawn` tells what it was drawn from. */
export const sources = {
  picture: (name) => digest(read('pictures', `${name}.svg`)),
  card({ document }) {
    const images = document.nodes.flatMap(({ assetKey }) => (assetKey ? read('images', `${assetKey}.webp`) : []))
    return digest(JSON.stringify(document), ...images)
  },
}
export const pictures = [
  ...new Set(cards.flatMap((card) => card.document.nodes.flatMap((node) => node.assetKey ?? []))),
]
