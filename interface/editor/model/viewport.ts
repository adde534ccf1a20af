import type { Orientation } from '@/document/types'

export interface WindowSize {
  width: number
  height: number
}

/** The window's own size, and the part of it that is left in sight by two fingers or an on-screen keyboard. */
export interface Viewport {
  layoutWidth: number
  layoutHeight: number
  visualWidth: number
  visualHeight: number
  visualOffsetLeft: number
  visualOffsetTop: number
  visualScale: number
  /** Some pointer is a finger. */
  touchCapable: boolean
  /** A finger is the main pointer: coarse and without hover. */
  primaryCoarsePointer: boolean
}

export interface ViewportChange {
  kind:
    | 'unchanged'
    | 'browser-zoom-start'
    | 'browser-zoom-return'
    | 'browser-zoom-change'
    | 'browser-zoom-pan'
    | 'layout-resize'
    | 'visual-resize'
    | 'visual-scroll'
  browserZoomActive: boolean
  layoutChanged: boolean
  allowFitRecalculation: boolean
  allowViewportClamping: boolean
}

const isZoomed = ({ visualScale }: Viewport) => Math.abs(visualScale - 1) >= 0.001
const sizeOf = ({ layoutWidth: width, layoutHeight: height }: Viewport): WindowSize => ({ width, height })

function kindOfChange(before: Viewport, after: Viewport): ViewportChange['kind'] {
  const moved = (a: number, b: number) => Math.abs(a - b) >= 0.5
  const resized = moved(before.visualWidth, after.visualWidth) || moved(before.visualHeight, after.visualHeight)
  const panned =
    moved(before.visualOffsetLeft, after.visualOffsetLeft) || moved(before.visualOffsetTop, after.visualOffsetTop)
  if (isZoomed(after)) {
    if (!isZoomed(before)) return 'browser-zoom-start'
    if (resized || Math.abs(before.visualScale - after.visualScale) >= 0.001) return 'browser-zoom-change'
    return panned ? 'browser-zoom-pan' : 'unchanged'
  }
  if (isZoomed(before)) return 'browser-zoom-return'
  if (before.layoutWidth !== after.layoutWidth || before.layoutHeight !== after.layoutHeight) return 'layout-resize'
  if (resized) return 'visual-resize'
  return panned ? 'visual-scroll' : 'unchanged'
}

/**
 * What a new measurement means for the page. Neither two fingers nor a keyboard that comes up while somebody writes
 * (`typing`) may lay it out anew: it would shrink under the hands.
 */
export function followViewport(
  before: Viewport,
  measured: Viewport,
  typing: boolean,
): { viewport: Viewport; change: ViewportChange } {
  const viewport = { ...measured }
  const browserZoomActive = isZoomed(measured)
  if (browserZoomActive) {
    viewport.layoutWidth = before.layoutWidth
    viewport.layoutHeight = before.layoutHeight
  } else if (typing && measured.touchCapable && measured.layoutWidth === before.layoutWidth) {
    viewport.layoutHeight = Math.max(before.layoutHeight, measured.layoutHeight)
  }
  const layoutChanged = viewport.layoutWidth !== before.layoutWidth || viewport.layoutHeight !== before.layoutHeight
  return {
    viewport,
    change: {
      kind: kindOfChange(before, viewport),
      browserZoomActive,
      layoutChanged,
      allowFitRecalculation: layoutChanged && !browserZoomActive,
      allowViewportClamping: !browserZoomActive,
    },
  }
}

/** Pixels at the bottom of the window under an on-screen keyboard; bars and the like are too low to be one. */
export function keyboardHeight(viewport: Viewport): number {
  if (!viewport.touchCapable || isZoomed(viewport)) return 0
  const hidden = viewport.layoutHeight - viewport.visualOffsetTop - viewport.visualHeight
  return hidden >= 120 ? hidden : 0
}

export function isCompactWindow(viewport: Viewport): boolean {
  const { width, height } = sizeOf(viewport)
  return width <= 760 || (viewport.touchCapable && Math.min(width, height) <= 800 && Math.max(width, height) <= 1366)
}

/** Too little room for a page and its tools side by side. */
export const isPhoneWindow = ({ layoutWidth, layoutHeight, touchCapable }: Viewport) =>
  layoutWidth <= 760 || (touchCapable && layoutHeight <= 500)

/** Controls are made for fingers: a finger is the main pointer, or the only one that a device so small has at hand. */
export const hasTouchDensity = (viewport: Viewport) =>
  viewport.primaryCoarsePointer || (viewport.touchCapable && isCompactWindow(viewport))

/** Small windows leave no room around a dialog. On a tablet the user may still ask for one. */
export function isFullScreen(viewport: Viewport, chosen: boolean | null): boolean {
  if (isCompactWindow(viewport)) return true
  if (chosen !== null) return chosen
  const { width, height } = sizeOf(viewport)
  return viewport.primaryCoarsePointer && Math.min(width, height) <= 1200 && Math.max(width, height) <= 1920
}

/** The largest zoom at which a page and the tools around it fit into a window that is no phone's. */
export function editorCardZoom({ width, height }: WindowSize, orientation: Orientation) {
  const low = height <= 760
  const around = low ? 108 + 44 : 142 + 64
  const zoom =
    orientation === 'portrait'
      ? Math.min((height - 100) / 1360, (width - 279) / 900)
      : Math.min((height - around) / 920, (width - 10) / 1340)
  return Math.round(Math.max(0.25, Math.min(1, zoom)) * 100) / 100
}

/** The zoom that shows the whole page in a box, rounded down so that it never overflows. */
export function fitZoom(page: WindowSize, box: WindowSize, most: number): number {
  if (page.width <= 0) return most
  return Math.max(0.1, Math.floor(Math.min(most, box.width / page.width, box.height / page.height) * 100) / 100)
}
