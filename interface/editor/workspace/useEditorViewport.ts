import { computed, inject, onScopeDispose, provide, shallowRef, type InjectionKey } from 'vue'
import { followViewport, isFullScreen, isPhoneWindow, type Viewport, type ViewportChange } from '../model/viewport'

export type EditorViewport = ReturnType<typeof provideEditorViewport>

const key: InjectionKey<EditorViewport> = Symbol('editor viewport')

const anyFinger = matchMedia('(any-pointer: coarse)')
const mainFinger = matchMedia('(pointer: coarse) and (hover: none)')

function measure(): Viewport {
  const { clientWidth, clientHeight } = document.documentElement
  const visual = window.visualViewport
  return {
    layoutWidth: clientWidth,
    layoutHeight: clientHeight,
    visualWidth: visual?.width ?? clientWidth,
    visualHeight: visual?.height ?? clientHeight,
    visualOffsetLeft: visual?.offsetLeft ?? 0,
    visualOffsetTop: visual?.offsetTop ?? 0,
    visualScale: visual?.scale ?? 1,
    touchCapable: anyFinger.matches,
    primaryCoarsePointer: mainFinger.matches,
  }
}

function isTyping(): boolean {
  const field = document.activeElement
  return (
    field instanceof HTMLElement &&
    !!field.closest('.card-workspace') &&
    (field.isContentEditable || field.matches('input, textarea, math-field'))
  )
}

/** Follows the window for the editor and everything inside it. */
export function provideEditorViewport() {
  const viewport = shallowRef(measure())
  const change = shallowRef<ViewportChange>()
  const chosen = shallowRef<boolean | null>(null)
  /** A card in a window of its own has no page behind it. */
  const ownWindow = window.sorvelaSyncCardWindow !== undefined
  const fullScreen = computed(() => ownWindow || isFullScreen(viewport.value, chosen.value))
  const windowSize = computed(() => ({ width: viewport.value.layoutWidth, height: viewport.value.layoutHeight }))
  const phone = computed(() => isPhoneWindow(viewport.value))

  function update() {
    const widthBefore = viewport.value.layoutWidth
    const next = followViewport(viewport.value, measure(), isTyping())
    if (next.change.kind === 'unchanged') return
    viewport.value = next.viewport
    change.value = next.change
    if (next.viewport.layoutWidth !== widthBefore) updateSoon()
  }

  let timer: ReturnType<typeof setTimeout> | undefined
  /** A turned screen reports sizes of both positions before it settles. */
  function updateSoon() {
    clearTimeout(timer)
    requestAnimationFrame(() => requestAnimationFrame(update))
    timer = setTimeout(update, 500)
  }

  const listening = new AbortController()
  const options = { signal: listening.signal }
  const visual = window.visualViewport
  for (const type of ['resize', 'scroll']) {
    window.addEventListener(type, update, options)
    visual?.addEventListener(type, update, options)
  }
  for (const finger of [anyFinger, mainFinger]) finger.addEventListener('change', update, options)
  screen.orientation?.addEventListener('change', updateSoon, options)
  // The height kept for a keyboard is given up with the last field.
  window.addEventListener('focusout', () => requestAnimationFrame(update), options)
  onScopeDispose(() => {
    listening.abort()
    clearTimeout(timer)
  })

  /** Enlarged by two fingers, a page stays where it is laid out: its frame must not follow the part in sight. */
  const shellStyle = computed(() => {
    const { layoutWidth, layoutHeight, ...visual } = viewport.value
    const whole = change.value?.browserZoomActive
    return {
      '--review-edit-visual-left': `${whole ? 0 : visual.visualOffsetLeft}px`,
      '--review-edit-visual-top': `${whole ? 0 : visual.visualOffsetTop}px`,
      '--review-edit-visual-width': `${whole ? layoutWidth : visual.visualWidth}px`,
      '--review-edit-visual-height': `${whole ? layoutHeight : visual.visualHeight}px`,
      '--review-edit-viewport-height': `${layoutHeight}px`,
    }
  })

  const shared = {
    viewport,
    change,
    windowSize,
    phone,
    /** A phone on its side: little height, so the tools stand beside the page. */
    flat: computed(() => phone.value && windowSize.value.height <= 500 && windowSize.value.width > 500),
    fullScreen,
    /** The window is too small for anything else. */
    forced: computed(() => ownWindow || isFullScreen(viewport.value, false)),
    toggleFullScreen: () => (chosen.value = !fullScreen.value),
    shellStyle,
  }
  provide(key, shared)
  return shared
}

export function useEditorViewport(): EditorViewport {
  const shared = inject(key)
  if (!shared) throw new Error('Outside of a card editor')
  return shared
}
