import { watch } from 'vue'
import type { RouteLocationNormalizedLoaded } from 'vue-router'
import type { PresentedError } from '@/shared/errorPresenter'
import type { useUiStore } from '@/shared/ui'
import { buildIncidentReport } from './build'
import { classifyError, incidentFailureText } from './classify'
import { incidentDialog, type ReportRequest } from './dialog'
import { accountUnchanged, incidentAccount } from './trail'
import type { IncidentTransport } from './transport'

const askToReport = 'Будем благодарны, если вы сообщите нам об ошибке. Это поможет нам её исправить.'
const askAfterRetry =
  'Если ошибка повторится, будем благодарны, если вы сообщите нам о ней. Это поможет нам её исправить.'
const offline = 'Нет подключения к интернету. Отчёт можно сохранить в файл.'
const toastMs = 10_000

/** Turns the error blocks of the screens into toasts, which lead to the incident dialog. */
export function createErrorPresenter(
  transport: IncidentTransport,
  route: RouteLocationNormalizedLoaded,
  ui: ReturnType<typeof useUiStore>,
) {
  let toast: { signature: string; owner: ReportRequest } | undefined

  const isCurrent = (request: ReportRequest) => request.isCurrent?.() ?? true
  const isShown = () => toast !== undefined && ui.toastOpen && ui.toastAction?.label === 'Подробнее'
  function hideToast() {
    if (isShown()) ui.hideToast()
    toast = undefined
  }

  watch([() => route.path, incidentAccount], () => {
    hideToast()
    const open = incidentDialog.value as ReportRequest | undefined
    if (open?.isCurrent && !open.isCurrent()) incidentDialog.value = undefined
  })

  return function present(presented: PresentedError): () => void {
    const { error, retry } = presented
    const path = route.path
    const sameAccount = accountUnchanged()
    const classification = classifyError(error)
    const request: ReportRequest = {
      // At once, while the trail still ends with what went wrong.
      report: buildIncidentReport(transport, 'application_error', error, {
        screen: typeof route.name === 'string' ? route.name : undefined,
        ...classification,
      }),
      title: presented.title,
      failure: presented.message || incidentFailureText(classification, error),
      message: navigator.onLine === false ? offline : retry ? askAfterRetry : askToReport,
      retry,
      isCurrent: () => sameAccount() && route.path === path && presented.isCurrent(),
    }

    const signature = JSON.stringify([path, presented.title, classification])
    if (!(isShown() && toast?.signature === signature)) {
      toast = { signature, owner: request }
      ui.showToast(presented.title, 'error', toastMs, {
        label: 'Подробнее',
        run: () => {
          const open = incidentDialog.value as ReportRequest | undefined
          if (isCurrent(request) && !(open && isCurrent(open))) incidentDialog.value = request
        },
      })
    }
    return () => {
      if (toast?.owner === request) hideToast()
    }
  }
}
