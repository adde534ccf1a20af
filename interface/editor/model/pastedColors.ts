import { cellColors } from '@/document/render/cellColors'
import type { TableCellAddress } from '@/document/rendererTypes'
import { parseFragment, sanitizeRichText, toHtml } from '@/document/richText'
import { byStackingOrder } from '@/document/stacking'
import { colorFamilyOf, contrast, parseColor, tokenHex } from '@/document/tokens'
import type { CardDocument, CardNode } from '@/document/types'
import { isWithin, pageBox } from './blockGeometry'

/** Word processors call the colours of their letters and markers by name. */
const names: Record<string, string> = {
  red: '#ff0000',
  yellow: '#ffff00',
  lime: '#00ff00',
  aqua: '#00ffff',
  cyan: '#00ffff',
  blue: '#0000ff',
  fuchsia: '#ff00ff',
  magenta: '#ff00ff',
  green: '#008000',
  teal: '#008080',
  navy: '#000080',
  purple: '#800080',
  maroon: '#800000',
  olive: '#808000',
  orange: '#ffa500',
  white: '#ffffff',
  black: '#000000',
}

const backgroundOf = ({ style }: HTMLElement) => parseColor(style.backgroundColor)
const channels = (hex: string) => [1, 3, 5].map((at) => parseInt(hex.slice(at, at + 2), 16))

/** A colour that stands out, as a marker's does: a page is pale or dark. */
function isMarker(hex: string): boolean {
  const most = Math.max(...channels(hex))
  return most >= 0xc0 && most - Math.min(...channels(hex)) >= 0x50
}

/**
 * Browsers write the look of the whole page into every copied line. A background that most words share is the page's own,
 * not the author's marker, and colours made for a dark page can't be read on a card.
 */
export function dropPageLook(fragment: DocumentFragment) {
  for (const bold of fragment.querySelectorAll<HTMLElement>('b, strong')) {
    if (/^(normal|[1-5]00)$/.test(bold.style.fontWeight)) bold.replaceWith(...bold.childNodes)
  }
  for (const { style } of fragment.querySelectorAll<HTMLElement>('[style*="color"], [style*="background"]')) {
    for (const property of ['color', 'background-color']) {
      const named = names[style.getPropertyValue(property)]
      if (named) style.setProperty(property, named)
    }
  }
  const letters = new Map<string, number>()
  const texts = document.createTreeWalker(fragment, NodeFilter.SHOW_TEXT)
  for (let text = texts.nextNode(); text; text = texts.nextNode()) {
    let around = text.parentElement
    while (around && !backgroundOf(around)) around = around.parentElement
    const background = around ? backgroundOf(around)! : ''
    letters.set(background, (letters.get(background) ?? 0) + text.nodeValue!.trim().length)
  }
  const [own] = [...letters].sort(([, a], [, b]) => b - a)[0] ?? ['']
  const dark = own !== '' && channels(own).every((channel) => channel < 0x60)
  for (const element of fragment.querySelectorAll<HTMLElement>('[style]')) {
    const background = backgroundOf(element)
    const marked = element.matches('span, b, strong, i, em, u, font, mark, a, sup, sub')
    if (background && (!marked || (background === own && !isMarker(own)))) element.style.background = ''
    if (dark) element.style.color = ''
  }
}

/** Where a text stands: the colour behind it, and the one that its letters have by themselves. */
interface Ground {
  behind: string
  letters: string
}

export function groundOf({ card, nodes }: CardDocument, node: CardNode, address?: TableCellAddress | null): Ground {
  const letters = '#364252'
  if (node.type === 'table' && address) {
    const at = node.content.rows.findIndex((row) => row.id === address.rowId)
    const cell = node.content.rows[at]?.cells.find((each) => each.columnId === address.columnId)
    const colors = cellColors(node, cell, at === 0 && node.style.headerRow)
    const behind = colors.background ?? tokenHex(node.style.backgroundColor) ?? '#ffffff'
    return { behind, letters: colors.letters ? '#ffffff' : letters }
  }
  const { x, y, w, h } = pageBox(node)
  const middle = { x: x + w / 2, y: y + h / 2, w: 0, h: 0 }
  const shape = byStackingOrder(nodes).findLast(
    (each) =>
      each.type === 'shape' && !each.hidden && each.z < node.z && isWithin(middle, pageBox(each)) && fillOf(each),
  )
  return { behind: (shape && fillOf(shape)) ?? tokenHex(card.background.fill) ?? '#ffffff', letters }
}
const fillOf = (node: CardNode) =>
  node.type === 'shape' && node.style.opacity === 'solid' ? tokenHex(node.style.fill) : undefined

/** Black, white and what lies between are the colours of a page's words, not of words that stand out from them. */
const isPlain = (token: string) => ['mist', 'slate-soft', 'ivory'].includes(colorFamilyOf(token)!.familyId)

/** Only what can hardly be seen: an author's green stays green, and the letters of a card are large. */
const isReadable = (letters: string, ground: string) => contrast(letters, ground) >= 2

/** Colours stay where they say something and can be read. */
export function fitColors(rich: string, ground: Ground): string {
  if (!rich.includes('-token="')) return rich
  const fragment = parseFragment(rich)
  const ink = tokenHex('ink')!
  const fit = (parent: ParentNode, around: Ground) => {
    for (const element of [...parent.children] as HTMLElement[]) {
      const { dataset } = element
      let { behind, letters } = around
      const marker = tokenHex(dataset.highlightToken)
      if (marker && !isPlain(dataset.highlightToken!)) behind = marker
      else delete dataset.highlightToken
      const color = tokenHex(dataset.colorToken)
      const needed = color && (!isPlain(dataset.colorToken!) || !isReadable(letters, behind))
      if (needed && isReadable(color, behind)) letters = color
      else delete dataset.colorToken
      if (behind === marker && !isReadable(letters, behind)) {
        // The letters of a dark place are light, those under a marker never are.
        dataset.colorToken = 'ink'
        letters = ink
      }
      fit(element, { behind, letters })
    }
  }
  fit(fragment, ground)
  return sanitizeRichText(toHtml(fragment))
}
