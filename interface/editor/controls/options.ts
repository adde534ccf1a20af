import { translate } from '@/document/dictionary'
import type { CodeLanguage } from '@/document/types'
import type { EditorIconName } from './icons'

export interface ToolOption<Value extends string = string> {
  value: Value
  label: string
  icon?: EditorIconName
  /** A short text drawn in place of an icon. */
  sample?: string
  /** CSS background of a round sample. */
  swatch?: string
  disabled?: boolean
}

const list = <const Value extends string>(
  prefix: string,
  values: readonly Value[],
  look: (value: Value) => Omit<ToolOption, 'value' | 'label'> = () => ({}),
): readonly ToolOption<Value>[] =>
  values.map((value) => ({ value, label: translate(`${prefix}.${value}`), ...look(value) }))

const icons =
  <Value extends string>(names: Record<Value, EditorIconName>) =>
  (value: Value) => ({ icon: names[value] })
const samples =
  <Value extends string>(texts: Record<Value, string>) =>
  (value: Value) => ({ sample: texts[value] })

export const textStyles = list(
  'option.text',
  ['p', 'h0', 'h1', 'h2', 'small'],
  samples({ p: 'Аа', h0: 'H1', h1: 'H2', h2: 'H3', small: 'аа' }),
)
export const inlineOptions = list(
  'option.inline',
  ['bold', 'italic', 'underline', 'superscript', 'subscript'],
  icons({
    bold: 'bold',
    italic: 'italic',
    underline: 'underline',
    superscript: 'superscript',
    subscript: 'subscript',
  }),
)
export const listOptions = list(
  'option.list',
  ['insertUnorderedList', 'insertOrderedList'],
  icons({ insertUnorderedList: 'list-bullet', insertOrderedList: 'list-number' }),
)
export const alignOptions = list(
  'option.align',
  ['justifyLeft', 'justifyCenter', 'justifyRight', 'justifyFull'],
  icons({
    justifyLeft: 'align-left',
    justifyCenter: 'align-center',
    justifyRight: 'align-right',
    justifyFull: 'align-justify',
  }),
)
export const wrapOptions = list(
  'option.wrap',
  ['words', 'syllables', 'characters'],
  samples({ words: 'Aa', syllables: 'A-', characters: 'A|a' }),
)

const languageNames: readonly [CodeLanguage, string, string][] = [
  ['plain', 'TXT', translate('option.code.plain')],
  ['javascript', 'JS', 'JavaScript'],
  ['typescript', 'TS', 'TypeScript'],
  ['python', 'PY', 'Python'],
  ['sql', 'SQL', 'SQL'],
  ['bash', 'SH', 'Bash'],
  ['php', 'PHP', 'PHP'],
  ['go', 'GO', 'Go'],
]
export const codeLanguages = languageNames.map(([value, sample, label]) => ({ value, sample, label }))

export const codeSizes = list('option.codeSize', ['small', 'medium', 'large'], (value) => ({
  sample: { small: '18', medium: '22', large: '26' }[value],
}))
export const formulaSizes = list('option.formulaSize', ['small', 'medium', 'large'], (value) => ({
  sample: { small: '24', medium: '32', large: '40' }[value],
}))

const themeSwatches = {
  default: '#ABC8F2',
  neutral: '#D0D7DF',
  'redux-color': 'conic-gradient(from 45deg, #ABC8F2 25%, #AAC9BE 0 50%, #EAD7A6 0 75%, #EDC2C2 0)',
  forest: '#AAC9BE',
  dark: '#64707F',
}
export const diagramThemes = list(
  'option.diagramTheme',
  ['default', 'neutral', 'redux-color', 'forest', 'dark'],
  (value) => ({ swatch: themeSwatches[value] }),
)

export const startMarkers = list(
  'option.marker',
  ['none', 'arrow', 'open-arrow'],
  icons({ none: 'line', arrow: 'marker-start', 'open-arrow': 'left' }),
)
export const endMarkers = list(
  'option.marker',
  ['none', 'arrow', 'open-arrow'],
  icons({ none: 'line', arrow: 'marker-end', 'open-arrow': 'right' }),
)
export const lineStyles = list(
  'option.lineStyle',
  ['solid', 'dashed', 'dotted'],
  samples({ solid: '──', dashed: '╌╌', dotted: '···' }),
)
export const opacityOptions = list('option.opacity', ['solid', 'soft', 'light', 'faint'], (value) => ({
  swatch: `rgb(63 70 127 / ${{ solid: 1, soft: 0.75, light: 0.5, faint: 0.25 }[value]})`,
}))
export const borderWidthOptions = list(
  'option.border',
  ['thin', 'medium', 'bold'],
  samples({ thin: '1', medium: '4', bold: '6' }),
)
export const radiusOptions = list(
  'option.radius',
  ['square', 'soft', 'round', 'pill'],
  samples({ square: '0', soft: '12', round: '28', pill: '48' }),
)
export const strokeWidthOptions: readonly ToolOption[] = [
  ...borderWidthOptions,
  { value: 'marker', label: translate('editor.drawing.markerWidth'), sample: '12' },
  { value: 'wide-marker-36', label: translate('editor.drawing.wideMarkerWidth'), sample: '36' },
]
export const drawingModes: readonly ToolOption<'draw' | 'select'>[] = [
  { value: 'draw', label: translate('editor.drawing.draw'), icon: 'pencil' },
  { value: 'select', label: translate('editor.drawing.select'), icon: 'cursor' },
]
