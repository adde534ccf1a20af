/**
 * The permitted parts of a drawn diagram. Its source is written by learners, archives and suggestions, so the renderer's
 * output is treated as foreign markup too.
 */
const svgElements = new Set(
  (
    'svg g defs style title desc path rect circle ellipse line polyline polygon text tspan marker clipPath ' +
    'linearGradient radialGradient stop foreignObject image switch'
  ).split(' '),
)
const labelElements = new Set('div span b br code'.split(' '))
/** Formulas in the messages of a sequence: all that the formula renderer writes, but for its pictures. */
const formulaElements = new Set(
  (
    'math semantics mrow mi mn mo mtext mspace msup msub msubsup mfrac msqrt mroot munder mover munderover ' +
    'mtable mtr mtd mstyle mpadded mphantom menclose'
  ).split(' '),
)

const allowedAttributes = new Set(
  (
    'id class xmlns xmlns:xlink viewBox width height x y x1 x2 y1 y2 cx cy r rx ry d dx dy points gradientUnits transform style fill ' +
    'fill-opacity fill-rule stroke stroke-width stroke-dasharray stroke-dashoffset stroke-linecap stroke-linejoin ' +
    'stroke-opacity opacity offset stop-color stop-opacity font-family font-size font-style font-weight text-anchor ' +
    'dominant-baseline alignment-baseline marker-start marker-mid marker-end markerWidth markerHeight markerUnits orient ' +
    'refX refY clip-path transform-origin display data-look data-color-id mathvariant mathcolor displaystyle scriptlevel ' +
    'stretchy fence separator accent accentunder minsize maxsize lspace rspace linethickness columnalign columnspacing ' +
    'rowspacing voffset notation role aria-label aria-labelledby aria-describedby aria-roledescription tabindex href xlink:href'
  ).split(' '),
)
const rootOnlyDecoration = [
  'role',
  'aria-label',
  'aria-labelledby',
  'aria-describedby',
  'aria-roledescription',
  'tabindex',
]

const svgNamespace = 'http://www.w3.org/2000/svg'
const xhtmlNamespace = 'http://www.w3.org/1999/xhtml'
const mathNamespace = 'http://www.w3.org/1998/Math/MathML'

const embeddedPng = /^data:image\/png;base64,[A-Za-z0-9+/]+={0,2}$/
const unsafeStyle = /@import|@namespace|expression\s*\(|(?:javascript|data|https?|file)\s*:/i
const foreignUrl = /url\(\s*(?!(["']?)#[\w:.-]+\1\s*\))/i

/** A style may hide a word behind escapes and comments: neither appears in what the renderer writes. */
function styleIsSafe(text: string): boolean {
  const plain = text.replace(/\/\*.*?\*\//gs, '')
  return !unsafeStyle.test(plain) && !foreignUrl.test(plain) && !/\\[0-9a-f]/i.test(plain)
}

/** A style element reaches the whole page: every rule must begin with the id of its own diagram. */
function styleStaysInside(text: string, id: string): boolean {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(text)
  const scope = `#${CSS.escape(id)}`
  return [...sheet.cssRules].every((rule) =>
    rule instanceof CSSStyleRule
      ? rule.selectorText.split(',').every((selector) => selector.trim().startsWith(scope))
      : rule instanceof CSSKeyframesRule,
  )
}

export function sanitizeDiagramSvg(text: string): string | undefined {
  const declared =
    text.includes('xlink:href') && !text.includes('xmlns:xlink')
      ? text.replace(/<svg\b/, '<svg xmlns:xlink="http://www.w3.org/1999/xlink"')
      : text
  // The page writes HTML, where this space has a name, and the place of a label tells its namespace.
  const written = declared
    .replaceAll('&nbsp;', '&#160;')
    .replace(/(<foreignObject\b[^>]*><div)(?![^>]*\sxmlns=)/g, `$1 xmlns="${xhtmlNamespace}"`)
  const parsed = new DOMParser().parseFromString(written, 'image/svg+xml')
  const root = parsed.documentElement
  if (parsed.querySelector('parsererror') || root?.localName !== 'svg' || root.namespaceURI !== svgNamespace) {
    return undefined
  }
  for (const link of root.querySelectorAll('a')) dropLink(link)
  cleanElement(root, root.id)
  if (!root.hasAttribute('viewBox')) return undefined

  centerMindmapLabels(root)
  // The web view does not pass a text's baseline on to its lines.
  for (const line of root.querySelectorAll('text[dominant-baseline] > tspan:not([dominant-baseline])')) {
    line.setAttribute('dominant-baseline', line.parentElement!.getAttribute('dominant-baseline')!)
  }
  // Nor does it part the lines of a text: a name and its value.
  for (const text of root.querySelectorAll('text')) {
    if (!text.childElementCount) text.textContent = text.textContent!.replaceAll('\n', ' ')
  }
  for (const name of rootOnlyDecoration) root.removeAttribute(name)
  root.setAttribute('preserveAspectRatio', 'xMidYMid meet')
  root.setAttribute('aria-hidden', 'true')
  root.setAttribute('focusable', 'false')
  return new XMLSerializer().serializeToString(root)
}

/** What was linked stays. */
function dropLink(link: Element): void {
  if (link.namespaceURI !== svgNamespace) return
  const group = link.ownerDocument.createElementNS(svgNamespace, 'g')
  for (const { name, value } of [...link.attributes]) {
    if (['class', 'style', 'transform'].includes(name)) group.setAttribute(name, value)
  }
  group.append(...link.childNodes)
  link.replaceWith(group)
}

function isAllowed(element: Element): boolean {
  if (element.namespaceURI === svgNamespace) return svgElements.has(element.localName)
  const inLabel = { [xhtmlNamespace]: labelElements, [mathNamespace]: formulaElements }[element.namespaceURI ?? '']
  return inLabel?.has(element.localName) === true && element.parentElement?.closest('foreignObject') != null
}

function cleanElement(element: Element, id: string): void {
  cleanAttributes(element)
  for (const child of [...element.childNodes]) {
    if (child instanceof Text) continue
    // Removed by its parent, which is a permitted element: a form may hide its own properties behind its fields.
    if (!(child instanceof Element) || !isAllowed(child) || !styleIsKept(child, id)) element.removeChild(child)
    else cleanElement(child, id)
  }
}

function styleIsKept(element: Element, id: string): boolean {
  const text = element.localName === 'style' ? element.textContent! : ''
  return styleIsSafe(text) && styleStaysInside(text, id)
}

function cleanAttributes(element: Element): void {
  for (const { name, value } of [...element.attributes]) {
    const isReference = name === 'href' || name === 'xlink:href'
    const kept =
      allowedAttributes.has(name) &&
      (isReference
        ? element.localName === 'image' && embeddedPng.test(value)
        : name.startsWith('xmlns') || styleIsSafe(value))
    if (!kept) element.removeAttribute(name)
  }
}

/** Labels of mind maps are placed by their middle, but written from their start. */
function centerMindmapLabels(root: Element): void {
  if (!/mindmap/i.test(`${root.getAttribute('aria-roledescription')} ${root.getAttribute('class')}`)) return
  for (const label of root.querySelectorAll('g.label')) {
    if (!/translate\(\s*-?0(?:\.0+)?[\s,)]/.test(label.getAttribute('transform') ?? '')) continue
    label.querySelector('.background')?.remove()
    for (const line of label.querySelectorAll('text')) {
      if (line.querySelector('.text-outer-tspan')) line.setAttribute('text-anchor', 'middle')
    }
  }
}
