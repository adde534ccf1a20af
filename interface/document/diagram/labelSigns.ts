import { parseFragment } from '../richText'
import { diagramKind, isFlowchart } from './diagramKind'

/**
 * The renderer takes its texts for HTML: ">" gets lost, "x<y" ends a text, and entities are drawn as they are written. So
 * such signs travel through it as private characters, which are as wide as most of them.
 */
const privateArea = 0xe000
const hide = (text: string) => text.replace(/[ -~]/g, (sign) => String.fromCharCode(privateArea + sign.charCodeAt(0)))
const hidden = /[\ue020-\ue07e]/g
const show = (text: string) => text.replace(hidden, (sign) => String.fromCharCode(sign.charCodeAt(0) - privateArea))

/** "fill:#333;" is no entity. */
const entities = /&#?\w+;|(?<!(?:fill|stroke|color|background) *: *)#\w+;/g

function readEntity(written: string): string {
  const name = written.replace(/^[&#]+/, '')
  const entity = /^\d/.test(name) ? `&#${name}` : `&${name}`
  const sign = parseFragment(entity).textContent!
  return sign === entity ? written : hide(sign.replace('\u00a0', ' '))
}

/** Bold and slanted words would show these tags. */
const formatting = /<(b|i|u|em|strong|small)>([^<>\n]*)<\/\1>/gi

/** In this web view a line without words has no place, and some kinds can't be drawn with it. */
const breakBeforeNothing = /<br\s*\/?>(?=\s*<br| *$)/gim

const hideAngles = (text: string) =>
  text.replace(/<br\s*\/?>|[<>=]/gi, (found) => (found.length > 1 ? found : hide(found)))

/** In a flowchart a text may stand without quotes within brackets and on edges, and go on over many lines. */
const flowchartTexts = new RegExp(
  [
    // These lines may hold a single quote.
    '^ *(?:%%|acc(?:Title|Descr) *:).*',
    '"[^"]*"',
    '\\|(?:"[^"]*"|[^"|])*\\|?',
    '[[({](?:"[^"]*"|[^\\])}|"])*',
    '(?<=[\\p{L}\\p{N}_]>)[^\\][(){}|"]+',
    '(?<=\\s--\\s)(?:(?!--)[^"\\n])+',
    '(?<=\\s==\\s)(?:(?!==)[^"\\n])+',
    '(?<=\\s-\\.\\s)(?:(?!\\.-)[^"\\n])+',
  ].join('|'),
  'gmu',
)

/** Elsewhere only "<" does harm, unless it belongs to an arrow or a stereotype, and ">" that stands alone. */
const otherTexts = /^ *%%.*|"[^"\n]*"|(?<!<)<(?![-.|<>[(]|==|br\b)|(?<=\s)>(?=[\s=])/gim

export function hideLabelSigns(source: string): string {
  const kind = diagramKind(source)
  const written = source
    .replace(entities, readEntity)
    .replace(formatting, '$2')
    .replace(breakBeforeNothing, `$&${hide(' ')}`)
    .replace(isFlowchart(source) || kind === 'block' ? flowchartTexts : otherTexts, hideAngles)
  // Only here formulas are drawn as such, and the formula renderer knows no private characters.
  if (kind === 'sequencediagram') return written.replace(/\$\$.*?\$\$/g, show)
  // The names of a flow may only have signs of ASCII.
  return kind === 'sankey' ? written.replace(/[^\n -}]/gu, (sign) => `~${sign.codePointAt(0)!.toString(16)};`) : written
}

export function showLabelSigns(svg: string, source: string): string {
  const named =
    diagramKind(source) === 'sankey'
      ? svg.replace(/~([0-9a-f]+);/g, (_, code) => String.fromCodePoint(parseInt(code, 16)))
      : svg
  return named.replace(hidden, (sign) => `&#${sign.charCodeAt(0) - privateArea};`)
}
