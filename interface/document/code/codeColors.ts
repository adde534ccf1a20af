import { contrast, readableOn, tokenHex } from '../tokens'

const onDark = {
  comment: '#9fb1c1',
  keyword: '#f5b8d4',
  string: '#bfe3b4',
  number: '#ffd79a',
  name: '#a9d4ff',
  type: '#d7c6ff',
}

const onLight: typeof onDark = {
  comment: '#64707f',
  keyword: '#ad175e',
  string: '#34745b',
  number: '#8a5425',
  name: '#294e89',
  type: '#51436f',
}

export interface CodeColors {
  isLight: boolean
  text: string
  /** For the parts of highlighted code, as the style sheet names them. */
  parts: Record<string, string>
}

const known = new Map<string, CodeColors>()

/** Colours that can be read on any ground a block may have, also on those between light and dark. */
export function codeColors(ground: string): CodeColors {
  const found = known.get(ground)
  if (found) return found
  const isLight = contrast(ground, '#000000') >= contrast(ground, '#ffffff')
  const parts = Object.entries(isLight ? onLight : onDark).map(([part, color]) => [
    `--code-${part}`,
    readableOn(ground, color),
  ])
  const text = readableOn(ground, tokenHex(isLight ? 'ink' : 'slate-soft')!)
  const colors = { isLight, text, parts: Object.fromEntries(parts) }
  known.set(ground, colors)
  return colors
}
