import type { MathfieldElement } from 'mathlive'
import { escapeHtml } from '../richText'
import { fractionTemplates, powerTemplates, templateGroups, type FormulaTemplate } from './templates'

type MenuItem = MathfieldElement['menuItems'][number]

export type FormulaMenuSection = 'fractions' | 'powersRoots' | 'templates' | 'matrices'

export interface FormulaMenuOptions {
  renderLatex: (latex: string) => string
  translate: (key: string) => string
}

const attached = new WeakMap<MathfieldElement, FormulaMenuOptions & { ownItems: MenuItem[] }>()

const unusedItems = ['variant', 'color', 'background-color', 'mode', 'cut', 'copy', 'paste', 'select-all']
const matrixItems = [
  'add-row-above',
  'add-row-below',
  'add-column-before',
  'add-column-after',
  'delete-row',
  'delete-column',
  'insert-matrix',
]
const matrixBorders = ['no-border', 'parentheses', 'brackets', 'bar', 'braces'].map((kind) => `environment-${kind}`)

function idOf(item: MenuItem): string {
  return ('id' in item && item.id) || ''
}

function isDivider(item: MenuItem | undefined): boolean {
  return item?.type === 'divider'
}

/** The field's own menu makes room for ours; its matrix commands are kept for the section that shows them. */
export function attachFormulaMenu(field: MathfieldElement, options: FormulaMenuOptions): void {
  const ownItems = field.menuItems.filter((item) => !unusedItems.includes(idOf(item)))
  while (isDivider(ownItems.at(-1))) ownItems.pop()
  attached.set(field, { ...options, ownItems })
  field.menuItems = []
}

/** Fills the field's menu with a section. Answers false for a field that was never attached. */
export function showFormulaMenu(field: MathfieldElement, section: FormulaMenuSection): boolean {
  const menu = attached.get(field)
  if (!menu) return false
  const entries = (templates: FormulaTemplate[]) => templates.map((template) => templateItem(field, menu, template))
  switch (section) {
    case 'fractions':
      field.menuItems = entries(fractionTemplates)
      break
    case 'powersRoots':
      field.menuItems = entries(powerTemplates)
      break
    case 'templates':
      field.menuItems = templateGroups.map((group) => ({
        id: group.id,
        label: menu.translate(group.labelKey),
        submenu: entries(group.templates),
      }))
      break
    case 'matrices':
      field.menuItems = matrixMenu(field, menu.ownItems)
  }
  return true
}

function templateItem(field: MathfieldElement, menu: FormulaMenuOptions, template: FormulaTemplate): MenuItem {
  const label = menu.translate(template.labelKey)
  return {
    id: template.id,
    label:
      `<span class="ML__insert-template">${menu.renderLatex(template.preview)}</span>` +
      `<span class="ML__insert-label">${escapeHtml(label)}</span>`,
    ariaLabel: label,
    onMenuSelect: () =>
      insert(field, field.selectionIsCollapsed ? template.empty : (template.selected ?? template.empty)),
  }
}

function insert(field: MathfieldElement, latex: string): void {
  field.insert(latex, {
    format: 'latex',
    insertionMode: 'replaceSelection',
    selectionMode: 'placeholder',
    focus: true,
    scrollIntoView: true,
  })
}

function matrixLatex(rows: number, columns: number): string {
  const row = Array(columns).fill('#?').join(' & ')
  return `\\begin{pmatrix}${Array(rows).fill(row).join('\\\\')}\\end{pmatrix}`
}

function matrixMenu(field: MathfieldElement, ownItems: MenuItem[]): MenuItem[] {
  const items: MenuItem[] = []
  for (const item of ownItems) {
    const submenu = 'submenu' in item ? item.submenu : undefined
    if (isDivider(item)) {
      if (items.length && !isDivider(items.at(-1))) items.push(item)
    } else if (idOf(item) === 'insert-matrix' && submenu) {
      items.push({ ...item, submenu: submenu.map((entry) => matrixItem(field, entry)) } as MenuItem)
    } else if (matrixItems.includes(idOf(item)) || submenu?.some((entry) => matrixBorders.includes(idOf(entry)))) {
      items.push(item)
    }
  }
  while (isDivider(items.at(-1))) items.pop()
  return items
}

function matrixItem(field: MathfieldElement, entry: MenuItem): MenuItem {
  const size = /^insert-matrix-(\d+)x(\d+)$/.exec(idOf(entry))
  if (!size) return entry
  return { ...entry, onMenuSelect: () => insert(field, matrixLatex(Number(size[1]), Number(size[2]))) } as MenuItem
}
