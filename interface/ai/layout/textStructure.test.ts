import { expect, test } from 'vitest'
import { structureText } from './textStructure'

const first = 'Хлорофилл поглощает красный и синий свет, а зелёный отражает, поэтому листья кажутся нам зелёными.'
const second = 'Однако темновая фаза не требует света напрямую и протекает в строме хлоропласта, где есть всё нужное.'
const items = ['сначала читают вопрос;', 'затем вспоминают ответ;', 'потом сравнивают его с карточкой.']

test.each([
  ['splits where the thought turns', `<p>${first} ${second}</p>`, `<p>${first}</p><p>${second}</p>`],
  ['gives loose text a paragraph', `${first} ${second}`, `<p>${first}</p><p>${second}</p>`],
  ['keeps formats over a split', `<p><b>${first} ${second}</b></p>`, `<p><b>${first}</b></p><p><b>${second}</b></p>`],
  [
    'makes a list',
    `<p>Порядок такой: ${items.join(' ')}</p>`,
    `<p>Порядок такой:</p><ul><li>${items.join('</li><li>')}</li></ul>`,
  ],
])('%s', (_name, html, expected) => expect(structureText(html)).toBe(expected))

test.each([
  ['short text', `<p>${first}</p>`],
  ['an abbreviation before the turn', `<p>${first.slice(0, -1)} и т. д. ${second}</p>`],
  ['a link over the turn', `<p><a href="#x" data-card-id="x">${first} ${second}</a></p>`],
  ['a paragraph with lines of its own', `<p>${first}<br>${second}</p>`],
  ['a heading', `<h2>${first} ${second}</h2>`],
])('leaves %s alone', (_name, html) => expect(structureText(html)).toBe(html))
