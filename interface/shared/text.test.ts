import { expect, it } from 'vitest'
import { answersSearch, countOf, CARD_FORMS } from './text'

it('counts as the language does', () => {
  const numbers = new Intl.NumberFormat('ru-RU')
  const plurals = new Intl.PluralRules('ru')
  const forms: Record<string, string> = { one: 'карточка', few: 'карточки', many: 'карточек' }
  for (const count of [...Array(130).keys(), 999, 1000, 1011, 12_321, 1_234_562]) {
    expect(countOf(count, CARD_FORMS)).toBe(`${numbers.format(count)} ${forms[plurals.select(count)]}`)
  }
})

it('finds a title however its letters were typed', () => {
  for (const search of ['', ' зеленые ', 'ЗЕЛЁНЫЕ  ежи', 'зеле\u0308н'])
    expect(answersSearch('Зелёные ежи', search)).toBe(true)
  expect(answersSearch('Зелёные ежи', 'ужи')).toBe(false)
})
