import { parseFragment } from '@/document/richText'
import type { LayoutBlock } from './types'

/** Rows between a heading and what it names. */
export const mostUnderHeading = 4
const mostLetters = 80

const letters = (text: string | null) => text!.replace(/\s/g, '').length

/** Words that only name what stands below them: headings and short lines in bold. */
function isHeading(html: string): boolean {
  const fragment = parseFragment(html)
  const all = letters(fragment.textContent)
  if (!all || all > mostLetters) return false
  for (const part of fragment.querySelectorAll('h1, h2, h3, strong, b')) {
    if (!part.parentElement?.closest('h1, h2, h3, strong, b') && letters(part.textContent) === all) return true
  }
  return false
}

/** Each heading with the block that it stands over. */
export function headingsOf(
  blocks: readonly LayoutBlock[],
  htmlOf: (block: LayoutBlock) => string,
): { heading: LayoutBlock; named: LayoutBlock }[] {
  return blocks.flatMap((heading) => {
    const { source, lead, panel, locked } = heading
    if (heading.type !== 'text' || lead || panel || locked || !isHeading(htmlOf(heading))) return []
    const [named] = blocks
      .filter((block) => {
        const { x, y, w } = block.source
        const across = Math.min(x + w, source.x + source.w) - Math.max(x, source.x)
        const room = y - source.y - source.h
        return block !== heading && across > 0.5 * Math.min(w, source.w) && room >= 0 && room < mostUnderHeading
      })
      .sort((a, b) => a.source.y - b.source.y)
    return named && !named.locked && !named.lead ? { heading, named } : []
  })
}
