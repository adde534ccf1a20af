import type { ShallowRef } from 'vue'
import type { ToastAction, ToastType } from '@/shared/ui'
import type { AiClient, SendAi } from './client'
import { recordOf } from './foreign'
import type { AiStorage } from './storage'
import type { Integration } from './types'

/** The account for which the assistant works. The getters are reactive. */
export interface AiSession {
  userId: string
  workspaceId: string
  readonly online: boolean
  /** Whether it may change materials. */
  readonly writable: boolean
  readonly isAdmin: boolean
  send: SendAi
}

export type Notify = (text: string, type: ToastType, duration?: number, action?: ToastAction) => void

/** What the parts of the panel's store share. */
export interface Core {
  session: AiSession
  client: AiClient
  storage: AiStorage
  integration: ShallowRef<Integration | undefined>
  notify: Notify
  now: () => number
  /** False once another profile took over: answers that arrive later are dropped. */
  alive: () => boolean
  /** Whether the server is asked without the user asking for it. */
  follows: () => boolean
}

export const hasTarget = (integration: Integration | undefined) =>
  !!integration &&
  (!!integration.snapshot || integration.target.kind === 'deck' || integration.target.kind === 'section')

export const statusOf = (failure: unknown) => recordOf(failure).status

/** One run for each key at a time; whoever asks meanwhile gets the same answer. */
export function onePerKey<T>() {
  const running = new Map<string, Promise<T>>()
  return (key: string, work: () => Promise<T>): Promise<T> => {
    const known = running.get(key)
    if (known) return known
    const run = work().finally(() => running.delete(key))
    running.set(key, run)
    return run
  }
}
