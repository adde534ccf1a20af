import { computed, nextTick, onBeforeUnmount, onMounted, provide, shallowRef, watch, type Ref } from 'vue'
import { pageColorKey } from '@/document/rendererTypes'
import { tokenHex } from '@/document/tokens'
import type { Box } from '../model/blockGeometry'
import { editorCardZoom, fitZoom } from '../model/viewport'
import type { EditorSession } from './session'
import type { BlockGestures } from './useBlockGestures'
import { useEditorViewport } from './useEditorViewport'
import { useKeyboardRoom } from './useKeyboardRoom'

interface Surroundings {
  stage: Readonly<Ref<HTMLElement | null>>
  /** The page's place in the stage. */
  area: Readonly<Ref<HTMLElement | null>>
}

/** How large the page is shown, and where it lies among the tools around it. */
export function usePageLayout(session: EditorSession, gestures: BlockGestures, { stage, area }: Surroundings) {
  const { document: page, zoom } = session
  const { viewport, change, windowSize, phone, flat } = useEditorViewport()

  /** `middle` is where the middle of the whole editor lies in the stage, whatever stands beside it. */
  const stageSize = shallowRef({ width: 0, height: 0, middle: 0 })
  const visible = shallowRef<Box>({ x: 0, y: 0, w: 0, h: 0 })

  function measureStage() {
    if (change.value?.browserZoomActive) return
    const box = stage.value!
    const whole = box.parentElement!.getBoundingClientRect()
    const middle = whole.left + whole.width / 2 - box.getBoundingClientRect().left
    stageSize.value = { width: box.clientWidth, height: box.clientHeight, middle }
  }

  function measureVisible() {
    const inner = area.value?.getBoundingClientRect()
    const outer = stage.value?.getBoundingClientRect()
    if (!inner || !outer) return
    visible.value = {
      x: outer.left - inner.left + 6,
      y: outer.top - inner.top + 6,
      w: outer.width - 12,
      h: outer.height - 12 - keyboard.covered.value,
    }
  }

  const observer = new ResizeObserver(measureStage)
  onMounted(() => {
    observer.observe(stage.value!)
    measureStage()
  })
  onBeforeUnmount(() => observer.disconnect())

  const keyboard = useKeyboardRoom(session, { viewport, stage, area })
  watch(keyboard.shift, () => nextTick(measureVisible))

  const pageColor = computed(() => tokenHex(page.value.card.background.fill) ?? '#ffffff')
  provide(pageColorKey, pageColor)

  const padding = computed(() => (phone.value ? 10 : 20))

  /** The whole page is always in sight. */
  const fitted = computed(() => {
    const { width, height, orientation } = page.value.card
    const room = {
      width: stageSize.value.width - 2 * padding.value,
      height: stageSize.value.height - 2 * padding.value,
    }
    // A large window keeps room for the tools of a block at the top; a phone has none to spare.
    const limit = phone.value ? 1 : editorCardZoom(windowSize.value, orientation)
    return fitZoom({ width, height }, room, limit)
  })
  watch([fitted, gestures.active], () => {
    // A page that changes size under a moving pointer would carry its blocks away.
    if (!gestures.active.value && stageSize.value.width) zoom.value = fitted.value
  })
  watch(
    () => change.value?.browserZoomActive,
    (zoomed) => zoomed || requestAnimationFrame(() => requestAnimationFrame(() => stage.value && measureStage())),
  )
  watch(
    [() => zoom.value, () => stageSize.value, () => keyboard.covered.value, () => page.value.card.orientation],
    () => nextTick(measureVisible),
  )

  return {
    /** The part of the page's area in sight, in its own pixels. */
    visible,
    measureVisible,

    /** Where the tools stand: in a row above the page, or in a column beside it. */
    direction: computed(() => {
      if (flat.value) return 'vertical'
      return page.value.card.orientation === 'portrait' && windowSize.value.width > 760 ? 'vertical' : 'horizontal'
    }),

    /** The linked cards stand where they leave the page larger. Told from the window: the stage itself depends on it. */
    galleryPlacement: computed(() => {
      const { width, height } = page.value.card
      const room = { width: windowSize.value.width - 120, height: windowSize.value.height - 180 }
      const beside = fitZoom({ width, height }, { ...room, width: room.width - 150 }, 1)
      const below = fitZoom({ width, height }, { ...room, height: room.height - 140 }, 1)
      return below > beside ? 'bottom' : 'side'
    }),

    areaStyle: computed(() => {
      const width = page.value.card.width * zoom.value
      const height = page.value.card.height * zoom.value
      const { width: room, height: tall, middle } = stageSize.value
      const left = Math.max(padding.value, Math.min(middle - width / 2, room - width - padding.value))
      return {
        width: `${width}px`,
        height: `${height}px`,
        // Whole pixels: between two of them every letter and line would be blurred.
        left: `${Math.floor(left)}px`,
        top: `${Math.floor((tall - height) / 2)}px`,
        transform: keyboard.shift.value ? `translateY(${-keyboard.shift.value}px)` : undefined,
      }
    }),
    pageStyle: computed(() => ({
      width: `${page.value.card.width}px`,
      height: `${page.value.card.height}px`,
      transform: `scale(${zoom.value})`,
      backgroundColor: pageColor.value,
    })),
  }
}
