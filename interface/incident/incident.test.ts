import { beforeEach, expect, test, vi } from 'vitest'
import { HttpError } from '@/shared/errors'
import { ownFrames } from './build'
import { classifyError } from './classify'
import { listDrafts, saveDraft } from './drafts'
import { fitIncidentReport, isIncidentReport, type IncidentEvent, type IncidentReport } from './report'
import { setIncidentAccount, startIncidentEvent, trailSnapshot } from './trail'
import samples from '../../tests/incident/reports.json'

const report = (more: Partial<IncidentReport> = {}): IncidentReport => ({
  platform: 'linux',
  version: 2,
  incidentId: '6f1c0f6e-2d53-4c8b-9a3e-1d2f3a4b5c6d',
  occurredAt: '2026-12-25T10:00:00.000Z',
  kind: 'manual',
  network: 'online',
  ...more,
})
const event = (ageMs: number, more: Partial<IncidentEvent> = {}): IncidentEvent => ({
  screen: 'library',
  phase: 'navigate',
  result: 'ok',
  ageMs,
  ...more,
})

beforeEach(() => localStorage.clear())

// The native half's tests read the same samples: it must accept what the interface builds.
test.each(samples.cases)('a report with $name', ({ change, valid }) =>
  expect(isIncidentReport({ ...samples.base, ...change })).toBe(valid),
)
test('a comment is measured in characters', () => {
  expect(isIncidentReport(report({ comment: '😀'.repeat(1000) }))).toBe(true)
  expect(isIncidentReport(report({ comment: 'я'.repeat(1001) }))).toBe(false)
})

test('a report over the limit loses its oldest events first and never the comment', () => {
  const events = Array.from({ length: 12 }, (_, index) =>
    event(300_000 - index, {
      operation: 'sync',
      code: 'unexpected_error',
      requestId: 'a'.repeat(32),
      durationMs: 2147483647,
    }),
  )
  const comment = '😀'.repeat(1000)
  const fitted = fitIncidentReport(report({ events }), comment)!
  expect(new TextEncoder().encode(JSON.stringify(fitted)).length).toBeLessThanOrEqual(8192)
  expect(fitted.comment).toBe(comment)
  expect(fitted.events).toEqual(events.slice(-fitted.events!.length))
  expect(events).toHaveLength(12)
})

test.each<[string, unknown, object]>([
  [
    'a server status',
    new HttpError('GET', '/', 503, null, 'r'),
    { code: 'http_error', httpStatus: 503, requestId: 'r' },
  ],
  ['a version the server refuses', { status: 426 }, { code: 'version_incompatible', httpStatus: 426 }],
  [
    'the cause of an error',
    new Error('a', { cause: new Error('b', { cause: { code: 'local_no_space' } }) }),
    { code: 'no_space' },
  ],
  ['a full storage', new DOMException('', 'QuotaExceededError'), { code: 'storage_unavailable' }],
  ['a plain text', 'сбой', { code: 'unexpected_error' }],
])('the class of %s', (_, error, expected) => expect(classifyError(error)).toEqual(expected))

test('only the places in our own loaded modules are told', () => {
  const own = 'app://localhost/assets/index-Ab12Cd34.js'
  const stack = `f@${own}:3:14\ng@https://elsewhere/assets/index-Ab12Cd34.js:1:1\nh@${own}?x:1:1\nk@app://localhost/assets/late-Ab12Cd34.js:1:1`
  expect(ownFrames(stack, 'app://localhost/index.html', new Set([own, `${own}?x`]))).toEqual([
    { module: 'index-Ab12Cd34.js', line: 3, column: 14 },
  ])
})

test('the trail keeps the last steps of one account', () => {
  setIncidentAccount('a')
  const late = startIncidentEvent({ operation: 'sync', phase: 'request' })
  for (let index = 0; index < 20; index += 1) startIncidentEvent({ operation: 'card_save', phase: 'apply' })('ok')
  const { events } = trailSnapshot()
  expect(events).toHaveLength(12)
  expect(isIncidentReport(report({ events }))).toBe(true)

  setIncidentAccount('b')
  late('failed')
  expect(trailSnapshot().events).toEqual([])
})

test('a draft belongs to its account and lasts a week', () => {
  vi.useFakeTimers({ now: Date.parse('2026-12-25T10:00:00Z') })
  expect(saveDraft(undefined, report())).toBe(false)
  expect(saveDraft('a', report())).toBe(true)
  expect(saveDraft(null, report())).toBe(false)
  expect(saveDraft(null, report({ incidentId: crypto.randomUUID() }))).toBe(true)
  expect([listDrafts('a').length, listDrafts('b').length, listDrafts(null).length]).toEqual([1, 0, 1])
  vi.advanceTimersByTime(604_800_000)
  expect(listDrafts('a')).toEqual([])
  expect(localStorage.length).toBe(0)
  vi.useRealTimers()
})
