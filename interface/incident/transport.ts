import type { InjectionKey } from 'vue'
import type { IncidentReport } from './report'

/** How this window knows its build and state, and gets a report out. */
export interface IncidentTransport {
  platform: 'linux' | 'web'
  origin(): Promise<unknown> | unknown
  diagnostics(): Promise<unknown> | unknown
  /** Answers the number of the report. */
  send(report: IncidentReport): Promise<string>
  save?(report: IncidentReport): Promise<unknown>
}

export const incidentTransportKey = 'incidentTransport' as unknown as InjectionKey<IncidentTransport>

let provider: (() => Record<string, unknown>) | undefined

/** The storage and synchronisation state for reports, as its owner on the screen knows it. */
export function provideIncidentState(state: () => Record<string, unknown>) {
  provider = state
  return () => {
    if (provider === state) provider = undefined
  }
}

export const incidentState = () => provider?.()
