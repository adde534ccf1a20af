import { diagramKind, isC4Diagram, isFlowchart } from './diagramKind'

/** Small repairs of a drawing that are only possible once it lies in the page and can be measured. */
export function correctDiagram(svg: SVGSVGElement, source: string): void {
  if (isC4Diagram(source)) fixC4Diagram(svg)
  else if (isFlowchart(source)) fixFlowchartLabels(svg)
  // Its names were longer while it was drawn.
  else if (diagramKind(source) === 'sankey') fitViewBox(svg)
  else {
    for (const name of svg.querySelectorAll<SVGTextElement>('text.task, text.journey-section')) wrap(name)
    for (const name of svg.querySelectorAll<SVGTextElement>('text.taskText')) putBeside(name)
    showWholeTexts(svg)
  }
}

const corrected = 'data-label-corrected'

const boxOf = (element: Element) => element.getBoundingClientRect()

/** Plain SVG labels sit a little off the middle of their boxes. */
function fixFlowchartLabels(svg: SVGSVGElement): void {
  for (const label of svg.querySelectorAll<SVGGElement>(`g.label:not([${corrected}])`)) {
    const container = label.parentElement?.querySelector<SVGGraphicsElement>(':scope > .label-container')
    const scale = label.getScreenCTM()?.d
    if (!container || !scale) continue
    const outer = boxOf(container)
    const inner = boxOf(label)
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

/** The names in a journey are written in one line, however long they are. */
function wrap(name: SVGTextElement): void {
  const line = name.firstElementChild as SVGTSpanElement
  const room = name.parentElement!.querySelector('rect')!.width.baseVal.value - 10
  if (name.childElementCount > 1 || line.getComputedTextLength() <= room) return
  const [first = '', ...words] = line.textContent!.split(' ')
  const lines = [first]
  for (const word of words) {
    line.textContent = `${lines.at(-1)} ${word}`
    if (line.getComputedTextLength() <= room) lines.splice(-1, 1, line.textContent)
    else lines.push(word)
  }
  const written = lines.map((text, index) => {
    const tspan = line.cloneNode() as SVGTSpanElement
    tspan.setAttribute('dy', index ? '1em' : `${(1 - lines.length) / 2}em`)
    tspan.textContent = text
    return tspan
  })
  name.replaceChildren(...written)
}

/** A plan counts free days for the place of a name, though the bar leaves them out: white words would stand on white. */
function putBeside(name: SVGTextElement): void {
  const id = CSS.escape(name.id.replace(/-text$/, ''))
  const bar = name.ownerSVGElement!.querySelector<SVGRectElement>(`rect#${id}`)
  if (!bar || name.getComputedTextLength() <= bar.width.baseVal.value) return
  name.setAttribute('x', String(bar.x.baseVal.value + bar.width.baseVal.value + 5))
  const classes = name.getAttribute('class')!.replace('taskText ', 'taskTextOutsideRight ')
  name.setAttribute('class', classes.replace(/taskText(\d)/, 'taskTextOutside$1'))
}

/** Some kinds write beyond the edges of their own drawing. */
function showWholeTexts(svg: SVGSVGElement): void {
  const place = svg.getScreenCTM()
  if (!place?.a) return
  const inside = place.inverse()
  const view = svg.viewBox.baseVal
  const corners = [new DOMPoint(view.x, view.y), new DOMPoint(view.x + view.width, view.y + view.height)]
  for (const text of svg.querySelectorAll('text')) {
    const { left, top, right, bottom, width } = boxOf(text)
    if (width)
      corners.push(...[new DOMPoint(left, top), new DOMPoint(right, bottom)].map((at) => at.matrixTransform(inside)))
  }
  const [across, down] = [corners.map(({ x }) => x), corners.map(({ y }) => y)]
  const [left, top] = [Math.min(...across), Math.min(...down)]
  svg.setAttribute('viewBox', `${left} ${top} ${Math.max(...across) - left} ${Math.max(...down) - top}`)
}

function fitViewBox(svg: SVGSVGElement): void {
  const { x, y, width, height } = svg.getBBox()
  if (width && height) svg.setAttribute('viewBox', `${x - 16} ${y - 16} ${width + 32} ${height + 32}`)
}

function fixC4Diagram(svg: SVGSVGElement): void {
  fitViewBox(svg)
  separateMessageLabels(svg)
  fitViewBox(svg)
}

/** The lines of a message follow its arrow, each as a text of its own. */
function messageOf(arrow: Element): SVGTextElement[] {
  const lines: SVGTextElement[] = []
  for (let next = arrow.nextElementSibling; next instanceof SVGTextElement; next = next.nextElementSibling)
    lines.push(next)
  return lines
}

function separateMessageLabels(svg: SVGSVGElement): void {
  const texts = new Map([...svg.querySelectorAll('text')].map((text) => [text, boxOf(text)]))
  const people = [...svg.querySelectorAll('.c4-person, .c4-external_person')].map(boxOf)
  // Lines run behind them, and the name of a frame may reach into its first box.
  for (const { style } of [...texts.keys()].filter((text) => !text.closest('.c4-shape'))) {
    style.paintOrder = 'stroke'
    style.stroke = '#fff'
    style.strokeWidth = '3px'
    style.strokeLinejoin = 'round'
  }

  for (const arrow of svg.querySelectorAll('[marker-start], [marker-end]')) {
    const lines = messageOf(arrow)
    const height = lines[0]?.getBBox().height
    if (!height) continue
    const scale = texts.get(lines[0]!)!.height / height
    const taken = [...texts].flatMap(([text, box]) => (lines.includes(text) ? [] : [box]))
    const moved = (shift: number) => lines.map((line) => movedDown(texts.get(line)!, shift * scale))
    const isFree = (shift: number, others: DOMRect[], more: number) =>
      !moved(shift).some((box) => others.some((other) => overlap(box, other, more * scale)))
    const free = [0, -1, 1, -2, 2, -3, 3, -4, 4, -5, 5, -6, 6]
      .map((steps) => steps * (height + 4))
      .filter((shift) => isFree(shift, taken, 2))
    const shift = free.find((each) => isFree(each, people, 4)) ?? free[0]
    if (!shift) continue
    moved(shift).forEach((box, index) => texts.set(lines[index]!, box))
    for (const line of lines) for (const part of [line, ...line.querySelectorAll('tspan')]) moveDown(part, shift)
  }
}

const movedDown = ({ x, y, width, height }: DOMRect, by: number) => new DOMRect(x, y + by, width, height)

function moveDown(element: Element, by: number): void {
  const y = element.getAttribute('y')
  if (y !== null && y.trim() !== '') element.setAttribute('y', String(parseFloat(y) + by))
}

function overlap(a: DOMRect, b: DOMRect, more: number): boolean {
  return (
    Math.min(a.right, b.right) - Math.max(a.left, b.left) > more &&
    Math.min(a.bottom, b.bottom) - Math.max(a.top, b.top) > more
  )
}
