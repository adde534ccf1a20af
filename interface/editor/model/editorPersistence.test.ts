import { expect, it, vi } from 'vitest'
import type { CardBundle } from '@/document/types'
import type { CardSnapshot, CommitOptions, EditorGateway } from '@/material/types'
import { trailSnapshot } from '@/incident/trail'
import { imageBlock, localImage, sampleCard } from '../sampleCards'
import { EditorHistory } from './editorHistory'
import { createEditorPersistence } from './editorPersistence'

function persistence(bundle: CardBundle) {
  let revision = 0
  const commitCard = vi.fn(async (sent: CardBundle, _options: CommitOptions) => {
    const stored = { ...sent, assets: sent.assets.map(({ file: _file, ...asset }) => ({ ...asset, source: 'api' })) }
    return { localRevision: ++revision, bundle: stored } as CardSnapshot
  })
  const getCard = vi.fn<(id: string) => Promise<CardSnapshot>>()
  const mergeCard = vi.fn<EditorGateway['mergeCard']>()
  let ids = 0
  const gateway = { commitCard, getCard, mergeCard, newCardId: () => `new${++ids}`, remainingDeck: async () => 'other' }
  const options = { gateway, createOnSave: true, base: bundle, localRevision: 0, recoveredDraft: false }
  return { editor: createEditorPersistence(bundle, options), commitCard, getCard, mergeCard }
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

const recall = { prompt: 'Где?', answer: 'Здесь', context: { kind: 'card' as const } }
const version = (localRevision: number, bundle: CardBundle) => ({ localRevision, bundle }) as CardSnapshot

/** An editor with a saved card and its history, whose next save meets another version. */
async function writing(card: CardBundle) {
  const library = persistence(card)
  const { editor, commitCard, getCard } = library
  const history: EditorHistory = new EditorHistory(card, {
    save: editor.saveCardBundle,
    catchUp: (overruled) =>
      editor.catchUp({ card: () => history.bundle, show: (merged) => history.startAnew(merged) }, overruled),
  })
  await history.saveNow()
  const meets = (newer: CardSnapshot | null) => {
    commitCard.mockRejectedValueOnce({ code: 'local_conflict' })
    if (newer) getCard.mockResolvedValueOnce(newer)
    else getCard.mockRejectedValueOnce({ code: 'local_missing' })
  }
  const retitle = (title: string) => history.commit((draft) => void (draft.title = title))
  return { ...library, history, meets, retitle, sent: () => commitCard.mock.lastCall! }
}

it('makes a deleted card anew once its author says so, under the same new ids in every undo copy', async () => {
  const card = sampleCard([imageBlock('i', 'asset')], {
    assets: [localImage('asset')],
    recallItems: [{ ...recall, id: 'question' }],
  })
  const { history, meets, retitle, sent } = await writing(card)
  retitle('Моя')
  meets(null)
  expect(await history.saveNow()).toBe(false)
  meets(null)
  await history.saveNow(history.collisions)
  const anew = { id: 'new1', deckId: 'other', recallItems: [{ id: 'new2' }] }
  expect(sent()).toMatchObject([
    { ...anew, assets: [{ source: 'local' }] },
    { create: true, expectedLocalRevision: 0 },
  ])
  history.undo()
  await history.saveNow()
  expect(sent()).toMatchObject([anew, { create: false }])
})

it('saves on top of its own last save that came back from the server, and keeps its undo steps', async () => {
  const question = { ...recall, clientKey: 'key' }
  const { history, meets, retitle, sent } = await writing(
    sampleCard([], { recallItems: [{ ...question, id: 'ours' }] }),
  )
  meets(version(5, { ...history.bundle, contentVersion: 9, recallItems: [{ ...question, id: 'theirs' }] }))
  retitle('Дальше')
  await history.saveNow()
  expect(sent()).toMatchObject([{ title: 'Дальше', recallItems: [{ id: 'theirs' }] }, { expectedLocalRevision: 5 }])
  expect(history.undo()).toBe(true)
})

it('saves a merged card in the deck it was moved to, with what was typed meanwhile and without a way back', async () => {
  const { history, meets, retitle, sent, mergeCard } = await writing(sampleCard())
  meets(version(5, { ...history.bundle, deckId: 'moved', description: 'Чужое' }))
  retitle('Моя')
  mergeCard.mockImplementation(async ({ written, newer }) => {
    retitle('Моя карточка')
    return { bundle: { ...newer, title: written.title }, parts: [] }
  })
  await history.saveNow()
  const merged = { title: 'Моя карточка', description: 'Чужое', deckId: 'moved' }
  expect(sent()).toMatchObject([merged, { expectedLocalRevision: 5 }])
  expect([history.isDirty, history.undo(), history.bundle]).toMatchObject([false, false, merged])
})

it('overrules only what the author was told of', async () => {
  const { history, meets, retitle, mergeCard } = await writing(sampleCard())
  const theirs = { ...history.bundle, title: 'Чужая' }
  retitle('Моя')
  const collide = (...kinds: string[]) => {
    meets(version(5, theirs))
    mergeCard.mockResolvedValueOnce({ bundle: history.bundle, parts: kinds.map((kind) => ({ kind })) })
    return history.saveNow(history.collisions)
  }
  expect(await collide('title')).toBe(false)
  expect(await collide('title', 'tags')).toBe(false)
  expect(await collide('title', 'tags')).toMatchObject({ title: 'Моя' })
})

it('leaves it to the author which questions go when those of both are too many', async () => {
  const { history, meets, retitle, mergeCard } = await writing(sampleCard())
  const recallItems = ['a', 'b', 'c', 'd'].map((id) => ({ ...recall, id }))
  meets(version(5, { ...history.bundle, recallItems: recallItems.slice(2) }))
  retitle('Моя')
  mergeCard.mockResolvedValueOnce({ bundle: { ...history.bundle, recallItems }, parts: [{ kind: 'recallItems' }] })
  expect(await history.saveNow([{ kind: 'recallItems' }])).toBe(false)
  expect(history.saveError).toContain('больше 3 вопросов')
  history.commit((draft) => void draft.recallItems.shift())
  expect(await history.saveNow()).toMatchObject({ recallItems: recallItems.slice(1) })
})
