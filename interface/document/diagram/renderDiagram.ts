import type { Mermaid, MermaidConfig } from 'mermaid'
import { normalizeLineEnds } from '../richText'
import type { DiagramLayoutProfile, DiagramTheme } from '../types'
import { checkDiagramSource, type InvalidDiagram } from './checkDiagramSource'
import { sanitizeDiagramSvg } from './sanitizeDiagramSvg'

export type DiagramResult =
  | { status: 'ready'; svg: string }
  | InvalidDiagram
  | { status: 'error'; message: 'renderer-load-failed' | 'render-failed' | 'unsafe-svg' }

/** The one font every installation has: labels are measured before they are placed. */
const diagramFont = '"Inter Variable", Inter, sans-serif'

/** These kinds don't ask for the common font. */
const c4Fonts = Object.fromEntries(
  ['person', 'system', 'container', 'component']
    .flatMap((kind) => (kind === 'person' ? [kind] : [kind, `${kind}_db`, `${kind}_queue`]))
    .flatMap((kind) => [kind, `external_${kind}`])
    .concat('boundary', 'message')
    .map((part) => [`${part}FontFamily`, diagramFont]),
)

/** They would have the colour of the boxes behind them. */
const journeyLabels = 'text.task, text.journey-section'

/**
 * Slices of a pie, in order: the renderer's own are partly white. All are light enough for the dark text on them.
 * Its dark theme has colours of its own that are fine.
 */
const colourful =
  '#7ea2d6 #e8bc4a #65ad8c #d9829e #a9a4d3 #e5a55c #59b7c1 #b3b55a #dd8e6f #8fc1e3 #91b269 #c5a77d'.split(' ')
const slices: Partial<Record<DiagramTheme, string[]>> = {
  neutral: '#94a3b8 #d0d7df #8794a1 #b9c3cf #a9a9a9 #c9cdd2'.split(' '),
  forest: '#65ad8c #b5cf93 #b3b55a #7cc0b4 #aac9be #e8d27a'.split(' '),
}

function pieColours(theme: DiagramTheme): Record<string, string> {
  if (theme === 'dark') return {}
  const colours = slices[theme] ?? colourful
  const numbered = Array.from({ length: 12 }, (_, index) => [`pie${index + 1}`, colours[index % colours.length]])
  return { ...Object.fromEntries(numbered), pieOpacity: '1', pieStrokeColor: '#fff', pieOuterStrokeWidth: '0' }
}

function settings(theme: DiagramTheme, profile?: DiagramLayoutProfile): MermaidConfig {
  const compact = profile === 'compact-flowchart' ? { nodeSpacing: 24, rankSpacing: 24, padding: 10 } : {}
  return {
    startOnLoad: false,
    securityLevel: 'strict',
    htmlLabels: false,
    suppressErrorRendering: true,
    deterministicIds: true,
    deterministicIDSeed: 'sorvela-diagram',
    logLevel: 'fatal',
    theme,
    flowchart: { htmlLabels: false, useMaxWidth: false, ...compact },
    c4: {
      ...c4Fonts,
      diagramMarginX: 20,
      diagramMarginY: 8,
      c4ShapeMargin: 24,
      c4ShapePadding: 12,
      messageFontSize: 14,
    },
    packet: { bitsPerRow: 16 },
    // The usual labels in foreign objects do not pass the renderer's own strict filter.
    journey: { textPlacement: 'tspan', taskFontFamily: diagramFont, titleFontFamily: diagramFont },
    // Otherwise as wide as the window: the same card would differ from screen to thumbnail.
    gantt: { useWidth: 800, axisFormat: '%d.%m' },
    fontFamily: diagramFont,
    themeCSS: `.packetByte { font-size: 12px; } ${journeyLabels} { fill: ${theme === 'dark' ? '#eee' : '#333'}; }`,
  }
}

let loading: Promise<Mermaid> | undefined

function loadMermaid(): Promise<Mermaid> {
  loading ??= import('mermaid').then(({ default: mermaid }) => {
    mermaid.initialize(settings('default'))
    return mermaid
  })
  // A failed load is tried again by the next diagram.
  loading.catch(() => (loading = undefined))
  return loading
}

let lastRender: Promise<unknown> = Promise.resolve()
let drawn = 0

/** Mermaid keeps its settings for the whole page: diagrams are drawn one after another. */
export function renderDiagram(
  text: string,
  idBase: string,
  sequence: number,
  theme: DiagramTheme,
  profile?: DiagramLayoutProfile,
): Promise<DiagramResult> {
  const invalid = checkDiagramSource(text)
  if (invalid) return Promise.resolve(invalid)
  const id = `diagram_${idBase.replace(/[^\w-]/g, '_').slice(0, 80)}_${sequence}_${++drawn}`
  const render = lastRender.then(() => draw(normalizeLineEnds(text), id, theme, profile))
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

  let type: string
  try {
    mermaid.initialize(settings(theme))
    const parsed = await mermaid.parse(source)
    if (!parsed) return { status: 'invalid', message: 'invalid' }
    type = parsed.diagramType
  } catch (error) {
    return { status: 'invalid', message: 'invalid', line: errorLine(error) }
  }

  try {
    if (profile && type.startsWith('flowchart')) mermaid.initialize(settings(theme, profile))
    if (type === 'pie') mermaid.initialize({ ...settings(theme), themeVariables: pieColours(theme) })
    const { svg } = await mermaid.render(id, source)
    const safe = sanitizeDiagramSvg(svg)
    return safe ? { status: 'ready', svg: safe } : { status: 'error', message: 'unsafe-svg' }
  } catch {
    return { status: 'error', message: 'render-failed' }
  } finally {
    // A failed render may leave its workplace behind.
    document.getElementById(`d${id}`)?.remove()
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
