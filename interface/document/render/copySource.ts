import { withFormulaSources } from '../formula/inlineFormulaText'
import { richTextToPlain, toHtml } from '../richText'

/**
 * Copied card text is the text as it was written: formulas as their source, no soft hyphens. A selection that ends inside a
 * drawn formula takes the whole of it.
 */
export function copyTextSource(event: ClipboardEvent): void {
  const selection = document.getSelection()
  if (!selection?.rangeCount || selection.isCollapsed || !event.clipboardData) return
  const range = selection.getRangeAt(0).cloneRange()
  const formulaAt = (node: Node) =>
    (node instanceof Element ? node : node.parentElement)?.closest('[data-inline-formula-source]')
  const first = formulaAt(range.startContainer)
  const last = formulaAt(range.endContainer)
  if (first) range.setStartBefore(first)
  if (last) range.setEndAfter(last)

  const copied = range.cloneContents()
  if (!copied.querySelector('[data-inline-formula-source]') && !copied.textContent?.includes('\u00ad')) return
  const html = toHtml(withFormulaSources(copied))
  event.clipboardData.setData('text/html', html)
  event.clipboardData.setData('text/plain', richTextToPlain(html))
  event.preventDefault()
}
