import type { Mermaid } from 'mermaid'
import { normalizeLineEnds } from '../richText'
import type { DiagramLayoutProfile, DiagramTheme } from '../types'
import { checkDiagramSource, type InvalidDiagram } from './checkDiagramSource'
import { isC4Diagram } from './diagramKind'
import { diagramFont, diagramSettings } from './diagramSettings'
import { hideLabelSigns, showLabelSigns } from './labelSigns'
import { sanitizeDiagramSvg } from './sanitizeDiagramSvg'
import { TooLong, withinTime } from './withinTime'

export type DiagramResult =
  | { status: 'ready'; svg: string }
  | InvalidDiagram
  | { status: 'error'; message: 'renderer-load-failed' | 'render-failed' | 'unsafe-svg' }

let loading: Promise<Mermaid> | undefined

function loadMermaid(): Promise<Mermaid> {
  loading ??= import('mermaid').then(({ default: mermaid }) => {
    mermaid.initialize(diagramSettings('', 'default'))
    return mermaid
  })
  // A failed load is tried again by the next diagram.
  loading.catch(() => (loading = undefined))
  return loading
}

/** The window stands still while a diagram is drawn. */
const mostTime = 5000

let lastRender: Promise<unknown> = Promise.resolve()
let drawn = 0

/** Pasted sources have spaces of many kinds, some without any width: the renderer takes them for letters. */
const withPlainSpaces = (text: string) =>
  normalizeLineEnds(text)
    .replaceAll('\t', '    ')
    .replace(/[\p{Z}\ufeff]/gu, ' ')
    .replace(/[\u200b\u2060]/g, '')

/** Mermaid keeps its settings for the whole page: diagrams are drawn one after another. */
export function renderDiagram(
  text: string,
  idBase: string,
  sequence: number,
  theme: DiagramTheme,
  profile?: DiagramLayoutProfile,
): Promise<DiagramResult> {
  const source = withPlainSpaces(text)
  const invalid = checkDiagramSource(source)
  if (invalid) return Promise.resolve(invalid)
  const id = `diagram_${idBase.replace(/[^\w-]/g, '_').slice(0, 80)}_${sequence}_${++drawn}`
  const render = lastRender.then(() => draw(source, id, theme, profile))
  lastRender = render.catch(() => undefined)
  return render
}

async function draw(
  source: string,
  id: string,
  theme: DiagramTheme,
  profile?: DiagramLayoutProfile,
): Promise<DiagramResult> {
  let mermaid: Mermaid
  try {
    mermaid = await loadMermaid()
  } catch {
    return { status: 'error', message: 'renderer-load-failed' }
  }

  await document.fonts?.load(`16px ${diagramFont}`, source).catch(() => undefined)

  const written = hideLabelSigns(source)
  try {
    // The colours of this kind stay, and need a light ground.
    const look = isC4Diagram(source) && theme === 'dark' ? 'default' : theme
    mermaid.initialize(diagramSettings(source, look, profile))
    if (!(await mermaid.parse(written))) return { status: 'invalid', message: 'invalid' }
  } catch (error) {
    return { status: 'invalid', message: 'invalid', line: errorLine(error) }
  }

  // Reading a long source takes seconds, and drawing reads it again: whatever waits gets its turn between the two.
  await new Promise((done) => setTimeout(done))

  try {
    const { svg } = await withinTime(mostTime, () => mermaid.render(id, written))
    const safe = sanitizeDiagramSvg(showLabelSigns(svg, source))
    return safe ? { status: 'ready', svg: safe } : { status: 'error', message: 'unsafe-svg' }
  } catch (error) {
    if (error instanceof TooLong) return { status: 'invalid', message: 'too-large' }
    return { status: 'error', message: 'render-failed' }
  } finally {
    // A failed render may leave its workplace behind.
    for (const left of document.querySelectorAll(`#d${id}, body > svg`)) left.remove()
  }
}

function errorLine(error: unknown): number | undefined {
  const { hash, message } = (error ?? {}) as {
    hash?: { loc?: { first_line?: unknown }; line?: unknown }
    message?: unknown
  }
  const candidates = [
    hash?.loc?.first_line,
    (error as { first_line?: unknown } | null)?.first_line,
    Number(/\bline:?\s+(\d+)/i.exec(String(message ?? ''))?.[1]),
  ]
  return candidates.find((line): line is number => Number.isInteger(line) && (line as number) > 0)
}
