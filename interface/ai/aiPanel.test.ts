// @vitest-environment happy-dom
import { nextTick, reactive } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AiRequest } from '@/native/bridge'
import { aiActions, type AiAction } from './actions'
import { createAiPanel, type AiPanelStore } from './aiPanel'
import type { AiOperation, Integration } from './types'

const each = <T>(value: T) => Object.fromEntries(aiActions.map((action) => [action, value]))
const target = { workspace_id: 'W', card_id: 'C', deck_id: 'D', logical_card_id: 'C', root_deck_id: 'D' }
const operation = (id: string, more: Partial<AiOperation> = {}): AiOperation => ({
  id,
  type: 'suggest_recall_questions',
  status: 'running',
  created_at: '2026-01-01T00:00:00Z',
  workspace_id: 'W',
  actor_user_id: 'U',
  section: 'library',
  target,
  ...more,
})

/** A server that does what each test needs of it. */
let answers: Record<string, (request: AiRequest) => unknown>
let sent: string[]
let toasts: string[]
let panel: AiPanelStore
const session = reactive({ online: true, writable: true })

const availability = () => ({
  ready: true,
  effective: true,
  target,
  history_target: target,
  allowed_actions: aiActions,
  permissions: { generate: true, target: true, history: true },
  workspace_allowance: { available: 10, prices: each(1), price_version: '1' },
  estimated_prices: each(1),
})

beforeEach(() => {
  localStorage.clear()
  Object.assign(session, { online: true, writable: true })
  sent = []
  toasts = []
  answers = {
    'GET /ai/availability': () => ({ data: availability() }),
    'GET /ai/operations': () => ({ data: [], meta: { current_page: 1, last_page: 1, total: 0, anchor_id: null } }),
    'POST /ai/request-key': () => ({ data: { key: 'K', expires_at: '2999-01-01T00:00:00Z' } }),
  }
})
afterEach(() => panel.end())

function open(more: Partial<Integration> = {}) {
  panel = createAiPanel(
    {
      userId: 'U',
      workspaceId: 'W',
      isAdmin: false,
      get online() {
        return session.online
      },
      get writable() {
        return session.writable
      },
      send: async <T>(request: AiRequest) => {
        const name = `${request.method} ${request.path}`
        sent.push(name)
        if (!answers[name]) throw Object.assign(new Error('offline'), { code: 'network' })
        return answers[name](request) as T
      },
    },
    { notify: (text) => void toasts.push(text) },
  )
  const integration: Integration = {
    key: 'editor:C',
    section: 'library',
    title: '',
    target: { workspace_id: 'W', card_id: 'C', deck_id: 'D' },
    actionContext: { kind: 'card' },
    contentIdentity: 'same',
    snapshot: () => ({ version: 6, recall_items: [] }),
  }
  // A spread would read what changes later.
  return panel.activate(Object.defineProperties(integration, Object.getOwnPropertyDescriptors(more)))
}
const start = (action: AiAction = 'suggest_recall_questions', confirm = async () => true) =>
  panel.start(action, {}, confirm)
const count = (name: string) => sent.filter((each) => each === name).length

test('an unconfirmed start holds the others back until the server tells what became of it', async () => {
  await open()
  await start()
  expect(toasts).toContain('Не удалось подтвердить запуск. Повторите запрос с тем же ключом.')
  expect(await start()).toBe('Подтвердите отправку предыдущего запроса.')

  answers['POST /ai/recover'] = () => ({
    data: operation('1'),
    request_decision: { key: 'another', state: 'accepted' },
  })
  await panel.retryStart()
  expect(panel.startUnconfirmed).toBe(true)
  answers['POST /ai/recover'] = () => ({ data: operation('1'), request_decision: { key: 'K', state: 'accepted' } })
  await panel.retryStart()
  expect(panel.startUnconfirmed).toBe(false)
  expect(panel.currentOperations.map(({ id }) => id)).toEqual(['1'])
  expect(count('POST /ai/operations')).toBe(1)
})

test('a start that nobody remembers and that has expired blocks nothing', async () => {
  answers['POST /ai/request-key'] = () => ({ data: { key: 'K', expires_at: '2020-01-01T00:00:00Z' } })
  await open()
  await start()
  answers['POST /ai/recover'] = () => ({ data: { key: 'K', state: 'unknown' } })
  await panel.retryStart()
  expect(toasts.at(-1)).toContain('Срок восстановления истёк')
  expect(panel.startUnconfirmed).toBe(false)
  expect(count('POST /ai/operations')).toBe(1)
})

test.each([
  ['ai_price_changed', 422, 'Цена действия обновилась. Проверьте новую цену перед запуском.'],
  [undefined, 413, 'Содержимое превышает технический предел размера входа.'],
])('a refusal is told and leaves nothing behind: %s', async (code, status, text) => {
  answers['POST /ai/operations'] = () => {
    const data = code && { code, request_decision: { key: 'K', state: 'rejected', reason: code } }
    throw Object.assign(new Error(), { status, data })
  }
  await open()
  await start()
  expect(toasts).toEqual([text])
  expect(panel.startUnconfirmed).toBe(false)
  expect(Object.keys(localStorage).filter((key) => key.includes('pending'))).toEqual([])
})

test('without a server an action waits as a draft and starts later', async () => {
  session.online = false
  await open()
  await start()
  expect(sent).toEqual([])
  expect(panel.offlineDraft?.action).toBe('suggest_recall_questions')

  answers['POST /ai/operations'] = () => ({ data: operation('1'), request_decision: { key: 'K', state: 'accepted' } })
  session.online = true
  await nextTick()
  await vi.waitFor(() => expect(panel.launchUnavailable('suggest_recall_questions')).toBe(''))
  await panel.runDraft(async () => true)
  expect(panel.currentOperations).toHaveLength(1)
  expect(panel.offlineDraft).toBeNull()
})

test('a full card asks before more questions are made for it', async () => {
  const bodies: any[] = []
  answers['POST /ai/operations'] = ({ body }) => {
    bodies.push(body)
    return { data: operation('1'), request_decision: { key: 'K', state: 'accepted' } }
  }
  await open({ snapshot: () => ({ version: 6, recall_items: [1, 2, 3] }) })
  await start('suggest_recall_questions', async () => false)
  expect(bodies).toEqual([])
  await start()
  expect(bodies[0].parameters.confirm_full_capacity).toBe(true)
})

test.each([160, 161])('a term has at most 160 characters: %i', async (length) => {
  const selection = '🌍'.repeat(length)
  await open({ actionContext: { kind: 'selection', nodeType: 'text' }, describeTarget: () => ({ selection }) })
  const refused = await start('explain_term')
  expect(refused).toBe(length > 160 ? 'Выделите термин или словосочетание длиной до 160 символов' : undefined)
})

test('answers about a deleted card keep nothing that could be applied', async () => {
  const suggestions = [{ id: 's', payload: { prompt: 'Что?' } }]
  const done = operation('1', {
    status: 'completed',
    outcome: 'success',
    result: {},
    result_available: true,
    suggestions,
  })
  answers['GET /ai/operations'] = () => ({
    data: [done],
    meta: { current_page: 1, last_page: 1, total: 1, anchor_id: '1' },
  })
  await open()
  await vi.waitFor(() => expect(panel.candidatesFor(panel.operations[0]!)).toHaveLength(1))
  answers['GET /ai/availability'] = () => {
    throw Object.assign(new Error(), { status: 404 })
  }
  await panel.refresh()
  expect(panel.availabilityError).toBe('Карточка удалена. Применение недоступно')
  expect(panel.operations[0]).toMatchObject({ suggestions: [], content_unavailable_reason: 'target_unavailable' })

  answers['GET /ai/availability'] = () => ({ data: availability() })
  answers['GET /ai/operations/1'] = () => ({ data: done })
  await panel.refresh()
  await vi.waitFor(() => expect(panel.candidatesFor(panel.operations[0]!)).toHaveLength(1))
})

test('a damaged answer fails alone, with as much of it as can be read', async () => {
  const finished = { status: 'completed', outcome: 'success', result: {}, result_available: true } as const
  answers['GET /ai/operations'] = () => ({
    data: [
      null,
      { id: '1' },
      { ...operation('2', finished), target: 'D', result: 'x', suggestions: [null, { id: 's', payload: 7 }, 'x'] },
      operation('3', { ...finished, suggestions: [{ id: 't', payload: { prompt: 'Что?' } }] }),
    ],
    meta: { current_page: 1, last_page: 1, total: 4, anchor_id: '3' },
  })
  await open()
  await vi.waitFor(() => expect(panel.operations.map(({ id }) => id)).toEqual(['3', '2']))
  expect(panel.operations.map((each) => panel.candidatesFor(each).length)).toEqual([1, 0])
})

test('a card that changed meanwhile takes no answer', async () => {
  const apply = vi.fn(async () => true)
  answers['POST /ai/operations'] = () => ({ data: operation('1'), request_decision: { key: 'K', state: 'accepted' } })
  const suggestions = [{ id: 's', payload: { prompt: 'Что?' } }]
  const done = operation('1', {
    status: 'completed',
    outcome: 'success',
    result: {},
    result_available: true,
    suggestions,
  })
  answers['GET /ai/operations/1'] = () => ({ data: done })
  const card = reactive({ identity: 'before' })
  await open({
    apply,
    get contentIdentity() {
      return card.identity
    },
  })
  await start()
  await panel.reloadOperation('1')
  const [finished] = panel.operations
  card.identity = 'after'
  await panel.apply(finished!.suggestions!, undefined, finished)
  expect(toasts.at(-1)).toContain('Исходная редакция карточки изменилась')
  card.identity = 'before'
  await panel.apply(finished!.suggestions!, undefined, finished)
  expect(apply).toHaveBeenCalledOnce()
})
