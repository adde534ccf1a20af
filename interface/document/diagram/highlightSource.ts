import { escapeHtml } from '../richText'

const keywords = new Set(
  (
    'accdescr acctitle activate actor alt and architecture-beta as autonumber block-beta break c4component c4container ' +
    'c4context c4deployment boundary bt class classdef classdiagram click critical dateformat deactivate direction else ' +
    'end erdiagram flowchart from gantt gitgraph graph journey kanban left lr linkstyle loop mindmap note of opt over ' +
    'packet-beta par participant pie quadrantchart radar-beta rect requirementdiagram right rl sankey-beta section ' +
    'sequencediagram statediagram statediagram-v2 style subgraph system tb td timeline title to treemap-beta xychart-beta'
  ).split(' '),
)

const tokens = new RegExp(
  [
    '(?<meta>%%\\{.*?\\}%%)',
    '(?<comment>%%.*)',
    '(?<string>"[^"\\n]*"|\'[^\'\\n]*\'|`[^`\\n]*`)',
    '(?<word>[\\p{L}_][\\p{L}\\p{N}_]*(?:-[\\p{L}][\\p{L}\\p{N}_]*)*)',
    '(?<number>\\d+(?:\\.\\d+)?)',
    '(?<operator>[-=~.|{}<>]+[xo]?(?=[\\s|"\\[({]|$)|[-=~.|{}<>]+)',
  ].join('|'),
  'gmu',
)

/** The source as HTML with its parts marked for colouring. */
export function highlightDiagramSource(source: string): string {
  let html = ''
  let written = 0
  for (const match of source.matchAll(tokens)) {
    const [kind] = Object.entries(match.groups!).find(([, text]) => text !== undefined)!
    const shown = kind === 'word' ? (keywords.has(match[0].toLowerCase()) ? 'keyword' : '') : kind
    const text = escapeHtml(match[0])
    html += escapeHtml(source.slice(written, match.index))
    html += shown ? `<span class="diagram-source-${shown}">${text}</span>` : text
    written = match.index + match[0].length
  }
  return html + escapeHtml(source.slice(written))
}
