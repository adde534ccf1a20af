/** Made on first use: each reads the tables of its language, which the start needn't wait for. */
export function onFirstUse<Value>(make: () => Value) {
  let value: Value | undefined
  return () => (value ??= make())
}

// Numbers inside titles count as numbers: the second lesson stands before the tenth.
const collator = onFirstUse(() => new Intl.Collator('ru', { numeric: true }))
const dates = onFirstUse(() => new Intl.DateTimeFormat('ru-RU', { day: 'numeric', month: 'short', year: 'numeric' }))
const moments = onFirstUse(
  () =>
    new Intl.DateTimeFormat('ru', {
      day: '2-digit',
      month: '2-digit',
      year: 'numeric',
      hour: '2-digit',
      minute: '2-digit',
    }),
)

export const compareRussian = (a: string, b: string) => collator().compare(a, b)

/** The form in which titles, tags and searches are compared. */
export const normalizeText = (text: string) => collapseSpaces(text).toLowerCase()

const searched = (text: string) => normalizeText(text.normalize()).replaceAll('ё', 'е')
/** Whether a title answers what was typed. Few type ё, and the texts of cards are found without it as well. */
export const answersSearch = (title: string, search: string) => searched(title).includes(searched(search))

/** Foreign titles may hold signs that turn round whatever is written after them, as in a warning that quotes one. */
export const withoutTurning = (text: string) => text.replace(/[\u202a-\u202e\u2066-\u2069]/g, '')

export const collapseSpaces = (text: string) => text.trim().replace(/\s+/gu, ' ')

/** "12 345". Written by hand like the forms below: the first screen has counts, and the engine's tables take a while. */
export const formatCount = (count: number) => String(count).replace(/\B(?=(\d{3})+$)/g, '\u00a0')

export type Forms = readonly [one: string, few: string, many: string]

export function pluralForm(count: number, [one, few, many]: Forms) {
  const [last, lastTwo] = [count % 10, count % 100]
  if (last === 1 && lastTwo !== 11) return one
  return last >= 2 && last <= 4 && (lastTwo < 12 || lastTwo > 14) ? few : many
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

/** "05.03.2026, 14:30" */
export const dateAndTime = (date: Date) => moments().format(date)
