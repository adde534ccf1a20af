import { expect, test } from 'vitest'
import { structureText } from './textStructure'

const first = 'Хлорофилл поглощает красный и синий свет, а зелёный отражает, поэтому листья кажутся нам зелёными.'
const second = 'Однако темновая фаза не требует света напрямую и протекает в строме хлоропласта, где есть всё нужное.'
const asked = ['насколько тема понятна, если читать быстро,', 'каковы её границы,', 'готова ли карточка.']
const kinds = ['первую память можно назвать краткой,', 'вторая определяет опыт, привычки,', 'третья является рабочей.']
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
  [
    'makes a list of questions between commas',
    `<p>Ответьте на вопросы: ${asked.join(' ')}</p>`,
    `<p>Ответьте на вопросы:</p><ul><li>${asked.join('</li><li>')}</li></ul>`,
  ],
  [
    'makes a list of kinds between commas',
    `<p>Есть три вида: ${kinds.join(' ')}</p>`,
    `<p>Есть три вида:</p><ul><li>${kinds.join('</li><li>')}</li></ul>`,
  ],
])('%s', (_name, html, expected) => expect(structureText(html)).toBe(expected))

test.each([
  ['short text', `<p>${first}</p>`],
  ['an abbreviation before the turn', `<p>${first.slice(0, -1)} и т. д. ${second}</p>`],
  ['a link over the turn', `<p><a href="#x" data-card-id="x">${first} ${second}</a></p>`],
  ['a paragraph with lines of its own', `<p>${first}<br>${second}</p>`],
  ['an enumeration within a sentence', '<p>Виды волн: продольные волны, поперечные волны, смешанные волны.</p>'],
  [
    'kinds with clauses set into them',
    '<p>Есть три вида: первый можно учить, второй, который нужно знать, определяет опыт, третий является рабочим.</p>',
  ],
  ['a heading', `<h2>${first} ${second}</h2>`],
])('leaves %s alone', (_name, html) => expect(structureText(html)).toBe(html))
