/** Formulas written inside text between "\(" and "\)". Nothing here draws them, so nothing here loads the renderer. */

export interface InlineFormula {
  /** Where the opening delimiter begins and the closing one ends. */
  start: number
  end: number
  latex: string
}

export interface InlineFormulaScan {
  formulas: InlineFormula[]
  balanced: boolean
}

export const unscannedText = 'a, code, pre, [data-program-source-marker], [contenteditable="false"]'

/** Text in double braces is a template placeholder, and a doubled backslash an ordinary one. */
const marks = /\{\{[\s\S]*?\}\}|\\+[()]/g

export function scanInlineFormulas(text: string): InlineFormulaScan {
  const formulas: InlineFormula[] = []
  let balanced = true
  let depth = 0
  let nested = false
  let start = 0
  for (const match of text.matchAll(marks)) {
    const mark = match[0]
    if (mark.startsWith('{{') || mark.length % 2 === 1) continue
    const delimiter = match.index + mark.length - 2
    if (mark.endsWith('(')) {
      if (depth === 0) {
        start = delimiter
        nested = false
      } else {
        nested = true
        balanced = false
      }
      depth++
    } else if (depth === 0) {
      balanced = false
    } else if (--depth === 0 && !nested) {
      formulas.push({ start, end: delimiter + 2, latex: text.slice(start + 2, delimiter) })
    }
  }
  return { formulas, balanced: balanced && depth === 0 }
}

/** Whether it is worth looking; a backslash may also be written as an entity. */
export function mayHoldFormula(html: string): boolean {
  return html.includes('\\(') || /&(?:#0*92|#x0*5c|bsol);?\(/i.test(html)
}

/** A copy of the shown text with every drawn formula written as its source again, and without soft hyphens. */
export function withFormulaSources<Root extends Element | DocumentFragment>(shown: Root): Root {
  const copy = shown.cloneNode(true) as Root
  for (const formula of copy.querySelectorAll('[data-inline-formula-source]')) {
    formula.replaceWith(formula.getAttribute('data-inline-formula-source')!)
  }
  const texts = document.createTreeWalker(copy, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) texts.currentNode.nodeValue = texts.currentNode.nodeValue!.replace(/\u00ad/g, '')
  return copy
}

export function inlineFormulaSource(shown: Element): string {
  return withFormulaSources(shown).innerHTML
}
