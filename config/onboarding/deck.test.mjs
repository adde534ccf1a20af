import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { extractCardLinks } from '@/document/references'
import { prepareDocumentForSave } from '@/document/normalize'
import { documentProblems } from '@/document/validation'
import { formOf, questionErrors } from '@/editor/model/assessments'
import { cards, deck, pictures, sources } from './deck.mjs'

const keys = new Set(cards.map(({ key }) => key))

describe.each(cards.map((card) => [card.key, card]))('card %s', (_, card) => {
  test('is as the editor would save it', () => {
    expect(documentProblems(card.document)).toEqual([])
    expect(prepareDocumentForSave(card.document)).toEqual(card.document)
    for (const item of card.recallItems) expect(questionErrors('recall', formOf(item, card.document))).toEqual({})
    for (const quiz of card.quizzes) expect(questionErrors('quiz', formOf(quiz, card.document))).toEqual({})
  })

  test('links to cards of the deck', () => {
    for (const { target } of extractCardLinks(card.document)) expect(keys).toContain(target)
  })
})

test('the main route leads through every card, with enough tests for a diagnostic', () => {
  const [main] = deck.routes
  expect(main.sections.flatMap((section) => section.cards)).toEqual([...keys])
  for (const section of main.sections) {
    const quizzes = cards.filter(({ key }) => section.cards.includes(key)).flatMap((card) => card.quizzes)
    expect(quizzes.length, section.title).toBeGreaterThanOrEqual(3)
  }
})

test('pictures and thumbnails are drawn from what is there now', () => {
  // Otherwise run scripts/onboarding and commit what it draws.
  const drawn = JSON.parse(readFileSync(join(import.meta.dirname, 'drawn.json'), 'utf8'))
  expect(drawn).toEqual({
    ...Object.fromEntries(pictures.map((name) => [name, sources.picture(name)])),
    ...Object.fromEntries(cards.map((card) => [card.key, sources.card(card)])),
  })
})
