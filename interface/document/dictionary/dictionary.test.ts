import { expect, test } from 'vitest'
import { translate } from '.'
import { ru } from './ru'

const sources = import.meta.glob<string>(['../../**/*.{vue,ts}', '!../../**/*.test.ts'], {
  query: '?raw',
  import: 'default',
  eager: true,
})

test('every text that is asked for exists', () => {
  const asked = Object.values(sources).flatMap((source) =>
    [...source.matchAll(/\b(?:t|translate)\(\s*'([a-z][A-Za-z]*\.[\w.-]+)'/g)].map((match) => match[1]!),
  )
  expect(asked.length).toBeGreaterThan(50)
  expect(asked.filter((key) => !Object.hasOwn(ru, key))).toEqual([])
})

test('parameters take the place of the words in braces', () => {
  expect(translate('diagram.invalidLine', { line: 3 })).toBe('Диаграмма содержит ошибку в строке 3')
  expect(translate('diagram.invalidLine')).toBe('Диаграмма содержит ошибку в строке {line}')
  expect(translate('no.such.key')).toBe('no.such.key')
})
