import type { Directive } from 'vue'
import { mayHoldFormula } from '../formula/inlineFormulaText'
import { parseFragment, safeFragment, safeRichText, sanitizeRichText, toHtml } from '../richText'
import { applyTokenColors, propagateListItemColor } from '../tokens'
import type { WrapMode } from '../types'
import { hyphenateWithin, textNodes } from './hyphenation'

type Formulas = typeof import('../formula/inlineFormulas')

let formulas: Formulas | undefined

/** The formula renderer is fetched by the first text that needs it; from then on every text is drawn at once. */
export async function loadInlineFormulas(): Promise<void> {
  formulas ??= await import('../formula/inlineFormulas')
}

export function waitsForFormulas(html: string): boolean {
  return !formulas && mayHoldFormula(html)
}

export interface ShownText {
  html: string
  wrapMode: WrapMode
  /** Whether formulas are drawn; before their renderer has arrived the source is shown. */
  formulas?: boolean
}

const prepared = new Map<string, DocumentFragment>()

/** Stored HTML as it is read: permitted elements only, formulas drawn, words hyphenated, colours set. */
function displayFragment({ html, wrapMode, formulas: wanted }: ShownText): DocumentFragment {
  const drawn = wanted === true && formulas !== undefined && mayHoldFormula(html)
  const key = `${wrapMode}${drawn}${html}`
  let fragment = prepared.get(key)
  if (!fragment) {
    if (drawn) {
      fragment = formulas!.renderInlineFormulas(html, wrapMode).fragment
    } else {
      fragment = safeFragment(html.replace(/\u00ad/g, ''))
      if (wrapMode === 'syllables') hyphenateWithin(fragment)
    }
    applyTokenColors(fragment)
    markSmallParagraphs(fragment)
    if (prepared.size >= 500) prepared.delete(prepared.keys().next().value!)
    prepared.set(key, fragment)
  }
  return fragment
}

function show(element: HTMLElement, text: ShownText): void {
  element.replaceChildren(document.importNode(displayFragment(text), true))
}

/** `v-shown-text`: fills an element with read-only card text. */
export const vShownText: Directive<HTMLElement, ShownText> = {
  beforeMount: (element, { value }) => show(element, value),
  beforeUpdate(element, { value, oldValue }) {
    const same =
      value.html === oldValue?.html && value.wrapMode === oldValue.wrapMode && value.formulas === oldValue.formulas
    if (!same) show(element, value)
  },
}

/** A paragraph of small text only gets small lines too. The mark never reaches stored HTML: the allow-list drops it. */
function markSmallParagraphs(root: ParentNode): void {
  for (const paragraph of root.querySelectorAll('p')) {
    const children = [...paragraph.childNodes].filter(
      (child) => child.nodeType !== Node.TEXT_NODE || child.nodeValue!.trim(),
    )
    const small = children.length > 0 && children.every((child) => (child as Element).classList?.contains('text-small'))
    paragraph.toggleAttribute('data-small-lines', small)
  }
}

/** Puts stored HTML into an element for editing: as it is, but for what the allow-list refuses. */
export function fillEditable(element: HTMLElement, html: string): void {
  element.innerHTML = safeRichText(html)
  applyTokenColors(element)
  for (const item of element.querySelectorAll<HTMLElement>('li[data-color-token]')) handColorDown(item)
  tidyEditable(element)
}

/** What every change of the text being written may leave to do. It moves no node, so the caret stays. */
export function tidyEditable(element: HTMLElement): void {
  markSmallParagraphs(element)
  dropCopiedLook(element)
  colorMarkers(element)
}

/** The stored form of a text that is being written. */
export function editedRichText(written: string): string {
  const html = written.replaceAll('\u200b', '')
  if (!html.includes('<li')) return sanitizeRichText(html)
  const fragment = parseFragment(html)
  propagateListItemColor(fragment)
  return sanitizeRichText(toHtml(fragment))
}

/**
 * A stored list item has the colour of its text, for its marker. While it is being written in, only the marker may have
 * it: recolouring one word would take the colour from all words that rely on the item.
 */
function handColorDown(item: HTMLElement): void {
  for (const text of textNodes(item)) {
    const parent = text.parentElement!
    if (parent.closest('li') !== item || !text.nodeValue!.trim()) continue
    const colored = parent.closest<HTMLElement>('[data-color-token]')
    if (colored !== item) continue
    const span = document.createElement('span')
    span.style.color = item.style.color
    text.replaceWith(span)
    span.append(text)
  }
  delete item.dataset.colorToken
  item.style.removeProperty('color')
}

function colorMarkers(root: HTMLElement): void {
  const items = root.querySelectorAll<HTMLElement>('li')
  if (!items.length) return
  propagateListItemColor(root)
  for (const item of items) {
    const { color } = item.style
    delete item.dataset.colorToken
    item.style.removeProperty('color')
    // An item just begun keeps the marker of the one before it until it has a text.
    if (color) item.style.setProperty('--marker-color', color)
    else if (item.textContent!.trim()) item.style.removeProperty('--marker-color')
    if (!item.getAttribute('style')) item.removeAttribute('style')
  }
}

/** Colours that headings, paragraphs and list items have without being told. */
const plainColors = new Set(['rgb(54, 66, 82)', 'rgb(37, 56, 74)', 'rgb(61, 75, 90)'])

/**
 * Where lines of different blocks are joined, the web view writes the look of the old block into the text itself. Kept, a
 * heading's words would stay large and heavy inside the paragraph they were moved to.
 */
function dropCopiedLook(root: HTMLElement): void {
  for (const sized of root.querySelectorAll('font[size]')) sized.removeAttribute('size')
  for (const { style } of root.querySelectorAll<HTMLElement>('[style*="letter-spacing"], [style*="font-size"]')) {
    if (!style.letterSpacing && !style.fontSize.endsWith('px')) continue
    for (const property of ['font-size', 'letter-spacing', 'line-height']) style.removeProperty(property)
    if (plainColors.has(style.color)) style.removeProperty('color')
    if (/^[56]00$/.test(style.fontWeight)) style.removeProperty('font-weight')
  }
}
