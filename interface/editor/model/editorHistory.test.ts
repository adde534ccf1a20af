import { describe, expect, it, vi } from 'vitest'
import type { CardBundle } from '@/document/types'
import { sampleCard, textBlock } from '../sampleCards'
import { EditorHistory, maxUndoSteps } from './editorHistory'

const stored = (bundle: CardBundle): CardBundle => {
  const copy = structuredClone(bundle)
  copy.recallItems.forEach((item, index) => (item.id ??= `RECALL${index}`))
  copy.assets.forEach((asset) => Object.assign(asset, { source: 'api', url: '' }))
  return copy
}

function editor(bundle = sampleCard([textBlock('a')]), save = async (sent: CardBundle) => stored(sent)) {
  const onLimit = vi.fn()
  const saver = vi.fn(save)
  return { history: new EditorHistory(bundle, { save: saver, onLimit }), onLimit, saver }
}

const moveTo = (x: number) => (draft: CardBundle) => void (draft.document.nodes[0]!.x = x)
const recall = (prompt: string) => ({
  clientKey: `recall_${prompt}`,
  prompt,
  answer: '1',
  context: { kind: 'card' as const },
})

describe('undo and redo', () => {
  it('keeps the newest fifty steps and returns to the state after the first change', () => {
    const { history } = editor()
    for (let x = 1; x <= maxUndoSteps + 1; x++) history.commit(moveTo(x / 2))
    while (history.undo());
    expect(history.bundle.document.nodes[0]!.x).toBe(0.5)
    while (history.redo());
    expect(history.bundle.document.nodes[0]!.x).toBe((maxUndoSteps + 1) / 2)
  })

  it('records nothing for a change that changes nothing', () => {
    const { history } = editor()
    expect(history.commit(moveTo(0))).toBe(false)
    expect([history.undoStack.length, history.isDirty]).toEqual([0, false])
  })

  it('leaves the typed title and tags alone', () => {
    const { history } = editor()
    history.commit(moveTo(3))
    history.commit((draft) => void (draft.title = 'Новое название'), { history: false })
    history.undo()
    expect([history.bundle.title, history.bundle.document.nodes[0]!.x]).toEqual(['Новое название', 0])
  })

  it('shares untouched blocks and images between copies', () => {
    const { history } = editor(sampleCard([textBlock('a'), textBlock('b')]))
    const before = history.bundle
    history.commit(moveTo(3))
    expect(history.bundle.document.nodes[1]).toBe(before.document.nodes[1])
    expect(history.bundle.assets).toBe(before.assets)
  })
})

describe('limits', () => {
  it('refuses the 81st block but lets an overfull card shrink', () => {
    const blocks = (count: number) => Array.from({ length: count }, (_, index) => textBlock(`n${index}`))
    const full = editor(sampleCard(blocks(80)))
    expect(full.history.commit((draft) => draft.document.nodes.push(textBlock('more')))).toBe(false)
    expect([full.onLimit.mock.calls.length, full.history.isDirty]).toEqual([1, false])
    const over = editor(sampleCard(blocks(85)))
    expect(over.history.commit((draft) => draft.document.nodes.pop())).toBe(true)
  })

  it('refuses what would exceed the size of a document', () => {
    const { history, onLimit } = editor()
    history.commit((draft) => {
      Object.assign(draft.document.nodes[0]!, { content: { format: 'html', html: `<p>${'ы'.repeat(140_000)}</p>` } })
    })
    expect(onLimit).toHaveBeenCalledOnce()
    expect(history.bundle.document.nodes[0]).toMatchObject({ content: { html: '<p>a</p>' } })
  })
})

describe('saving', () => {
  it('keeps what was changed while the save ran, and stays dirty', async () => {
    let finish = () => {}
    const { history } = editor(sampleCard([textBlock('a')], { recallItems: [recall('?')] }), async (sent) => {
      await new Promise<void>((resolve) => (finish = resolve))
      return stored(sent)
    })
    history.commit(moveTo(1))
    const saving = history.saveNow()
    history.commit(moveTo(7))
    finish()
    await saving
    expect(history.bundle.document.nodes[0]!.x).toBe(7)
    expect(history.isDirty).toBe(true)
    expect(history.bundle.recallItems[0]!.id).toBe('RECALL0')
  })

  it('gives a question the same identity in every undo and redo copy', async () => {
    const { history } = editor()
    history.commit((draft) => draft.recallItems.push(recall('?')))
    history.commit(moveTo(5))
    history.commit(moveTo(6))
    history.undo()
    await history.saveNow()
    expect(history.isDirty).toBe(false)
    history.undo()
    expect(history.bundle.recallItems[0]!.id).toBe('RECALL0')
    history.redo()
    history.redo()
    expect(history.bundle.recallItems[0]!.id).toBe('RECALL0')
  })

  it('refuses an invalid card without asking the library', async () => {
    const tooMany = sampleCard(Array.from({ length: 81 }, (_, index) => textBlock(`n${index}`)))
    const tooLong = sampleCard([textBlock('я'.repeat(140_000))])
    for (const [card, limit] of [
      [tooMany, '80 блоков'],
      [tooLong, '130 тысяч букв'],
    ] as const) {
      const { history, saver } = editor(card)
      expect(await history.saveNow()).toBeNull()
      expect([history.saveError, saver.mock.calls.length]).toEqual(['Документ не прошел валидацию', 0])
      expect(history.saveAdvice).toContain(limit)
    }
  })

  it('keeps the card dirty and shows the message of a failure', async () => {
    const { history } = editor(undefined, async () => {
      throw { message: 'Нет места.' }
    })
    history.commit(moveTo(5))
    expect(await history.saveNow()).toBe(false)
    expect([history.isDirty, history.saveError, history.undoStack.length]).toEqual([true, 'Нет места.', 1])
  })
})

it('returns a question to the whole card when its group is dissolved', () => {
  const group = [textBlock('a', { groupId: 'g' }), textBlock('b', { groupId: 'g' })]
  const bound = { ...recall('?'), context: { kind: 'group' as const, groupId: 'g' } }
  const { history } = editor(sampleCard(group, { recallItems: [bound, { ...bound, programTemplateProtected: true }] }))
  history.commit((draft) => draft.document.nodes.forEach((node) => delete node.groupId))
  expect(history.bundle.recallItems.map((item) => item.context.kind)).toEqual(['card', 'group'])
})

it('makes one undo step of everything typed in a block', () => {
  const { history } = editor()
  const type = (x: number) => history.typeInto(history.bundle.document.nodes[0]!, (node) => void (node.x = x))
  history.beginEditTransaction()
  for (const x of [1, 2, 3]) type(x)
  history.endEditTransaction()
  expect(history.undoStack.length).toBe(1)
  history.beginEditTransaction()
  history.endEditTransaction()
  expect(history.undoStack.length).toBe(1)
})

it('keeps the order of steps when a block is restyled between two runs of typing', () => {
  const { history } = editor()
  const type = (x: number) => history.typeInto(history.bundle.document.nodes[0]!, (node) => void (node.x = x))
  history.beginEditTransaction()
  type(1)
  history.commit(moveTo(2))
  type(3)
  history.endEditTransaction()
  const seen = [history.bundle, ...history.undoStack.toReversed()].map((copy) => copy.document.nodes[0]!.x)
  expect(seen).toEqual([3, 2, 1, 0])
})
