import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { libraryErrorCodes } from './errors'

test('the codes of the library are those that it sends', () => {
  const table = readFileSync('src/base/library_error.cpp', 'utf8')
  expect([...table.matchAll(/\{"[A-Z]\w+",\s*\{"(\w+)"/g)].map(([, code]) => code)).toEqual([...libraryErrorCodes])
})
