import type { QuestionContext } from '@/document/types'

/** What a question is about. Anything unclear means the whole card. */
export function normalContext(value: unknown): QuestionContext {
  const context = (typeof value === 'object' && value !== null ? value : {}) as Record<string, unknown>
  const id = (own: string) => [context[own], context.ref].find((each) => typeof each === 'string' && each !== '')
  const nodeId = context.kind === 'node' && id('nodeId')
  if (nodeId) return { kind: 'node', nodeId: nodeId as string }
  const groupId = context.kind === 'group' && id('groupId')
  if (groupId) return { kind: 'group', groupId: groupId as string }
  return { kind: 'card' }
}
