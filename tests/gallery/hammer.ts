import { sanitizeDiagramSvg } from '@/document/diagram/sanitizeDiagramSvg'
import { safeRichText, sanitizeRichText } from '@/document/richText'
import { fillEditable } from '@/document/text/richTextView'
import { readWords } from '@/editor/model/pastedWords'
import { hostileHtml } from './hostile'

const pick = <Value>(random: () => number, values: readonly Value[]) => values[Math.floor(random() * values.length)]!

/** The same numbers for the same seed. */
function randomFrom(seed: number): () => number {
  return () => {
    seed = (seed + 0x6d2b79f5) | 0
    let mixed = Math.imul(seed ^ (seed >>> 15), 1 | seed)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

const names = (
  'p div span b a ul li h1 h4 font pre code table tr td th caption select option button textarea title style script ' +
  'template noscript iframe xmp plaintext svg math mi mo mfrac msup mtable mtr mtext mglyph annotation-xml foreignObject desc image img object ' +
  'embed video marquee details dialog slot base link meta body html frameset x-y input br ol ruby rt q form form form form'
).split(' ')
/** Fields of these names hide what a filter would read of their form. */
const hidden = (
  'childNodes children attributes nodeType nodeName localName namespaceURI parentNode parentElement firstChild ' +
  'nextSibling textContent innerHTML classList style dataset remove removeChild replaceWith removeAttribute ' +
  'getAttribute getAttributeNames hasAttribute querySelectorAll closest content ownerDocument'
).split(' ')
const attributes = [
  'onerror="window.breach=1"',
  'onload=window.breach=1',
  'onfocus="window.breach=1" autofocus',
  'style="position:fixed;inset:0;background:url(//example.org/x)"',
  'style="color:red;font-weight:bold"',
  'href="javascript:window.breach=1"',
  'href="https://example.org/"',
  'src=x',
  'alt="{\\displaystyle <img src=x onerror=window.breach=1>}"',
  'start=5 type=a value="<img src=x onerror=window.breach=1>"',
  'style="white-space:pre;display:flex;font-size:7pt"',
  'srcdoc="<script>parent.breach=1</script>"',
  'data-card-id="x&quot;onclick=&quot;window.breach=1"',
  'id=app',
  'class="text-h0 app-shell"',
  'title="</style></title></noscript><img src=x onerror=window.breach=1>"',
  'is=x-y',
  'shadowrootmode=open',
  'xmlns="http://www.w3.org/1999/xhtml"',
]
const scraps = [
  'слово',
  '<!--',
  '-->',
  '<![CDATA[',
  ']]>',
  '</',
  '<',
  '>',
  '"',
  '&lt;img src=x onerror=1&gt;',
  '\0',
  '<!-->',
]

function markup(random: () => number, depth: number): string {
  const chance = random()
  if (depth === 0 || chance < 0.15) return pick(random, scraps)
  if (chance < 0.25) return pick(random, hostileHtml)
  const inside = () => Array.from({ length: 1 + random() * 3 }, () => markup(random, depth - 1)).join('')
  const given = Array.from({ length: random() * 3 }, () => ` ${pick(random, attributes)}`).join('')
  const name = pick(random, names)
  if (name === 'form') {
    const field = `<${pick(random, ['input', 'img', 'button', 'object'])} ${pick(random, ['name', 'id'])}=${pick(random, hidden)}>`
    return `<form${given}>${field}${random() < 0.5 ? field : ''}${inside()}${random() < 0.8 ? '</form>' : ''}`
  }
  return `<${name}${given}>${inside()}${random() < 0.8 ? `</${name}>` : ''}`
}

const permitted = new Set('p br strong b em i u sup sub ul ol li h1 h2 h3 font span a code pre'.split(' '))
const permittedAttribute =
  /^(?:class=(?:text-h0|text-small)|href=#[^]*|data-(?:card-id|card-ref|color-token|highlight-token|small-lines|program-source-marker)=[^]*|style=(?!.*(?:url|position|inset))[^]*)$/

/** What stands in an element and may not. Asked of the prototypes: the elements' own properties may be hidden. */
function strangers(root: ParentNode): string[] {
  const prototype = Element.prototype
  const localName = Object.getOwnPropertyDescriptor(prototype, 'localName')!.get!
  return [...root.querySelectorAll('*')].flatMap((element) => {
    const name = localName.call(element) as string
    const foreign = prototype.getAttributeNames
      .call(element)
      .map((attribute) => `${attribute}=${prototype.getAttribute.call(element, attribute)}`)
      .filter((attribute) => !permittedAttribute.test(attribute))
    return permitted.has(name) ? foreign : [name]
  })
}

const svgStrangers = 'script, form, input, img, iframe, object, a, animate, set, use, [onload], [onerror], [onclick]'

/** Sends random hostile markup through every door of the page and answers what came through, with the markup. */
export function hammer(seed: number, rounds: number): string[] {
  const random = randomFrom(seed)
  const found: string[] = []
  const shown = document.createElement('div')
  document.body.append(shown)
  for (let round = 0; round < rounds && found.length < 5; round++) {
    const html = markup(random, 5)
    const doors: Record<string, () => unknown> = {
      stored: () => (shown.innerHTML = sanitizeRichText(html)),
      safe: () => (shown.innerHTML = safeRichText(html)),
      pasted: () =>
        (shown.innerHTML = sanitizeRichText(readWords({ getData: (type) => (type === 'text/html' ? html : '') }).html)),
      edited: () => fillEditable(shown, html),
    }
    for (const [door, enter] of Object.entries(doors)) {
      try {
        enter()
        const through = strangers(shown)
        if (through.length) found.push(`${door}: ${through.join(', ')} from ${html}`)
      } catch (error) {
        found.push(`${door}: ${error} from ${html}`)
      }
    }
    const drawing = `<svg xmlns="http://www.w3.org/2000/svg" id="d" viewBox="0 0 9 9"><foreignObject>${wellFormed(html)}</foreignObject></svg>`
    try {
      shown.innerHTML = sanitizeDiagramSvg(drawing) ?? ''
      if (shown.querySelector(svgStrangers)) found.push(`diagram: ${shown.innerHTML} from ${drawing}`)
    } catch (error) {
      found.push(`diagram: ${error} from ${drawing}`)
    }
  }
  shown.remove()
  return found
}

const wellFormed = (html: string) => {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  return new XMLSerializer().serializeToString(body)
}
