import { safeFragment } from '../richText'
import { hyphenateWithin, textNodes } from '../text/hyphenation'
import type { WrapMode } from '../types'
import { scanInlineFormulas, unscannedText } from './inlineFormulaText'
import { renderFormula } from './renderFormula'

export interface RenderedText {
  fragment: DocumentFragment
  /** False when a formula could not be drawn and its source is shown instead. */
  valid: boolean
}

export function renderInlineFormulas(html: string, wrapMode: WrapMode): RenderedText {
  const fragment = safeFragment(html.replace(/\u00ad/g, ''))
  fragment.normalize()
  let valid = true
  for (const text of textNodes(fragment)) {
    const source = text.nodeValue!
    if (!source.includes('\\') || text.parentElement?.closest(unscannedText)) continue
    const { formulas } = scanInlineFormulas(source)
    if (!formulas.length) continue
    const parts: (string | Node)[] = []
    let written = 0
    for (const { start, end, latex } of formulas) {
      const shown = formulaElement(source.slice(start, end), latex)
      if (shown.hasAttribute('data-inline-formula-invalid')) valid = false
      parts.push(source.slice(written, start), shown)
      written = end
    }
    text.replaceWith(...parts, source.slice(written))
  }
  if (wrapMode === 'syllables') hyphenateWithin(fragment)
  return { fragment, valid }
}

function formulaElement(source: string, latex: string): HTMLElement {
  const element = document.createElement('span')
  element.setAttribute('data-inline-formula-source', source)
  const result = renderFormula(latex, false)
  if (result.status === 'ready') {
    element.className = 'card-inline-formula'
    element.innerHTML = result.html
  } else {
    element.setAttribute('data-inline-formula-invalid', '')
    element.textContent = source
  }
  return element
}

/** New text may keep the broken formulas it replaces, but bring no others. Answers why it is refused. */
export function checkInlineFormulas(html: string, previousHtml: string): string | undefined {
  if (!/[\\&]/.test(html)) return undefined
  const known = invalidSources(previousHtml)
  for (const source of invalidSources(html)) {
    const at = known.indexOf(source)
    if (at < 0) return 'Исправьте синтаксис формулы перед применением.'
    known.splice(at, 1)
  }
  return undefined
}

function invalidSources(html: string): string[] {
  const { fragment, valid } = renderInlineFormulas(html, 'words')
  if (valid) return []
  return [...fragment.querySelectorAll('[data-inline-formula-invalid]')].map((element) => element.textContent!)
}
