import { characterCount } from '../bundle'
import { normalizeLineEnds } from '../richText'
import { isTooLarge } from './diagramSize'

export interface InvalidDiagram {
  status: 'invalid'
  message: 'empty' | 'too-large' | 'control-character' | 'unsupported-directive' | 'invalid'
  /** 1-based line of a parse error. */
  line?: number
}

/** Directives change the renderer's settings, interactions call functions, and addresses lead out of the card. */
const unsupported = [
  /%%\s*\{/,
  /^\s*---\s*$/m,
  /^\s*click\s/im,
  /[a-z][a-z\d+.-]*:\/\//i,
  /\bfile:\S*[/\\]/i,
  /\bdata:[^\s,]*,/i,
  /javascript:/i,
]

// eslint-disable-next-line no-control-regex
const controlCharacter = /[\u0000-\u0009\u000b\u000c\u000e-\u001f\u007f]/

/** Answers why a source can't be drawn, without asking the renderer. */
export function checkDiagramSource(text: string): InvalidDiagram | undefined {
  const source = normalizeLineEnds(text)
  const invalid = (message: InvalidDiagram['message']): InvalidDiagram => ({ status: 'invalid', message })
  if (!source.trim()) return invalid('empty')
  if (characterCount(source) > 20_000) return invalid('too-large')
  if (controlCharacter.test(source)) return invalid('control-character')
  if (unsupported.some((pattern) => pattern.test(source))) return invalid('unsupported-directive')
  if (isTooLarge(source)) return invalid('too-large')
  return undefined
}
