import { mayHoldFormula } from '../formula/inlineFormulaText'
import { parseFragment, safeRichText, toHtml } from '../richText'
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
  return !formulas && mayHoldFormula(safeRichText(html))
}

const shown = new Map<string, string>()

/** Stored HTML as it is read: permitted elements only, formulas drawn, words hyphenated, colours set. */
export function displayRichText(html: string, wrapMode: WrapMode, withFormulas = true): string {
  const key = `${wrapMode}${withFormulas && formulas ? '+' : '-'}${html}`
  let text = shown.get(key)
  if (text === undefined) {
    text = toHtml(prepare(html, wrapMode, withFormulas))
    if (shown.size >= 500) shown.delete(shown.keys().next().value!)
    shown.set(key, text)
  }
  return text
}

function prepare(html: string, wrapMode: WrapMode, withFormulas: boolean): DocumentFragment {
  const safe = safeRichText(html)
  let fragment: DocumentFragment
  if (withFormulas && formulas && mayHoldFormula(safe)) {
    fragment = formulas.renderInlineFormulas(safe, wrapMode).fragment
  } else {
    fragment = parseFragment(safe.replace(/\u00ad/g, ''))
    if (wrapMode === 'syllables') hyphenateWithin(fragment)
  }
  applyTokenColors(fragment)
  markSmallParagraphs(fragment)
  return fragment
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
