import type { InjectionKey } from 'vue'

/** What an error block on a screen hands to the window, which offers the user to report it. */
export interface PresentedError {
  title: string
  message?: string
  error: unknown
  retry?: { label: string; run: () => void }
  /** Whether the block still shows this error. */
  isCurrent: () => boolean
}

/** Answers a function that withdraws the error. */
export const errorPresenterKey: InjectionKey<(request: PresentedError) => () => void> = Symbol('error presenter')
