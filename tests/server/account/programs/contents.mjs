// Programs that tests work with, and people who start the server by hand.
import { calendar } from './contents/calendar.mjs'
import { memory } from './contents/memory.mjs'
import { moon } from './contents/moon.mjs'
import { planets } from './contents/planets.mjs'

/** As small as a program can be: one card to learn, one to write. */
const biology = {
  number: 21,
  title: 'Основы биологии',
  description: 'Одна тема об устройстве клетки.',
  modules: [
    {
      title: 'Клетка',
      topics: [
        {
          key: 'cell',
          title: 'Строение',
          cards: [
            {
              title: 'Клетка',
              fact: ['ДНК', 'хранит наследственную информацию'],
              text: 'Клетка хранит наследственную информацию в ядре. Мембрана отделяет её от внешней среды.',
              recall: { prompt: 'Что хранится в ядре клетки?', answer: 'Наследственная информация, ДНК.' },
              quiz: { prompt: 'Где хранится ДНК?', answers: ['В ядре', 'В мембране'] },
            },
          ],
          note: { title: 'Клетка', text: 'Опишите своими словами, из чего состоит клетка.' },
        },
      ],
    },
  ],
}

export const contents = { biology, memory, planets, moon, calendar }
