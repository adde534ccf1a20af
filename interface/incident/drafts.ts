import { fitsIncidentLimit, isIncidentReport, type IncidentReport } from './report'

const prefix = 'sorvela:incident-report:draft:'
/** Where an earlier version of the application kept its one report. */
const earlierKey = 'sorvela:incident-report:v1'
const keptMs = 604_800_000

export interface IncidentDraft {
  owner: string
  savedAt: number
  report: IncidentReport
}

const isRecent = (time: unknown): time is number =>
  typeof time === 'number' && Number.isFinite(time) && time <= Date.now() && Date.now() - time < keptMs

function readStored(key: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null')
  } catch {
    return undefined
  }
}

function remove(key: string) {
  try {
    localStorage.removeItem(key)
    return true
  } catch {
    return false
  }
}

function readDraft(id: string): IncidentDraft | undefined {
  const key = prefix + id
  const draft = readStored(key) as Partial<IncidentDraft> | null | undefined
  if (draft === null) return undefined
  const valid =
    draft !== undefined &&
    typeof draft === 'object' &&
    typeof draft.owner === 'string' &&
    isRecent(draft.savedAt) &&
    isIncidentReport(draft.report) &&
    draft.report.incidentId === id &&
    fitsIncidentLimit(draft.report)
  if (valid) return draft as IncidentDraft
  remove(key)
  return undefined
}

/** As drafts name their owner: an account's key, or nothing for the library without an account. */
const ownerName = (account: string | null) => account ?? ''

/** The drafts of one account, newest first. */
export function listDrafts(account: string | null | undefined): IncidentDraft[] {
  if (account === undefined) return []
  const owner = ownerName(account)
  let keys: string[] = []
  try {
    keys = Array.from({ length: localStorage.length }, (_, index) => localStorage.key(index) ?? '')
  } catch {
    return []
  }
  return keys
    .filter((key) => key.startsWith(prefix))
    .map((key) => readDraft(key.slice(prefix.length)))
    .filter((draft) => draft?.owner === owner)
    .sort((a, b) => b!.savedAt - a!.savedAt) as IncidentDraft[]
}

/** Answers whether the report is now kept for this account. */
export function saveDraft(account: string | null | undefined, report: IncidentReport, savedAt = Date.now()): boolean {
  if (account === undefined) return false
  const owner = ownerName(account)
  const existing = readDraft(report.incidentId)
  if (existing) return existing.owner === owner
  try {
    localStorage.setItem(prefix + report.incidentId, JSON.stringify({ owner, savedAt, report }))
    return true
  } catch {
    return false
  }
}

export const removeDraft = (id: string) => remove(prefix + id)

export function readEarlierReport(): IncidentReport | undefined {
  const report = readStored(earlierKey) as IncidentReport | null | undefined
  if (report === null) return undefined
  if (report && typeof report === 'object') {
    delete report.comment
    if (report.kind === 'bootstrap_error') return undefined
    if (isIncidentReport(report) && report.version === 1 && isRecent(Date.parse(report.occurredAt))) return report
  }
  remove(earlierKey)
  return undefined
}

export const removeEarlierReport = () => remove(earlierKey)
