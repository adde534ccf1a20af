import { computed, onBeforeUnmount, onMounted, ref, shallowRef, watch, type Ref } from 'vue'
import type { AiStorage } from './storage'

const panelWidths = { least: 360, most: 720 }

/** Where the panel may stand beside what it is used on. */
interface DockHost {
  element: HTMLElement
  kind: 'page' | 'dialog'
  /** What the host needs for itself. */
  occupied: () => number
}

const hosts = shallowRef<readonly DockHost[]>([])

/** An open dialog is what the user works on, before the page under it. */
export const dockHost = computed(
  () => hosts.value.findLast(({ kind }) => kind === 'dialog') ?? hosts.value.at(-1) ?? null,
)

/** Offers an element as a place for the panel, at its right end. */
export function useDockHost(
  element: Ref<HTMLElement | null | undefined>,
  kind: DockHost['kind'],
  occupied: () => number,
) {
  let host: DockHost | undefined
  const leave = () => (hosts.value = hosts.value.filter((each) => each !== host))
  onMounted(() => {
    if (!element.value) return
    host = { element: element.value, kind, occupied }
    hosts.value = [...hosts.value, host]
  })
  onBeforeUnmount(leave)
}

const clamp = (value: number, least: number, most: number) => Math.round(Math.max(least, Math.min(value, most)))

/** Whether the panel lies over the page or stands beside it, and how wide it is. Both are remembered. */
export function useDocking(storage: AiStorage) {
  const placement = storage.layout('placement')
  const widthStore = storage.layout('width')
  const docked = ref(placement.read() === 'docked')
  const stored = widthStore.read() ?? ''
  const known = /^\d+$/.test(stored) ? Number(stored) : 0
  const width = ref(known >= panelWidths.least && known <= panelWidths.most ? known : panelWidths.least)
  const preview = ref<number | null>(null)

  const available = ref(0)
  const viewport = ref(window.innerWidth)
  const measure = () => {
    // Enlarged by two fingers the window only seems smaller.
    if ((window.visualViewport?.scale ?? 1) !== 1) return
    viewport.value = window.innerWidth
    const { value: host } = dockHost
    available.value = host ? Math.max(0, Math.floor(host.element.clientWidth - host.occupied())) : 0
  }
  const observer = typeof ResizeObserver === 'function' ? new ResizeObserver(measure) : undefined
  watch(
    dockHost,
    (host) => {
      observer?.disconnect()
      if (host) observer?.observe(host.element)
      measure()
    },
    { immediate: true, flush: 'post' },
  )
  window.addEventListener('resize', measure)
  onBeforeUnmount(() => {
    observer?.disconnect()
    window.removeEventListener('resize', measure)
  })

  const canDock = computed(() => dockHost.value !== null && available.value >= panelWidths.least)
  const isDocked = computed(() => docked.value && canDock.value)
  const limits = computed(() => {
    const most = Math.min(isDocked.value ? available.value : viewport.value, panelWidths.most)
    return { least: Math.min(panelWidths.least, most), most }
  })

  return {
    canDock,
    isDocked,
    limits,
    width: computed(() => clamp(preview.value ?? width.value, limits.value.least, limits.value.most)),
    previewWidth: (value: number | null) => (preview.value = value),
    setWidth(value: number) {
      preview.value = null
      const next = clamp(value, limits.value.least, limits.value.most)
      if (next === width.value) return
      width.value = next
      widthStore.write(String(next))
    },
    toggle() {
      docked.value = !isDocked.value
      placement.write(docked.value ? 'docked' : 'overlay')
    },
  }
}
