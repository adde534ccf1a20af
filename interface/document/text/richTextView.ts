import type { Directive } from 'vue'
import { mayHoldFormula } from '../formula/inlineFormulaText'
import { safeFragment, safeRichText } from '../richText'
import { applyTokenColors } from '../tokens'
import type { WrapMode } from '../types'
import { hyphenateWithin } from './hyphenation'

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
export function markSmallParagraphs(root: ParentNode): void {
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
  markSmallParagraphs(element)
}
