import { onBeforeUnmount, onMounted, ref, shallowRef } from 'vue'
import { session, website, type BillingSelection } from '@/native/bridge'
import { useUiStore } from '@/shared/ui'
import type { BillingSnapshot } from './model'

function isOffered({ plans, resources }: BillingSnapshot, selection: BillingSelection) {
  return selection.kind === 'plan'
    ? plans.some(({ id, prices }) => id === selection.plan && typeof prices[selection.interval] === 'number')
    : resources.can_purchase &&
        resources.offers.some(({ id, type }) => id === selection.offer && type === selection.resource)
}

/** What the account costs: first as this device knows it, then as the server does. Paying happens in the browser. */
export function useBilling() {
  const snapshot = shallowRef<BillingSnapshot | null>(null)
  const loading = ref(true)
  const online = ref(false)
  let offlineSeen = 0
  let refreshing: Promise<BillingSnapshot | undefined> | undefined
  let mounted = true

  async function ask() {
    const seen = offlineSeen
    loading.value = true
    try {
      const answer = await session.billing<BillingSnapshot>(true)
      if (!mounted) return undefined
      if (answer) snapshot.value = answer
      online.value = navigator.onLine && seen === offlineSeen
      return online.value ? (answer ?? undefined) : undefined
    } catch {
      online.value = false
      return undefined
    } finally {
      loading.value = false
    }
  }
  const refresh = () => (refreshing ??= ask().finally(() => (refreshing = undefined)))

  const paying = ref(false)
  async function checkout(selection: BillingSelection) {
    if (!online.value || paying.value) return
    paying.value = true
    const ui = useUiStore()
    try {
      const current = await refresh()
      if (!current) throw new Error('the server is out of reach')
      if (isOffered(current, selection)) await website.billing(selection)
      else ui.showToast('Этот вариант оплаты больше недоступен.', 'error')
    } catch {
      ui.showToast('Не удалось открыть страницу оплаты в браузере.', 'error')
    } finally {
      paying.value = false
    }
  }

  function wentOffline() {
    offlineSeen += 1
    online.value = false
  }
  const askAgain = () => void refresh()

  onMounted(async () => {
    window.addEventListener('offline', wentOffline)
    window.addEventListener('online', askAgain)
    window.addEventListener('focus', askAgain)
    const stored = await session.billing<BillingSnapshot>(false).catch(() => null)
    if (!mounted) return
    snapshot.value ??= stored
    await refresh()
  })
  onBeforeUnmount(() => {
    mounted = false
    window.removeEventListener('offline', wentOffline)
    window.removeEventListener('online', askAgain)
    window.removeEventListener('focus', askAgain)
  })

  return { snapshot, loading, online, paying, refresh, checkout }
}
