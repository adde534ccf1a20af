import { answersSearch } from '@/shared/text'

const mostSuggestions = 8

export const tidyTag = (text: string) => text.replace(/\s+/g, ' ').trim()
const key = (text: string) => tidyTag(text).toLocaleLowerCase('ru')

/** Adds tags as typed, each once whatever its letter case. */
export function mergeTags(tags: readonly string[], added: readonly string[]): string[] {
  const result = [...tags]
  const taken = new Set(tags.map(key))
  for (const tag of added.map(tidyTag)) {
    if (!tag || taken.has(key(tag))) continue
    taken.add(key(tag))
    result.push(tag)
  }
  return result
}

export interface TagSuggestion {
  tag: string
  isNew: boolean
  /** It says just what was typed: without another choice, this is what Enter takes. */
  isTyped: boolean
}

export function suggestTags(query: string, known: readonly string[], chosen: readonly string[]): TagSuggestion[] {
  const wanted = key(query)
  if (!wanted) return []
  const taken = new Set(chosen.map(key))
  const found = known.filter((tag) => answersSearch(tag, query) && !taken.has(key(tag)))
  const same = found.filter((tag) => key(tag) === wanted)
  const others = found.filter((tag) => !same.includes(tag))
  const exists = taken.has(wanted) || same.length > 0
  return [
    ...[...same, ...others]
      .slice(0, mostSuggestions)
      .map((tag) => ({ tag, isNew: false, isTyped: same.includes(tag) })),
    ...(exists ? [] : [{ tag: tidyTag(query), isNew: true, isTyped: true }]),
  ]
}

/** Every part that a ";" ends is a tag; the last part is still being written. */
export function splitPastedTags(text: string): { complete: string[]; rest: string } {
  const parts = text.split(';')
  return { rest: parts.pop()!.trim(), complete: parts }
}
