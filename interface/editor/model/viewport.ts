import type { Orientation } from '@/document/types'

export interface WindowSize {
  width: number
  height: number
}

export interface PointerKind {
  coarse: boolean
  /** A finger is the main pointer: coarse and without hover. */
  primaryCoarse: boolean
}

export function isCompactWindow({ width, height }: WindowSize, { coarse }: PointerKind): boolean {
  return width <= 760 || (coarse && Math.min(width, height) <= 800 && Math.max(width, height) <= 1366)
}

/** Too little room for a page and its tools side by side. */
export const isPhoneWindow = ({ width, height }: WindowSize, { coarse }: PointerKind) =>
  width <= 760 || (coarse && height <= 500)

/** Small windows leave no room around a dialog. On a tablet the user may still ask for one. */
export function isFullScreen(size: WindowSize, pointer: PointerKind, chosen: boolean | null): boolean {
  if (isCompactWindow(size, pointer)) return true
  if (chosen !== null) return chosen
  return pointer.primaryCoarse && Math.min(size.width, size.height) <= 1200 && Math.max(size.width, size.height) <= 1920
}

export interface CardZoomOptions {
  compact?: boolean
  orientation?: Orientation | null
}

/** The largest zoom at which the editor dialog shows a page in a window of this size. */
export function editorCardZoom({ width, height }: WindowSize, { compact = false, orientation }: CardZoomOptions = {}) {
  const outer = compact ? 0 : 16
  const inner = compact ? 0 : 12
  const topBand = compact ? 0 : 8
  const low = height <= 760
  const narrow = width <= 760
  const compactHeader = orientation === 'portrait' ? 100 : low ? 108 : 142
  const header = compact ? compactHeader : low ? 118 : narrow ? 166 : 130
  const toolbar = low ? 44 : 64
  const available = (compact ? width : Math.min(1320, width - outer)) - inner - (compact ? 10 : 16)
  const besideColumn = narrow ? available : available - 189
  const margin = width <= 420 ? 0 : 80
  const tall = height - topBand - header
  const fits = {
    portrait: { vertical: tall / 1360, horizontal: (besideColumn - margin) / 900 },
    landscape: { vertical: (tall - toolbar) / 920, horizontal: available / 1340 },
  }
  const zoom =
    compact && orientation
      ? Math.min(1, fits[orientation].vertical, fits[orientation].horizontal)
      : Math.min(0.95, ...Object.values(fits).flatMap((fit) => [fit.vertical, fit.horizontal]))
  return Math.round(Math.max(0.25, zoom) * 100) / 100
}

/** The zoom that shows the whole page in a box, rounded down so that it never overflows. */
export function fitZoom(page: WindowSize, box: WindowSize, most: number): number {
  if (page.width <= 0) return most
  return Math.max(0.1, Math.floor(Math.min(most, box.width / page.width, box.height / page.height) * 100) / 100)
}
