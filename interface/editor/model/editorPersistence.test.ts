import { expect, it, vi } from 'vitest'
import type { CardBundle } from '@/document/types'
import type { CardSnapshot, CommitOptions } from '@/material/types'
import { trailSnapshot } from '@/incident/trail'
import { imageBlock, localImage, testCard } from '../testCards'
import { createEditorPersistence } from './editorPersistence'

function persistence(bundle: CardBundle) {
  let revision = 0
  const commitCard = vi.fn(async (sent: CardBundle, _options: CommitOptions) => {
    const stored = { ...sent, assets: sent.assets.map(({ file: _file, ...asset }) => ({ ...asset, source: 'api' })) }
    return { localRevision: ++revision, bundle: stored } as CardSnapshot
  })
  const options = { gateway: { commitCard }, createOnSave: true, localRevision: 0, recoveredDraft: false }
  return { editor: createEditorPersistence(bundle, options), commitCard }
}

it('creates once, then updates, and repeats a failed save as the same operation', async () => {
  const card = testCard()
  const { editor, commitCard } = persistence(card)
  commitCard.mockRejectedValueOnce(new Error('offline'))
  await expect(editor.saveCardBundle(card)).rejects.toThrow('offline')
  await editor.saveCardBundle(card)
  await editor.saveCardBundle({ ...card, title: 'Другое' })
  const [failed, repeated, next] = commitCard.mock.calls.map(([, options]) => options)
  expect(repeated).toEqual(failed)
  expect(next).toMatchObject({ create: false, expectedLocalRevision: 1 })
  expect(next!.operationId).not.toBe(failed!.operationId)
  const steps = trailSnapshot().events.filter(({ operation }) => operation === 'card_save')
  expect(steps.map(({ result }) => result)).toEqual(['started', 'failed', 'started', 'ok', 'started', 'ok'])
})

it('sends an image again that undo brings back after a save without it', async () => {
  const card = testCard([imageBlock('i', 'asset')], { assets: [localImage('asset')] })
  const { editor, commitCard } = persistence(card)
  const saved = await editor.saveCardBundle(card)
  await editor.saveCardBundle({ ...saved, assets: [], document: { ...saved.document, nodes: [] } })
  await editor.saveCardBundle(saved)
  const sources = commitCard.mock.calls.map(([sent]) => sent.assets.map((asset) => [asset.source, !!asset.file]))
  expect(sources).toEqual([[['local', true]], [], [['local', true]]])
})
