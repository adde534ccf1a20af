import type { AiRequest } from '@/native/bridge'
import { isRecord, listOf, recordOf } from './foreign'
import { readOperation } from './operations'
import type { Admission, AiOperation, AiTarget, Availability, LinkContext, RequestDecision, Snapshot } from './types'

export type SendAi = <T>(request: AiRequest, signal?: AbortSignal) => Promise<T>

/** The body of a start, exactly as it is kept and repeated until the server has confirmed it. */
export interface StartBody {
  type: AiOperation['type']
  target: AiTarget
  parameters: Record<string, unknown>
  link_context?: LinkContext
  snapshot?: Snapshot
  quote?: unknown
  idempotency_key?: string
}

interface HistoryMeta {
  current_page: number
  last_page: number
  total: number
  anchor_id: string | null
}

const requestTargetKeys = [
  'kind',
  'workspace_id',
  'card_id',
  'deck_id',
  'draft_id',
  'node_id',
  'scope',
  'route_id',
  'section_id',
] as const

const present = <T extends object>(value: T): T =>
  Object.fromEntries(Object.entries(value).filter(([, member]) => member !== null && member !== undefined)) as T

/** What a request says of its target; the server knows the rest. */
export const pruneTarget = (target: AiTarget): AiTarget =>
  present(Object.fromEntries(requestTargetKeys.map((key) => [key, target[key]])))

const contextOf = ({ deck_id, scope, draft_id }: LinkContext): LinkContext => present({ deck_id, scope, draft_id })

/** Answers come bare or as the `data` of an object. */
const dataOf = <T>(answer: unknown): T => (isRecord(answer) && 'data' in answer ? answer.data : answer) as T

const named = (name: string, members: object) =>
  Object.fromEntries(Object.entries(members).map(([key, value]) => [`${name}[${key}]`, value]))

const operationPath = (id: string, action = '') => `/ai/operations/${encodeURIComponent(id)}${action}`

/** Every request that the assistant sends. */
export class AiClient {
  constructor(private readonly send: SendAi) {}

  private get = (path: string, params?: Record<string, unknown>, signal?: AbortSignal) =>
    this.send<unknown>({ method: 'GET', path, params }, signal)
  private post = <T>(path: string, body?: unknown, signal?: AbortSignal) =>
    this.send<T>({ method: 'POST', path, body }, signal)

  async availability(
    section: string,
    target: AiTarget,
    linkContext?: LinkContext,
    snapshot?: Snapshot,
    signal?: AbortSignal,
  ): Promise<Availability> {
    const pruned = pruneTarget(target)
    const context = linkContext && contextOf(linkContext)
    if (context && snapshot) {
      const body = { section, target: pruned, link_context: context, snapshot }
      return dataOf(await this.post('/ai/availability', body, signal))
    }
    const params = { section, ...named('target', pruned), ...named('link_context', context ?? {}) }
    return dataOf(await this.get('/ai/availability', params, signal))
  }

  requestKey = async (workspace: string) =>
    dataOf<{ key: string; expires_at: string }>(await this.post('/ai/request-key', { workspace_id: workspace }))

  start = async (body: StartBody) => decided(await this.post('/ai/operations', body))

  recover = async (workspace: string, key: string) =>
    decided(await this.post('/ai/recover', { workspace_id: workspace, idempotency_key: key }))

  active = (workspace: string, after?: string | null) =>
    this.page<{ admission?: Admission | null; after?: string | null } | undefined>({
      active: true,
      workspace_id: workspace,
      after,
    })

  /** Undefined when nobody can read it. */
  show = async (id: string) => readOperation(dataOf(await this.get(operationPath(id))))

  list = (params: Record<string, unknown>) => this.page<HistoryMeta>(params)

  private async page<Meta>(params: Record<string, unknown>) {
    const { data, meta } = recordOf(await this.get('/ai/operations', params))
    return { data: listOf(data).flatMap((each) => readOperation(each) ?? []), meta: meta as Meta }
  }

  cancel = async (id: string) => readOperation(dataOf(await this.post(operationPath(id, '/cancel'))))

  removeFromHistory = (id: string) =>
    this.send<unknown>({ method: 'DELETE', path: operationPath(id, '/history') }) as Promise<void>

  discardLayout = (id: string) => this.post(operationPath(id, '/discard-layout'))

  saveLayoutPreview = (id: string, document: unknown, image: string, sourceImage: string, structure: unknown) =>
    this.post<{ status: string }>(operationPath(id, '/layout-preview'), {
      document,
      image,
      source_image: sourceImage,
      structure,
    })

  confirmLayout = (id: string) => this.post(operationPath(id, '/confirm-layout'))

  checkCardLinks = async (id: string, linkContext: LinkContext, candidates: string[]) =>
    dataOf<{ candidates: { id: string; available: boolean; reason?: string | null }[] }>(
      await this.post(operationPath(id, '/check-card-links'), {
        link_context: contextOf(linkContext),
        candidate_ids: candidates,
      }),
    )
}

/** An operation with the decision about its key, or the decision alone. */
export type StartAnswer = (RequestDecision & { id?: undefined }) | (AiOperation & { state?: undefined })

function decided(answer: unknown): StartAnswer {
  const data = dataOf<StartAnswer>(answer)
  if (data.state) return data
  const operation = readOperation(data)
  if (!operation) throw new Error('Сервер прислал повреждённый ответ.')
  const { request_decision: decision } = recordOf(answer)
  return { ...operation, ...(isRecord(decision) && { request_decision: decision }) } as StartAnswer
}
