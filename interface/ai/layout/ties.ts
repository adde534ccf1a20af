import { parseFragment } from '@/document/richText'
import type { LayoutBlock, Relation } from './types'

/** Rows between a heading and what it names. */
export const mostUnderHeading = 4
const mostHeading = 80
/** Rows between a picture and its caption; some captions reach into the picture's free edge. */
const mostUnderPicture = 1.1
const mostCaption = 120
const mostSource = 40
const pictures = new Set<LayoutBlock['type']>(['image', 'diagram', 'table', 'formula', 'group'])

const letters = (text: string | null) => text!.replace(/\s/g, '').length

/** Words that only name what stands below them: headings and short lines in bold. */
function isHeading(html: string): boolean {
  const fragment = parseFragment(html)
  const all = letters(fragment.textContent)
  if (!all || all > mostHeading) return false
  for (const part of fragment.querySelectorAll('h1, h2, h3, strong, b')) {
    if (!part.parentElement?.closest('h1, h2, h3, strong, b') && letters(part.textContent) === all) return true
  }
  return false
}

const across = ({ source: a }: LayoutBlock, { source: b }: LayoutBlock) =>
  (Math.min(a.x + a.w, b.x + b.w) - Math.max(a.x, b.x)) / Math.min(a.w, b.w)
const roomBetween = ({ source: above }: LayoutBlock, { source: below }: LayoutBlock) => below.y - above.y - above.h

/** What has to stay right below what stands over it: texts below their headings, captions below their pictures. */
export function tiesOf(blocks: readonly LayoutBlock[], htmlOf: (block: LayoutBlock) => string): Required<Relation>[] {
  const headings = new Set(blocks.filter((block) => isHeading(htmlOf(block))))
  const isFree = ({ lead, panel, locked }: LayoutBlock) => !lead && !panel && !locked
  const ties: Required<Relation>[] = []
  const join = (above: LayoutBlock, below: LayoutBlock) =>
    ties.push({ before: above.id, after: below.id, joined: true })

  for (const heading of headings) {
    if (!isFree(heading) || heading.type !== 'text') continue
    const below = blocks
      .filter((block) => {
        const room = roomBetween(heading, block)
        return across(heading, block) > 0.5 && room >= 0 && room < mostUnderHeading
      })
      .sort((a, b) => a.source.y - b.source.y)
    const [named, other] = below
    // Over several columns, or beside its text, it names more than the block that happens to be below it.
    const isOverRow = other && Math.abs(other.source.y - named!.source.y) < 1
    const isBeside = blocks.some(
      (block) =>
        block.type === 'text' &&
        !headings.has(block) &&
        Math.abs(block.source.y - heading.source.y) < 1 &&
        block.source.x >= heading.source.x + heading.source.w,
    )
    if (named && !named.locked && !named.lead && !headings.has(named) && !isOverRow && !isBeside) join(heading, named)
  }

  const lengthOf = (block: LayoutBlock) => letters(parseFragment(htmlOf(block)).textContent)
  for (const above of blocks) {
    if (headings.has(above) || !isFree(above)) continue
    const isPicture = pictures.has(above.type)
    // Below a text, only the name of whoever said it stands as close as that.
    const length = isPicture ? mostCaption : Math.min(mostSource, lengthOf(above) / 2)
    const caption = blocks.find(
      (block) =>
        block.type === 'text' &&
        isFree(block) &&
        !headings.has(block) &&
        across(above, block) > 0.7 &&
        block.source.w <= above.source.w + 4 &&
        Math.abs(roomBetween(above, block)) <= mostUnderPicture &&
        lengthOf(block) <= length,
    )
    if (caption) join(above, caption)
  }
  return ties
}
