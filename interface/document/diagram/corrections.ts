/** Small repairs of drawings that are only possible once they lie in the page and can be measured. */

const corrected = 'data-label-corrected'

/** Plain SVG labels sit a little off the middle of their boxes. */
export function fixFlowchartLabels(svg: SVGSVGElement): void {
  for (const label of svg.querySelectorAll<SVGGElement>(`g.label:not([${corrected}])`)) {
    const container = label.parentElement?.querySelector<SVGGraphicsElement>(':scope > .label-container')
    const scale = label.getScreenCTM()?.d
    if (!container || !scale) continue
    const outer = container.getBoundingClientRect()
    const inner = label.getBoundingClientRect()
    if (!outer.height || !inner.height) continue
    const offset = (outer.top + outer.height / 2 - (inner.top + inner.height / 2)) / scale - 1
    const [x, y] = translation(label)
    label.setAttribute('transform', `translate(${x}, ${Number((y + offset).toFixed(3))})`)
    label.setAttribute(corrected, '')
  }
}

function translation(element: Element): [number, number] {
  const numbers = /translate\(\s*(-?[\d.e-]+)(?:[\s,]+(-?[\d.e-]+))?/.exec(element.getAttribute('transform') ?? '')
  return [Number(numbers?.[1] ?? 0), Number(numbers?.[2] ?? 0)]
}

function firstStatement(source: string): string {
  const lines = source.split('\n').map((line) => line.trim())
  return lines.find((line) => line && !line.startsWith('%%')) ?? ''
}

export function isFlowchart(source: string): boolean {
  return /^(flowchart|graph)\b/.test(firstStatement(source))
}

export function isC4Diagram(source: string): boolean {
  return /^C4(Context|Container|Component|Dynamic|Deployment)\b/.test(firstStatement(source))
}

export function fixC4Diagram(svg: SVGSVGElement): void {
  for (const person of svg.querySelectorAll<SVGGElement>('g.person-man')) splitWideLines(person)
  fitViewBox(svg)
  separateMessageLabels(svg)
  fitViewBox(svg)
}

/** Descriptions of people run out of their boxes: a wide line becomes two. */
function splitWideLines(person: SVGGElement): void {
  const shape = person.querySelector<SVGGraphicsElement>('rect, path')
  if (!shape) return
  const room = shape.getBBox().width - 24
  for (const text of [...person.querySelectorAll('text')].slice(2)) {
    const words = text.textContent!.trim().split(/\s+/)
    const width = text.getBBox().width
    if (words.length < 2 || width <= room) continue

    const widthOf = (part: string[]) => part.join(' ').length
    let best = 1
    let widest = Infinity
    for (let at = 1; at < words.length; at++) {
      const wider = Math.max(widthOf(words.slice(0, at)), widthOf(words.slice(at)))
      if (wider < widest) [best, widest] = [at, wider]
    }
    const size = parseFloat(getComputedStyle(text).fontSize) || 12
    const halfWidth = (width * widest) / widthOf(words)
    const fitted = Math.max(10, Math.min(12, (size * room) / halfWidth))

    const place = text.querySelector('tspan') ?? text
    const x = place.getAttribute('x') ?? text.getAttribute('x') ?? '0'
    const lines = [words.slice(0, best), words.slice(best)].map((part, index) => {
      const line = document.createElementNS('http://www.w3.org/2000/svg', 'tspan')
      line.setAttribute('x', x)
      line.setAttribute('dy', index ? '1em' : '-0.5em')
      line.textContent = part.join(' ')
      return line
    })
    text.replaceChildren(...lines)
    text.style.fontSize = `${fitted}px`
  }
}

function fitViewBox(svg: SVGSVGElement): void {
  const { x, y, width, height } = svg.getBBox()
  if (width && height) svg.setAttribute('viewBox', `${x - 16} ${y - 16} ${width + 32} ${height + 32}`)
}

function separateMessageLabels(svg: SVGSVGElement): void {
  const labels = [...svg.querySelectorAll<SVGTextElement>('text')].filter((text) => {
    const before = text.previousElementSibling
    return before && /^(line|path)$/.test(before.localName) && before.hasAttribute('marker-end')
  })
  const people = [...svg.querySelectorAll<SVGGraphicsElement>('g.person-man')].map((person) => person.getBBox())
  for (const label of labels) {
    label.style.paintOrder = 'stroke'
    label.style.stroke = '#fff'
    label.style.strokeWidth = '3px'
    label.style.strokeLinejoin = 'round'

    const texts = [...svg.querySelectorAll<SVGTextElement>('text')].filter((text) => text !== label)
    const taken = texts.map((text) => text.getBBox())
    const box = label.getBBox()
    const free = (shift: number) => {
      const moved = new DOMRect(box.x, box.y + shift, box.width, box.height)
      return !taken.some((other) => overlap(moved, other, 2)) && !people.some((other) => overlap(moved, other, 4))
    }
    const step = box.height + 4
    const shift = [0, -1, 1, -2, 2, -3, 3, -4, 4, -5, 5, -6, 6].map((steps) => steps * step).find(free)
    if (shift) for (const part of [label, ...label.querySelectorAll('tspan')]) moveDown(part, shift)
  }
}

function moveDown(element: Element, by: number): void {
  const y = element.getAttribute('y')
  if (y !== null && y.trim() !== '') element.setAttribute('y', String(parseFloat(y) + by))
}

function overlap(a: DOMRect, b: DOMRect, more: number): boolean {
  const across = Math.min(a.right, b.x + b.width) - Math.max(a.left, b.x)
  const down = Math.min(a.bottom, b.y + b.height) - Math.max(a.top, b.y)
  return across > more && down > more
}
