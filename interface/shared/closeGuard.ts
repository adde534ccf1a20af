import { nextTick } from 'vue'
import type { RouteLocationRaw, Router } from 'vue-router'

/** "window": the window closes or another account takes over. "route": the user goes elsewhere in the window. */
export type CloseScope = 'window' | 'route'
export type CloseAnswer = 'closed' | 'cancelled'

/** What an editor with unsaved work registers, so that nothing takes it away without asking. */
export interface CloseGuard {
  id: string
  isDirty(): boolean
  requestClose(scope: CloseScope): Promise<CloseAnswer>
  confirmNavigation?(context: unknown): Promise<boolean>
  cancelNavigation?(): void
}

const marker = '__sorvelaEditorCloseGuard'

let guards: CloseGuard[] = []
let asking: Promise<CloseAnswer> | undefined
/** Navigations that a guard has already agreed to, by full path. */
const agreed = new Map<string, number>()

const top = () => guards.at(-1)
const markedState = () => (history.state ?? {}) as Record<string, unknown>

export function registerCloseGuard(guard: CloseGuard) {
  guards = [...guards.filter(({ id }) => id !== guard.id), guard]
  return () => {
    guards = guards.filter((other) => other !== guard)
  }
}

export const hasDirtyEditor = () => guards.some((guard) => guard.isDirty())

/** Asks the open editor, once for all who ask at the same time. */
export function requestEditorClose(scope: CloseScope): Promise<CloseAnswer> {
  const guard = top()
  if (!guard) return Promise.resolve('closed')
  asking ??= guard.requestClose(scope).finally(() => (asking = undefined))
  return asking
}

async function navigateAgreed(router: Router, target: RouteLocationRaw, replace: boolean) {
  const path = router.resolve(target).fullPath
  agreed.set(path, (agreed.get(path) ?? 0) + 1)
  try {
    return !(await (replace ? router.replace(target) : router.push(target)))
  } finally {
    const left = (agreed.get(path) ?? 1) - 1
    if (left) agreed.set(path, left)
    else agreed.delete(path)
  }
}

/** Goes elsewhere from inside an editor; answers whether it happened. */
export async function navigateWithEditorConfirmation(router: Router, target: RouteLocationRaw, context: unknown) {
  const guard = top()
  if (!guard?.confirmNavigation) return !(await router.push(target))
  if (!(await guard.confirmNavigation(context)) || top() !== guard) return false

  const before = markedState()
  const { href } = location
  const replace = before[marker] === guard.id
  if (replace) {
    const { [marker]: _, ...rest } = before
    history.replaceState(rest, '')
  }
  const happened = await navigateAgreed(router, target, replace)
  if (!happened) {
    guard.cancelNavigation?.()
    if (replace && top() === guard && location.href === href) history.replaceState(before, '')
  }
  return happened
}

export function installEditorCloseGuard(router: Router) {
  const refuseUnload = (event: BeforeUnloadEvent) => {
    if (hasDirtyEditor()) event.preventDefault()
  }
  window.addEventListener('beforeunload', refuseUnload)

  const stopBefore = router.beforeEach(async (to) => {
    if (!top() || agreed.has(to.fullPath)) return true
    // Closing the editor takes the place of this step: it leads to the page under it.
    await requestEditorClose('route')
    return false
  })
  const stopAfter = router.afterEach((to) => {
    const guard = top()
    // The editor has yet to follow the way that was agreed to, and must not ask again.
    if (!guard || agreed.has(to.fullPath)) return
    void nextTick(() => {
      if (top() === guard) guard.cancelNavigation?.()
    })
  })
  return () => {
    window.removeEventListener('beforeunload', refuseUnload)
    stopBefore()
    stopAfter()
  }
}

/** Lets the window's "back" gesture close an editor instead of leaving the page under it. */
export function pushEditorHistoryEntry(id: string) {
  const push = () => history.pushState({ ...markedState(), [marker]: id }, '')
  let active = true
  push()
  const onBack = async () => {
    if (!active || top()?.id !== id || markedState()[marker] === id) return
    if ((await requestEditorClose('route')) === 'cancelled' && active) push()
  }
  window.addEventListener('popstate', onBack)
  return ({ removeEntry = true } = {}) => {
    active = false
    window.removeEventListener('popstate', onBack)
    if (removeEntry && markedState()[marker] === id) history.back()
  }
}
