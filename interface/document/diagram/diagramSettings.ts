import type { MermaidConfig } from 'mermaid'
import type { DiagramLayoutProfile, DiagramTheme } from '../types'
import { diagramKind } from './diagramKind'

/** The one font every installation has: labels are measured before they are placed. */
export const diagramFont = '"Inter Variable", Inter, sans-serif'

/** These kinds don't ask for the common font. */
const c4Fonts = Object.fromEntries(
  ['person', 'system', 'container', 'component']
    .flatMap((kind) => (kind === 'person' ? [kind] : [kind, `${kind}_db`, `${kind}_queue`]))
    .flatMap((kind) => [kind, `external_${kind}`])
    .concat('boundary', 'message')
    .map((part) => [`${part}FontFamily`, diagramFont]),
)

/** Where the renderer's own style sheet fails in this web view, or needs parts that the sanitiser drops. */
const corrections = (theme: DiagramTheme) => `
  .packetByte { font-size: 12px; }
  /* They would have the colour of the boxes behind them. */
  text.task, text.journey-section { fill: ${theme === 'dark' ? '#eee' : '#333'}; }
  /* A shape whose shadow is missing isn't drawn at all. */
  * { filter: none !important; }
  /* The line would run through its label. */
  .edgeLabel rect { opacity: 1 !important; }
  /* Arrowheads would have the dashes of their line. */
  marker * { stroke-dasharray: 1000; }
  /* A formula that the page's own style sheet positions is painted beside its place. */
  .katex { position: static; }
  /* In a small picture words would run together. */
  text { text-rendering: geometricPrecision; }`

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

const numbered = (name: string, first: number, colours: string[]) =>
  Object.fromEntries(colours.map((colour, index) => [`${name}${first + index}`, colour]))

/** They stand before bars in the first colour, and on white. */
const lineColours = '#b8562f #2f7d5b #7d5aa6 #8a6d1f #2b7f8c #b0446a #5b6675'.split(' ')

/** Where the renderer's themes write light on light, or draw in nearly white. */
function readableColours(kind: string, theme: DiagramTheme): MermaidConfig['themeVariables'] {
  if (theme === 'dark') return {}
  const colours = slices[theme] ?? colourful
  const twelve = Array.from({ length: 12 }, (_, index) => colours[index % colours.length]!)
  const dark = Array<string>(12).fill('#111')
  switch (kind) {
    case 'pie':
      return { ...numbered('pie', 1, twelve), pieOpacity: '1', pieStrokeColor: '#fff', pieOuterStrokeWidth: '0' }
    case 'xychart':
      return { xyChart: { plotColorPalette: [colours[0], ...lineColours].join() } }
    case 'treemap':
      return theme === 'default' || theme === 'neutral' ? numbered('cScaleLabel', 0, dark) : {}
    case 'kanban':
      return theme === 'default' ? numbered('cScaleLabel', 0, dark) : {}
    case 'gitgraph':
    case 'mindmap':
      return theme === 'forest' ? { gitBranchLabel0: '#333', cScaleLabel0: '#333' } : {}
    default:
      // Their own lets the line shine through, or is dark.
      return theme === 'default' || theme === 'redux-color' ? { edgeLabelBackground: '#ececec' } : {}
  }
}

export function diagramSettings(source: string, theme: DiagramTheme, profile?: DiagramLayoutProfile): MermaidConfig {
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
    gantt: { useWidth: 800, axisFormat: /^\s*dateFormat\s+HH/m.test(source) ? '%H:%M' : '%Y-%m-%d' },
    fontFamily: diagramFont,
    themeVariables: readableColours(diagramKind(source), theme),
    themeCSS: corrections(theme),
  }
}
