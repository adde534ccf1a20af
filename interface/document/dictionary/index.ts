import { ru } from './ru'

export type DictionaryKey = keyof typeof ru

const texts: Readonly<Record<string, string>> = ru

/**
 * The text for a key, its words in braces replaced by the parameters. Keys that are put together at run time are plain
 * strings; one without a text answers itself.
 */
export function translate(
  key: DictionaryKey | (string & {}),
  parameters: Record<string, string | number> = {},
): string {
  const text = Object.hasOwn(texts, key) ? texts[key]! : key
  return text.replace(/\{(\w+)\}/g, (word, name: string) =>
    Object.hasOwn(parameters, name) ? String(parameters[name]) : word,
  )
}
