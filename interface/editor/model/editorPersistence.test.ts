import { expect, it, vi } from 'vitest'
import type { CardBundle } from '@/document/types'
import type { CardSnapshot, CommitOptions } from '@/material/types'
import { trailSnapshot } from '@/incident/trail'
import { imageBlock, localImage, sampleCard } from '../sampleCards'
import { createEditorPersistence } from './editorPersistence'

function persistence(bundle: CardBundle) {
  let revision = 0
  const commitCard = vi.fn(async (sent: CardBundle, _options: CommitOptions) => {
    const stored = { ...sent, assets: sent.assets.map(({ file: _file, ...asset }) => ({ ...asset, source: 'api' })) }
    return { localRevision: ++revision, bundle: stored } as CardSnapshot
  })
  const getCard = vi.fn<(id: string) => Promise<CardSnapshot>>()
  let ids = 0
  const gateway = { commitCard, getCard, newCardId: () => `new${++ids}`, remainingDeck: async () => 'other' }
  const options = { gateway, createOnSave: true, localRevision: 0, recoveredDraft: false }
  return { editor: createEditorPersistence(bundle, options), commitCard, getCard }
}

it('creates once, then updates, and repeats a failed save as the same operation', async () => {
  const card = sampleCard()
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
  const card = sampleCard([imageBlock('i', 'asset')], { assets: [localImage('asset')] })
  const { editor, commitCard } = persistence(card)
  const saved = await editor.saveCardBundle(card)
  await editor.saveCardBundle({ ...saved, assets: [], document: { ...saved.document, nodes: [] } })
  await editor.saveCardBundle(saved)
  const sources = commitCard.mock.calls.map(([sent]) => sent.assets.map((asset) => [asset.source, !!asset.file]))
  expect(sources).toEqual([[['local', true]], [], [['local', true]]])
})

it('puts the work on top of a version saved elsewhere, and makes a deleted card anew', async () => {
  const recall = { id: 'question', prompt: 'Где?', answer: 'Здесь', context: { kind: 'card' as const } }
  const card = sampleCard([imageBlock('i', 'asset')], { assets: [localImage('asset')], recallItems: [recall] })
  const { editor, commitCard, getCard } = persistence(card)
  const saved = await editor.saveCardBundle(card)
  getCard.mockResolvedValueOnce({ localRevision: 7, bundle: { ...saved, assets: [] } } as unknown as CardSnapshot)
  await editor.catchUp('')
  await editor.saveCardBundle(saved)
  const [over, options] = commitCard.mock.lastCall!
  expect(options).toMatchObject({ create: false, expectedLocalRevision: 7 })
  expect([over.id, over.recallItems[0]!.id, over.assets[0]!.source]).toEqual([card.id, 'question', 'local'])

  getCard.mockRejectedValueOnce(new Error('gone', { cause: { code: 'local_missing' } }))
  await editor.catchUp('')
  const anew = await editor.saveCardBundle(saved)
  expect(commitCard.mock.lastCall![1]).toMatchObject({ create: true, expectedLocalRevision: 0 })
  const renewed = [anew.id, anew.recallItems[0]!.id]
  expect(renewed).toEqual(['new1', 'new2'])
  const undone = await editor.saveCardBundle(saved)
  expect([undone.id, undone.recallItems[0]!.id]).toEqual(renewed)
  expect([anew.deckId, undone.deckId]).toEqual(['other', 'other'])
})

it('saves on top of its own last save that came back from the server, but not of other work', async () => {
  const recall = { clientKey: 'key', prompt: 'Где?', answer: 'Здесь', context: { kind: 'card' as const } }
  const card = sampleCard([], { recallItems: [{ ...recall, id: 'ours' }] })
  const { editor, commitCard, getCard } = persistence(card)
  const saved = await editor.saveCardBundle(card)
  const refusal = new Error('conflict', { cause: { code: 'local_conflict' } })
  const returned = { ...saved, contentVersion: 9, recallItems: [{ ...recall, id: 'theirs' }] }

  commitCard.mockRejectedValueOnce(refusal)
  getCard.mockResolvedValueOnce({ localRevision: 5, bundle: returned } as CardSnapshot)
  await editor.saveCardBundle({ ...saved, title: 'Дальше' })
  const [sent, options] = commitCard.mock.lastCall!
  expect([sent.title, sent.recallItems[0]!.id, options.expectedLocalRevision]).toEqual(['Дальше', 'theirs', 5])

  commitCard.mockRejectedValueOnce(refusal)
  getCard.mockResolvedValueOnce({ localRevision: 8, bundle: { ...returned, title: 'Чужое' } } as CardSnapshot)
  await expect(editor.saveCardBundle(saved)).rejects.toThrow('conflict')
})
