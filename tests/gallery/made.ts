// Cards as people leave them before they ask for an arrangement: blocks that overlap, are too small or lie anywhere. The
// same number always gives the same card.
import type { CardAsset, CardBundle, CardNode } from '@/document/types'
import { card, code, diagram, drawing, formula, image, shape, table, text, type Place } from './build'
import { topics } from './topics'

/** Numbers below a limit, by chance but repeatable. */
function dice(seed: number) {
  let state = (seed + 1) * 0x9e3779b9
  return (limit: number) => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) % limit
  }
}

export function madeCard(seed: number, picture: CardAsset): CardBundle {
  const roll = dice(seed)
  const chance = (percent: number) => roll(100) < percent
  const topic = topics[roll(topics.length)]!
  const orientation = chance(50) ? 'landscape' : 'portrait'
  const [columns, rows] = orientation === 'landscape' ? [66, 44] : [44, 66]
  const anywhere = (w: number, h: number): Place => [roll(columns - w), roll(rows - h), w, h]
  const tidy = chance(40)
  let top = 1
  const at = (w: number, h: number): Place => {
    if (!tidy) return anywhere(w, h)
    const y = Math.min(top, rows - h - 1)
    top = y + h + 1
    return [1 + roll(3), y, w, h]
  }

  const nodes: CardNode[] = []
  if (chance(85)) nodes.push(text([1, 1, 30 + roll(12), 3 + roll(3)], `<h1>${topic.title}</h1>`))
  top = 6
  const texts = topic.texts.filter(() => chance(55))
  const kinds: (() => CardNode)[] = [
    ...texts.map(
      (html) => () => text(at(16 + roll(20), 4 + roll(8)), html, { wrapMode: chance(30) ? 'syllables' : 'words' }),
    ),
    ...(chance(35) ? [() => table(at(26 + roll(14), 8 + roll(8)), topic.table)] : []),
    ...(chance(40) ? [() => diagram(at(18 + roll(20), 8 + roll(10)), topic.diagram)] : []),
    ...(chance(30) ? [() => formula(at(16 + roll(12), 4 + roll(5)), topic.formula)] : []),
    ...(chance(25) ? [() => code(at(20 + roll(20), 5 + roll(6)), 'plain', topic.code)] : []),
    ...(chance(30) ? [() => image(at(15 + roll(9), 10 + roll(6)), picture.id)] : []),
  ]
  if (!kinds.length || chance(8)) {
    const words = topics
      .flatMap(({ words }) => words.flat())
      .slice(0, 4 + roll(12 - kinds.length))
      .map((word) => () => text(anywhere(10, 2), `<p>${word}</p>`))
    kinds.push(...words)
  }
  while (kinds.length) nodes.push(...kinds.splice(roll(kinds.length), 1).map((make) => make()))

  if (chance(20)) {
    const [x, y, w, h] = anywhere(20, 8)
    const group = { groupId: 'noted' }
    nodes.push({ ...shape([x + 0.5, y + 0.5, w, h], 'rectangle', { radius: 'soft', fill: 'mint' }), ...group, z: 3 })
    nodes.push({ ...text([x + 1, y + 1, w - 2, h - 2], '<h3>Важно</h3><p>Повторите это завтра.</p>'), ...group })
  }
  if (chance(20)) {
    const [x, y, w, h] = anywhere(18, 7)
    nodes.push({ ...shape([x + 0.5, y + 0.5, w, h], 'rectangle', { radius: 'soft', fill: 'sky' }), z: 3 })
    nodes.push(text([x + 1, y + 1, w - 2, h - 2], '<p>Проверьте себя: закройте карточку и расскажите вслух.</p>'))
  }
  const [from, to] = nodes.slice(1)
  if (chance(15) && to && Math.abs(to.y - from!.y) < 12) {
    const y = Math.min(from!.y, to.y)
    nodes.push(shape([from!.x + 4, y + 2, 6, Math.max(2, Math.abs(to.y - from!.y))], 'arrow'))
  }
  if (chance(10)) nodes.push(shape(anywhere(8, 6), 'ellipse', { fill: 'coral' }))
  if (chance(8)) nodes.push({ ...text(anywhere(20, 3), '<p>Скрытая заметка</p>'), hidden: true })
  for (const node of nodes) if (node.type === 'image' && chance(15)) node.locked = true
  const stroke = { color: 'accent', width: 'bold' as const, points: [300, 300, 900, 340] }
  return card(
    orientation,
    [...nodes, ...(chance(8) ? [drawing([stroke] as Parameters<typeof drawing>[0])] : [])],
    [picture],
  )
}
