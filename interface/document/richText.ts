import createPurifier, { type DOMPurify } from 'dompurify'
import { canonicalEditorColors } from './palette'
import { currentColorToken, nearestCanonicalColor, parseColor } from './tokens'

/**
 * The permitted HTML of text blocks and table cells. Card HTML comes from archives, other devices and the clipboard, and
 * it is shown in windows that may call native commands: whatever is not listed here never reaches a page.
 */
const allowedElements = new Set('p br strong b em i u sup sub ul ol li h1 h2 h3 font span a code pre'.split(' '))

export const referenceMarker = /^(?:card-ref|program-source)-[a-f0-9]{32}$/
const programSourceMarker = /^program-source-[0-9a-f]{32}$/

const paletteTokens = new Set(canonicalEditorColors)

const blockWrappers = 'div, section, article, main, header, footer, aside, nav, blockquote'
const blockElements = new Set([
  ...'p ul ol li h1 h2 h3 h4 h5 h6 pre table hr dl figure address form fieldset'.split(' '),
  ...blockWrappers.split(', '),
])
const droppedWithContent = ['script', 'style', 'template']
const layoutElements =
  'tbody thead tfoot tr td th caption dt dd figcaption summary legend details center hgroup mark'.split(' ')
/** No letters to see: white space, zero-width spaces and byte-order marks. */
const blank = /^[\s\u00a0\u200b\ufeff]*$/

/** What the filter lets through besides what texts may hold, and drops with all that it contains. */
const filters = {
  stored: { elements: '', attributes: '', dropped: '' },
  // A paste is also read for its formulas, the letters of its pictures, and the numbers and boxes of its lists.
  pasted: {
    elements:
      'img input label nobr q rt rp math mrow mi mn mo ms mtext mspace mfrac msqrt mroot mstyle mpadded mphantom ' +
      'msub msup msubsup munder mover munderover mtable mtr mtd',
    attributes: 'alt aria-hidden checked face start type value mathvariant columnalign linethickness',
    dropped: 'audio canvas object video',
  },
}
type Origin = keyof typeof filters

const purifiers = new Map<Origin, DOMPurify>()

/**
 * Foreign markup can hide an element's own properties: a field named "childNodes" stands in for those of its form. So all
 * of it passes a filter made for that first, and the code here and elsewhere only ever meets elements that keep their word.
 */
function purifier(origin: Origin): DOMPurify {
  const known = purifiers.get(origin)
  if (known) return known
  const { elements, attributes, dropped } = filters[origin]
  const made = createPurifier(window)
  made.setConfig({
    // Besides what texts may hold: what pasted pages are laid out with, which tells where their lines end.
    ALLOWED_TAGS: [...allowedElements, ...blockElements, ...layoutElements, ...elements.split(' ')].filter(
      (name) => name && name !== 'form',
    ),
    ALLOWED_ATTR: `class style color size href colspan rowspan contenteditable ${attributes}`.trim().split(' '),
    ALLOW_ARIA_ATTR: false,
    FORBID_CONTENTS: [
      ...droppedWithContent,
      ...`title noscript noembed noframes iframe xmp ${dropped}`.trim().split(' '),
    ],
    RETURN_DOM_FRAGMENT: true,
  })
  made.addHook('beforeSanitizeElements', (node) => {
    if (node instanceof HTMLBodyElement) removeComments(node)
  })
  purifiers.set(origin, made)
  return made
}

/**
 * Beside a comment, the filter takes words like "x<y" for hidden markup and drops their whole paragraph. The markup is
 * still foreign here: a walker finds the comments without asking any element.
 */
function removeComments(body: HTMLBodyElement): void {
  const walker = document.createTreeWalker(body, NodeFilter.SHOW_COMMENT)
  const comments: Comment[] = []
  while (walker.nextNode()) comments.push(walker.currentNode as Comment)
  for (const comment of comments) comment.remove()
}

/** Parses into a document that runs nothing and loads nothing, and keeps only what is harmless. */
export function parseFragment(html: string, origin: Origin = 'stored'): DocumentFragment {
  if (!html.includes('<')) return parseAsItIs(html)
  const filter = (markup: string) => purifier(origin).sanitize(markup) as unknown as DocumentFragment | null
  // A frameset takes the body's place, and the filter answers nothing. In a body that has begun it is passed over.
  return filter(html) ?? filter(`<body>${html}`)!
}

function parseAsItIs(html: string): DocumentFragment {
  const template = document.createElement('template')
  template.innerHTML = html
  return template.content
}

export function toHtml(fragment: DocumentFragment): string {
  const holder = document.createElement('template')
  holder.content.append(fragment)
  return holder.innerHTML
}

/** The allow-list alone, for showing stored HTML as it is. */
function keepAllowed(fragment: DocumentFragment): DocumentFragment {
  for (const child of [...fragment.childNodes]) keepAllowedNode(child)
  return fragment
}

/** What may be put into a page: every display of stored HTML, read-only or editable, goes through here. */
export function safeFragment(html: string): DocumentFragment {
  return keepAllowed(parseFragment(html))
}

export function safeRichText(html: string): string {
  return /[<&]/.test(html) ? toHtml(safeFragment(html)) : html
}

/** The stored form: the allow-list, and the tidy structure that editing and pasting rarely leave behind. */
export function sanitizeRichText(html: string): string {
  const fragment = parseFragment(html)
  dissolveWrappers(fragment)
  normalizeSpaces(fragment)
  for (let heading = nestedHeading(fragment); heading; heading = nestedHeading(fragment)) unwrap(heading)
  for (const mark of [...fragment.querySelectorAll('mark')]) unwrap(mark)
  keepAllowed(fragment)
  mergeSpans(fragment)
  for (const item of fragment.querySelectorAll('li')) trimListItem(item)
  trimEmptyParagraphs(fragment)
  return toHtml(fragment)
}

export function escapeHtml(text: string): string {
  return text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;').replace(/"/g, '&quot;')
}

export function normalizeLineEnds(text: string): string {
  return text.replace(/\r\n?/g, '\n')
}

export function plainTextToRichText(text: string): string {
  return normalizeLineEnds(text).split('\n').map(escapeHtml).join('<br>')
}

/** The text a reader sees, one line for each line break and block. */
export function richTextToPlain(html: string): string {
  if (!/[<&]/.test(html)) return html
  let text = ''
  const lineEnd = () => {
    if (text && !text.endsWith('\n')) text += '\n'
  }
  const visit = (parent: Node) => {
    for (const node of parent.childNodes) {
      if (node.nodeType === Node.TEXT_NODE) text += node.nodeValue
      else if (node.nodeName === 'BR') text += '\n'
      else {
        const block = !isInline(node)
        if (block) lineEnd()
        visit(node)
        if (block) lineEnd()
      }
    }
  }
  visit(parseFragment(html))
  return text.replace(/\n+$/, '')
}

function unwrap(element: Element): void {
  element.replaceWith(...element.childNodes)
}

function keepAllowedNode(node: Node): void {
  if (node.nodeType === Node.TEXT_NODE) return
  const element = node as Element
  if (node.nodeType !== Node.ELEMENT_NODE || droppedWithContent.includes(element.localName)) {
    node.parentNode?.removeChild(node)
    return
  }
  const children = [...element.childNodes]
  // From the outside in: the other way, what lies in hundreds of wrappers would be moved hundreds of times.
  if (!allowedElements.has(element.localName)) unwrap(element)
  else keepAllowedAttributes(element)
  for (const child of children) keepAllowedNode(child)
}

function keepAllowedAttributes(element: Element): void {
  const name = element.localName
  const read = (attribute: string) => element.getAttribute(attribute) ?? ''
  const kept: [string, string][] = []
  const keep = (attribute: string, value: string | undefined) => {
    if (value) kept.push([attribute, value])
  }

  if (name === 'a') {
    const cardId = read('data-card-id').trim()
    const marker = read('data-card-ref')
    if (cardId) kept.push(['href', `#${cardId}`], ['data-card-id', cardId])
    else if (referenceMarker.test(marker) && read('href') === `#${marker}`) {
      kept.push(['href', `#${marker}`], ['data-card-ref', marker])
    }
  }
  if (name === 'span' && programSourceMarker.test(read('data-program-source-marker'))) {
    keep('data-program-source-marker', read('data-program-source-marker'))
  }
  if (name === 'h1' && element.classList.contains('text-h0')) keep('class', 'text-h0')
  if ((name === 'span' || name === 'p') && element.classList.contains('text-small')) keep('class', 'text-small')

  const style = readStyle(read('style'))
  // The inline colour is what was set last: editing commands leave the older token attribute in place.
  const color = style.get('color') ?? (name === 'font' ? read('color') : undefined)
  const highlight = style.get('background-color') ?? style.get('background')
  keep('data-color-token', paletteToken(color) ?? storedToken(read('data-color-token')))
  keep('data-highlight-token', paletteToken(highlight) ?? storedToken(read('data-highlight-token'), true))
  keep('style', allowedStyle(style))

  for (const attribute of [...element.attributes]) element.removeAttribute(attribute.name)
  for (const [attribute, value] of kept) element.setAttribute(attribute, value)
}

function paletteToken(value: string | undefined): string | undefined {
  const hex = parseColor(value)
  if (!hex) return undefined
  const token = currentColorToken(hex)
  return token && paletteTokens.has(token) ? token : nearestCanonicalColor(hex)
}

function storedToken(value: string, transparentAllowed = false): string | undefined {
  if (value === 'transparent') return transparentAllowed ? value : undefined
  const token = currentColorToken(value)
  return token && paletteTokens.has(token) ? token : undefined
}

function readStyle(text: string): Map<string, string> {
  const declarations = new Map<string, string>()
  for (const declaration of text.replace(/\/\*.*?\*\//gs, '').split(';')) {
    const colon = declaration.indexOf(':')
    if (colon < 0) continue
    const value = declaration.slice(colon + 1).replace(/!important/i, '')
    declarations.set(declaration.slice(0, colon).trim().toLowerCase(), value.trim().toLowerCase())
  }
  return declarations
}

function allowedStyle(style: Map<string, string>): string {
  const kept: string[] = []
  const align = style.get('text-align')
  if (align && /^(left|center|right|justify)$/.test(align)) kept.push(`text-align: ${align};`)
  const weight = style.get('font-weight') ?? ''
  if (/^bold(er)?$/.test(weight) || Number(weight) >= 600) kept.push('font-weight: bold;')
  if (/^(italic|oblique)/.test(style.get('font-style') ?? '')) kept.push('font-style: italic;')
  const decoration = `${style.get('text-decoration-line') ?? ''} ${style.get('text-decoration') ?? ''}`
  if (/\bunderline\b/.test(decoration)) kept.push('text-decoration-line: underline;')
  const vertical = style.get('vertical-align')
  if (vertical === 'super' || vertical === 'sub') kept.push(`vertical-align: ${vertical};`, 'font-size: smaller;')
  return kept.join(' ')
}

function isInline(node: Node | null): boolean {
  if (!node) return false
  if (node.nodeType === Node.TEXT_NODE) return true
  return node.nodeType === Node.ELEMENT_NODE && !blockElements.has((node as Element).localName)
}

function dissolveWrappers(fragment: DocumentFragment): void {
  // Reverse document order reaches every inner wrapper before the one around it.
  for (const wrapper of [...fragment.querySelectorAll(blockWrappers)].reverse()) {
    const hasBlocks = [...wrapper.children].some((child) => blockElements.has(child.localName))
    if (wrapper.localName === 'div' && !hasBlocks && !wrapper.parentElement?.closest('p, h1, h2, h3, h4, h5, h6, li')) {
      const paragraph = document.createElement('p')
      for (const { name, value } of wrapper.attributes)
        if (name === 'style' || name === 'class') paragraph.setAttribute(name, value)
      paragraph.append(...wrapper.childNodes)
      wrapper.replaceWith(paragraph)
      continue
    }
    if (isInline(wrapper.previousSibling) && isInline(wrapper.firstChild)) wrapper.before(document.createElement('br'))
    if (isInline(wrapper.nextSibling) && isInline(wrapper.lastChild)) wrapper.after(document.createElement('br'))
    unwrap(wrapper)
  }
  while (fragment.firstChild?.nodeName === 'BR') fragment.firstChild.remove()
}

function normalizeSpaces(fragment: DocumentFragment): void {
  const texts = document.createTreeWalker(fragment, NodeFilter.SHOW_TEXT)
  for (let text = texts.nextNode(); text; text = texts.nextNode()) {
    const value = text.nodeValue!.replace(/\u00ad/g, '')
    // A lone no-break space is what keeps an otherwise empty paragraph open.
    const holdsLineOpen = value.includes('\u00a0') && blank.test(text.parentElement?.closest('p')?.textContent ?? 'x')
    text.nodeValue = holdsLineOpen ? value : value.replace(/\u00a0/g, ' ')
  }
}

function nestedHeading(fragment: DocumentFragment): Element | undefined {
  return [...fragment.querySelectorAll('h1, h2, h3')].find((heading) =>
    heading.querySelector('p, h1, h2, h3, h4, h5, h6, ul, ol'),
  )
}

function mergeSpans(fragment: DocumentFragment): void {
  for (const span of [...fragment.querySelectorAll('span')]) if (!span.attributes.length) unwrap(span)
  for (const span of [...fragment.querySelectorAll('span')]) {
    if (!span.parentNode) continue
    for (let next = span.nextSibling; next && sameSpan(span, next); next = span.nextSibling) {
      span.append(...next.childNodes)
      next.remove()
    }
  }
}

function sameSpan(span: Element, next: Node): next is Element {
  if (next.nodeName !== 'SPAN') return false
  const other = next as Element
  return (
    span.attributes.length === other.attributes.length &&
    [...span.attributes].every(({ name, value }) => other.getAttribute(name) === value)
  )
}

function isEmptyEdge(node: Node): boolean {
  if (node.nodeType === Node.TEXT_NODE) return blank.test(node.nodeValue!)
  return node.nodeName === 'BR' || isEmptyParagraph(node)
}

function isEmptyParagraph(node: Node): boolean {
  return node.nodeName === 'P' && blank.test(node.textContent ?? '')
}

function trimListItem(item: Element): void {
  while (item.firstChild && isEmptyEdge(item.firstChild)) item.firstChild.remove()
  while (item.lastChild && isEmptyEdge(item.lastChild)) item.lastChild.remove()
  const own = [...item.childNodes].filter(
    (node) =>
      !['UL', 'OL'].includes(node.nodeName) && !(node.nodeType === Node.TEXT_NODE && blank.test(node.nodeValue!)),
  )
  const [only] = own
  if (own.length === 1 && only!.nodeName === 'P' && !(only as Element).attributes.length) unwrap(only as Element)
}

function trimEmptyParagraphs(fragment: DocumentFragment): void {
  const isBlankText = (node: Node | null) => node?.nodeType === Node.TEXT_NODE && blank.test(node.nodeValue!)
  const trim = (edge: () => ChildNode | null, inward: (node: ChildNode) => ChildNode | null) => {
    for (;;) {
      let node = edge()
      while (node && isBlankText(node)) node = inward(node)
      if (!node || !isEmptyParagraph(node)) return
      while (edge() !== node) edge()!.remove()
      node.remove()
      while (isBlankText(edge())) edge()!.remove()
    }
  }
  trim(
    () => fragment.firstChild,
    (node) => node.nextSibling,
  )
  trim(
    () => fragment.lastChild,
    (node) => node.previousSibling,
  )
}
