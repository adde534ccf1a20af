import { shallowRef, watch, type App, type ComponentPublicInstance } from 'vue'
import { buildIncidentReport } from './build'
import { classifyError, incidentFailureText } from './classify'
import type { IncidentContext, IncidentKind, IncidentReport } from './report'
import { incidentAccount } from './trail'
import type { IncidentTransport } from './transport'

export interface ReportRequest {
  report: Promise<IncidentReport | null>
  title?: string
  message?: string
  failure?: string
  retry?: { label: string; run: () => void }
  isCurrent?: () => boolean
}
export type IncidentDialogRequest = ReportRequest | { showDrafts: true }

/** What the one incident dialog of the window shows. */
export const incidentDialog = shallowRef<IncidentDialogRequest>()

// A report never mixes two accounts.
watch(
  incidentAccount,
  (_, before) => {
    if (before !== undefined) incidentDialog.value = undefined
  },
  { flush: 'sync' },
)

export function openIncidentReport(
  transport: IncidentTransport,
  kind: IncidentKind = 'manual',
  error?: unknown,
  context?: IncidentContext,
) {
  if (incidentDialog.value) return
  if (kind !== 'application_error') {
    incidentDialog.value = { report: buildIncidentReport(transport, kind, error, context) }
    return
  }
  const classification = context ?? classifyError(error)
  incidentDialog.value = {
    report: buildIncidentReport(transport, kind, error, classification),
    title: 'Ошибка приложения',
    message: 'Будем благодарны, если вы сообщите нам об ошибке. Это поможет нам её исправить.',
    failure: incidentFailureText(classification, error),
  }
}

// Where a component can break so that a part of the screen is missing. Release builds of the framework name the
// place by a link that ends in its number.
const breakingPlaces =
  /^(setup function|render function|async component loader|component update)$|#runtime-(0|1|13|15)$/
export const breaksScreen = (place: string) => breakingPlaces.test(place)

export function installIncidentErrorHandler(application: App, transport: IncidentTransport) {
  const reported = new Set<unknown>()
  const earlier = application.config.errorHandler
  application.config.errorHandler = (error, instance, info) => {
    if (breaksScreen(info)) {
      const component = (instance as ComponentPublicInstance | null)?.$?.type ?? application
      if (!reported.has(component)) {
        reported.add(component)
        openIncidentReport(transport, 'application_error', error)
      }
    }
    if (earlier) earlier(error, instance, info)
    else console.error(error)
  }
}
