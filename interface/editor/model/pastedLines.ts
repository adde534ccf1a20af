import { richTextToPlain } from '@/document/richText'
import { textNodes } from '@/document/text/hyphenation'
import { isCode } from './pasteFormats'

/** A text has fewer elements than a page, and no styles: without these steps lines would run together, or go. */
export function keepLines(fragment: DocumentFragment) {
  dropUnseen(fragment)
  writeFontSigns(fragment)
  writeSigns(fragment)
  keepCode(fragment)
  keepLineEnds(fragment)
  for (const shown of [...fragment.querySelectorAll<HTMLElement>('[style*="display"]')].reverse()) {
    const { display } = shown.style
    if (shown.closest('pre')) continue
    if (/^(flex|grid)$/.test(display)) [...shown.children].forEach(standAlone)
    if (/^(block|flex|grid|list-item)$/.test(display)) standAlone(shown)
    if (/^inline/.test(display) && shown.localName === 'div') shown.replaceWith(element('span', shown.childNodes))
  }
  for (const heading of fragment.querySelectorAll('h4, h5, h6')) heading.replaceWith(element('h3', heading.childNodes))
  const lines = 'blockquote, dt, dd, address, figcaption, summary, legend, center'
  for (const line of [...fragment.querySelectorAll(lines)].reverse()) line.replaceWith(element('div', line.childNodes))
  for (const around of fragment.querySelectorAll('dl, figure, details, form, fieldset, hgroup')) {
    around.replaceWith(element('section', around.childNodes))
  }
}

export function element(name: string, content: Iterable<Node | string>): HTMLElement {
  const made = document.createElement(name)
  made.append(...content)
  return made
}

/** Pages hide words that are for screen readers, or for later. */
const unseen =
  /\b(?:display: *none|visibility: *hidden|clip: *rect\( *[01](?:px)?[ ,]|clip-path: *inset\( *(?:50|100)%|(?:left|top|text-indent): *-\d{4,}px)/

function dropUnseen(fragment: DocumentFragment) {
  for (const hidden of fragment.querySelectorAll('[style]')) {
    if (unseen.test(hidden.getAttribute('style')!)) hidden.remove()
  }
}

/** Letters that a font shows as signs: those of word processors, which make arrows and faces of what is typed. */
const signFonts: Record<string, readonly [letters: string, signs: string]> = {
  symbol: [
    'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"$@\\^£¥«¬®¯³´µ¶·¸¹º»ÆÇÈÉÌÎÏÐÑÕÖ×ØÙÚÛÞåò',
    'ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖαβχδεφγηιϕκλμνοπθρστυϖωξψζ∀∃≅∴⊥≤∞↔←→↓≥×∝∂•÷≠≡≈∅∩∪⊃⊂∈∉∠∇∏√⋅¬∧∨⇔⇒∑∫',
  ],
  wingdings: ['JKLßàáâèðóüûþý§Øq', '☺😐☹←→↑↓➔⇨⇔✓✗☑☒▪➢❑'],
}

function writeFontSigns(fragment: DocumentFragment) {
  for (const part of fragment.querySelectorAll<HTMLElement>('[style*="font-family"]')) {
    const font = signFonts[/^["']?(symbol|wingdings)\b/i.exec(part.style.fontFamily)?.[1]?.toLowerCase() ?? '']
    if (!font) continue
    const signs = [...font[1]]
    const texts = document.createTreeWalker(part, NodeFilter.SHOW_TEXT)
    for (let text = texts.nextNode(); text; text = texts.nextNode()) {
      if (text.parentElement!.closest('[style*="font-family"]') !== part) continue
      text.nodeValue = text.nodeValue!.replace(/\S/g, (letter) => signs[font[0].indexOf(letter)] ?? letter)
    }
  }
}

/** What pages show by elements alone. */
function writeSigns(fragment: DocumentFragment) {
  for (const reading of fragment.querySelectorAll('rp')) reading.remove()
  for (const reading of fragment.querySelectorAll('rt')) reading.replaceWith(`(${reading.textContent})`)
  for (const quote of [...fragment.querySelectorAll('q')].reverse()) quote.replaceWith('«', ...quote.childNodes, '»')
}

const otherBlocks = 'p, ul, ol, table, h1, h2, h3, h4, h5, h6'

/** Editors of code write each line as an element or a row of a table, with the spaces of the source. */
function keepCode(fragment: DocumentFragment) {
  const shown = ':is(div, td)[style*="white-space: pre"]'
  for (const table of fragment.querySelectorAll('table')) {
    const rows = [...table.querySelectorAll('tr')]
    if (rows.length === 0 || !rows.every((row) => row.querySelectorAll(shown).length === 1)) continue
    table.replaceWith(
      element(
        'pre',
        rows.map((row) => element('div', row.childNodes)),
      ),
    )
  }
  for (const block of fragment.querySelectorAll<HTMLElement>(shown)) {
    if (block.closest('pre') || block.querySelector(otherBlocks)) continue
    const text = richTextToPlain(block.innerHTML)
    if (block.style.whiteSpace === 'pre' ? !text.includes('\n') : !/\n(?:\t| {2})/.test(text)) continue
    block.append(element('pre', block.childNodes))
  }
  gatherCode(fragment)
  for (const code of fragment.querySelectorAll('pre')) {
    for (const end of code.querySelectorAll('br')) end.replaceWith('\n')
    for (const line of [...code.querySelectorAll('div, p, li, td, [style*="display: block"]')].reverse()) {
      const ended = line.textContent!.endsWith('\n') || !line.nextSibling
      line.replaceWith(...line.childNodes, ended || line.localName === 'td' ? '' : '\n')
    }
  }
}

/** Documents hold code as paragraphs in a font of its own, or with its spaces, which a text keeps only within one block. */
function gatherCode(fragment: DocumentFragment) {
  const seen = new Set<Node>()
  for (const first of fragment.querySelectorAll('p, div')) {
    if (seen.has(first) || first.closest('pre')) continue
    const lines: Element[] = []
    for (let next: Node | null = first; next; next = next.nextSibling) {
      if (isLineOfCode(next)) lines.push(next)
      else if (next.nodeName !== '#text' || next.nodeValue!.trim()) break
      seen.add(next)
    }
    while (lines.length && !lines[0]!.textContent!.trim()) lines.shift()
    while (lines.length && !lines.at(-1)!.textContent!.trim()) lines.pop()
    if (!isCode(lines.map(sourceOf).join('\n'))) continue
    const code = element('pre', [])
    lines[0]!.before(code)
    for (const [at, line] of lines.entries()) {
      if (line.lastChild?.nodeName === 'BR') line.lastChild.remove()
      code.append(at ? '\n' : '', ...line.childNodes)
      line.remove()
    }
  }
}

function sourceOf(line: Element): string {
  const copy = line.cloneNode(true) as Element
  for (const end of copy.querySelectorAll('br')) end.replaceWith('\n')
  return copy.textContent!.replaceAll('\u00a0', ' ')
}

function isLineOfCode(line: Node): line is HTMLElement {
  if (!/^(P|DIV)$/.test(line.nodeName) || (line as Element).querySelector(`${otherBlocks}, div, pre`)) return false
  if (/^pre/.test((line as HTMLElement).style.whiteSpace)) return true
  return textNodes(line as Element).every((text) => {
    const font = text.parentElement!.closest<HTMLElement>('[style*="font-family"], [face]')
    return (
      !text.data.trim() ||
      /mono|courier|consolas|menlo/i.test(font?.style.fontFamily || font?.getAttribute('face') || '')
    )
  })
}

/** Messengers show the line ends of what was typed. */
function keepLineEnds(fragment: DocumentFragment) {
  const texts = document.createTreeWalker(fragment, NodeFilter.SHOW_TEXT)
  const broken: Text[] = []
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    const around = text.parentElement
    if (!text.data.includes('\n') || !around || around.closest('pre')) continue
    const { whiteSpace = '' } = around.closest<HTMLElement>('[style*="white-space"]')?.style ?? {}
    const betweenBlocks = !text.data.trim() && around.querySelector(':scope > :is(p, div, ul, ol, table)')
    if (/^(pre|break)/.test(whiteSpace) && !betweenBlocks) broken.push(text)
  }
  for (const text of broken) {
    text.replaceWith(
      ...text.data.split('\n').flatMap((line, at) => (at ? [document.createElement('br'), line] : [line])),
    )
  }
}

const ownLine = 'p, div, section, li, h1, h2, h3, pre, td, th, caption'

/** Where a page breaks its lines by rules that didn't come along, the plain text of the same words knows. */
export function keepLineEndsOf(text: string, fragment: DocumentFragment) {
  // Tabs stand between cells, whose rows may have been copied without their table.
  if (text.includes('\t') || fragment.textContent!.replace(/\s+/g, '') !== text.replace(/\s+/g, '')) return
  const lineEnds: [part: Text, offset: number][] = []
  const parts = document.createTreeWalker(fragment, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
  let line: Element | null | undefined
  let next = 0
  for (let part = parts.nextNode(); part; part = parts.nextNode()) {
    if (part.nodeType === Node.ELEMENT_NODE) {
      if ((part as Element).matches(`br, ${ownLine}`)) line = undefined
      continue
    }
    const around = part.parentElement?.closest(ownLine) ?? null
    for (const { index } of part.nodeValue!.matchAll(/\S/g)) {
      const from = next
      while (/\s/.test(text[next]!)) next++
      if (line === around && around?.localName !== 'pre' && text.slice(from, next).includes('\n')) {
        lineEnds.push([part as Text, index])
      }
      line = around
      next++
    }
  }
  for (const [part, offset] of lineEnds.reverse()) part.splitText(offset).before(document.createElement('br'))
}

/** A part of a line that the page shows as a line of its own. */
function standAlone(part: Element) {
  if (!part.matches('span, a, b, strong, i, em, u, font, code, label') || !part.textContent!.trim()) return
  const line = element('div', [])
  part.replaceWith(line)
  line.append(part)
}
