import { gridCell, standardPage } from '@/document/page'
import type { Orientation } from '@/document/types'

/** Cells between the edge of the page and what is to be read; the grid starts half a cell in. */
export const margin = 2.5
export const backingMargin = 1.5
/** A panel is this much wider than its content on every side. */
export const panelInset = margin - backingMargin

/** Who composed a card on a ground of its own, or around a figure, has chosen its margins too. */
export const marginsOf = ({ composed, deliberate }: { composed: boolean; deliberate: boolean }) =>
  composed || deliberate ? { content: 0.5, backing: 0 } : { content: margin, backing: backingMargin }

/** Smaller words in a diagram can't be read: in the page's own pixels, and in those of a usual window. */
const leastLabel = 20
const leastLabelInWindow = 12
const usualWindow = { width: 1000, height: 800 }

/** A column of less than this breaks every other word. */
export const leastColumn = 14

export function pageCells(orientation: Orientation) {
  const { width, height } = standardPage(orientation)
  return { columns: width / gridCell, rows: height / gridCell }
}

export function usableCells(orientation: Orientation) {
  const { columns, rows } = pageCells(orientation)
  return { w: columns - 2 * margin, h: rows - 2 * margin }
}

export function leastLabelPixels(orientation: Orientation): number {
  const { width, height } = standardPage(orientation)
  return Math.max(leastLabel, leastLabelInWindow / Math.min(1, usualWindow.width / width, usualWindow.height / height))
}
