/** Made on first use: each reads the tables of its language, which the start needn't wait for. */
function onFirstUse<Value>(make: () => Value) {
  let value: Value | undefined
  return () => (value ??= make())
}

// Numbers inside titles count as numbers: the second lesson stands before the tenth.
const collator = onFirstUse(() => new Intl.Collator('ru', { numeric: true }))
const numbers = onFirstUse(() => new Intl.NumberFormat('ru-RU'))
const plurals = onFirstUse(() => new Intl.PluralRules('ru'))
const dates = onFirstUse(() => new Intl.DateTimeFormat('ru-RU', { day: 'numeric', month: 'short', year: 'numeric' }))

export const compareRussian = (a: string, b: string) => collator().compare(a, b)

/** The form in which titles, tags and searches are compared. */
export const normalizeText = (text: string) => collapseSpaces(text).toLowerCase()

export const collapseSpaces = (text: string) => text.trim().replace(/\s+/gu, ' ')

export const formatCount = (count: number) => numbers().format(count)

export type Forms = readonly [one: string, few: string, many: string]

export function pluralForm(count: number, [one, few, many]: Forms) {
  const rule = plurals().select(count)
  return rule === 'one' ? one : rule === 'few' ? few : many
}

/** "3 карточки" */
export const countOf = (count: number, forms: Forms) => `${formatCount(count)} ${pluralForm(count, forms)}`

export const CARD_FORMS: Forms = ['карточка', 'карточки', 'карточек']
export const TAG_FORMS: Forms = ['тег', 'тега', 'тегов']
export const QUESTION_FORMS: Forms = ['вопрос', 'вопроса', 'вопросов']
export const QUIZ_FORMS: Forms = ['тест', 'теста', 'тестов']

/** Shorter searches find half the library and are not worth sending. */
export const isSearchable = (text: string) => (text.match(/[\p{L}\p{N}]/gu)?.length ?? 0) >= 3

/** "5 мар. 2026 г." without the trailing "г." */
export function shortDate(iso: string) {
  const date = new Date(iso)
  return Number.isNaN(date.getTime())
    ? '—'
    : dates()
        .format(date)
        .replace(/\s*г\.$/, '')
}
