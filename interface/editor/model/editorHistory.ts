import { adoptQuestionIds } from '@/document/bundle'
import type { CardBundle, CardDocument, CardNode, QuestionContext } from '@/document/types'
import { documentByteSize, documentProblems, fitsByteLimit, maxDocumentBytes, maxNodes } from '@/document/validation'
import { errorText, hasCode } from '@/shared/errors'
import type { ConflictPart } from '@/material/conflictParts'
import { clone, editBundle, reuseParts } from './bundleEdit'
import { savable } from './cardForms'

export const maxUndoSteps = 50

export interface EditorHistoryOptions {
  save: (bundle: CardBundle) => Promise<CardBundle>
  /** A save was refused as outdated. Answers what keeps it from being repeated; nothing when there is no newer version. */
  catchUp?: (overruled: readonly ConflictPart[]) => Promise<ConflictPart[] | undefined>
  initialDirty?: boolean
  /** A change was refused because the card would outgrow its limits. */
  onLimit?: () => void
  /** Typed text reaches the bundle a moment later; every reader of the bundle asks for it first. */
  settleInput?: () => void
  now?: () => Date
}

export interface CommitOptions {
  /** False for continuous input (typing, titles), which records its undo step by other means. */
  history?: boolean
}

/** The card being edited, its undo and redo copies and its save. The only door through which a card changes. */
export class EditorHistory {
  bundle: CardBundle
  undoStack: readonly CardBundle[] = []
  redoStack: readonly CardBundle[] = []
  isDirty: boolean
  isSaving = false
  lastSavedAt = ''
  saveError = ''
  /** What the author can do about it. */
  saveAdvice = ''
  /** The save failed because these were changed elsewhere, too, since the card was opened. */
  collisions: readonly ConflictPart[] = []
  /** Counts content changes, for whoever keeps a copy of unsaved work elsewhere. */
  changes = 0

  /** Steps between the opened card and this one; undo goes back. */
  position = 0

  private transaction: CardBundle | null = null

  constructor(
    bundle: CardBundle,
    private readonly options: EditorHistoryOptions,
  ) {
    this.bundle = bundle
    this.isDirty = options.initialDirty ?? false
  }

  /** Runs `change` on a draft of the card. False when nothing changed or the card's limits refused it. */
  commit(change: (draft: CardBundle) => void, { history = true }: CommitOptions = {}): boolean {
    this.options.settleInput?.()
    const before = this.bundle
    const after = editBundle(before, (draft) => {
      change(draft)
      releaseLostContexts(draft)
    })
    if (after === before) return false
    if (exceedsLimits(before, after)) {
      this.options.onLimit?.()
      return false
    }
    if (history) {
      const editing = this.transaction !== null
      this.endEditTransaction()
      this.pushHistory(before)
      if (editing) this.transaction = after
    }
    this.replace(after)
    return true
  }

  /**
   * Puts typed text into its block. Only that block is written anew, and no limit refuses it: text once typed stays, an
   * overfull card is refused by its save.
   */
  typeInto<Node extends CardNode>(node: Node, change: (draft: Node) => void) {
    const { document } = this.bundle
    const draft = clone(node)
    change(draft)
    if (JSON.stringify(draft) === JSON.stringify(node)) return
    const nodes = document.nodes.map((each) => (each.id === node.id ? draft : each))
    const after = { ...this.bundle, document: { ...document, nodes } }
    if (exceedsLimits(this.bundle, after)) this.options.onLimit?.()
    this.replace(after)
  }

  pushHistory(copy: CardBundle) {
    this.undoStack = [...this.undoStack, copy].slice(-maxUndoSteps)
    this.redoStack = []
    this.position++
  }

  markDirty() {
    this.isDirty = true
    this.changes++
  }

  undo(): boolean {
    return this.step('undo')
  }

  redo(): boolean {
    return this.step('redo')
  }

  private step(direction: 'undo' | 'redo'): boolean {
    if (this.isSaving) return false
    const editing = this.transaction !== null
    this.endEditTransaction()
    const source = direction === 'undo' ? this.undoStack : this.redoStack
    const copy = source.at(-1)
    if (!copy) {
      // The open block goes on collecting its step.
      if (editing) this.beginEditTransaction()
      return false
    }
    const current = this.bundle
    this.position += direction === 'undo' ? -1 : 1
    if (direction === 'undo') {
      this.undoStack = source.slice(0, -1)
      this.redoStack = [...this.redoStack, current]
    } else {
      this.redoStack = source.slice(0, -1)
      this.undoStack = [...this.undoStack, current]
    }
    // Title and tags are typed without undo steps: an older copy must not take them back.
    const { id, title } = current
    this.replace({ ...copy, id, title, meta: { ...copy.meta, tags: current.meta.tags } })
    return true
  }

  /** In-place editing of text, code and diagrams is one undo step from entering to leaving the block. */
  beginEditTransaction() {
    this.transaction ??= this.bundle
  }

  endEditTransaction() {
    this.options.settleInput?.()
    const copy = this.transaction
    this.transaction = null
    if (copy && reuseParts(copy, this.bundle).document !== copy.document) this.pushHistory(copy)
  }

  /** Something was typed into the open block that undo can take back. */
  get hasTyping(): boolean {
    return this.transaction !== null && this.transaction.document !== this.bundle.document
  }

  /** Whether the open block reads otherwise than at its last undo step. */
  isTyped(nodeId: string | null): boolean {
    const [before, now] = [this.transaction, this.bundle].map((bundle) =>
      JSON.stringify(bundle?.document.nodes.find((node) => node.id === nodeId)),
    )
    return this.transaction !== null && before !== now
  }

  /**
   * The saved bundle; null when the card has problems, false when the save failed. `overruled`: the collisions in which
   * the author has chosen this version.
   */
  async saveNow(overruled: readonly ConflictPart[] = []): Promise<CardBundle | null | false> {
    this.saveError = this.saveAdvice = ''
    this.collisions = []
    this.isSaving = true
    try {
      return await this.save(overruled)
    } catch (failure) {
      this.saveError = errorText(failure, 'Ошибка сохранения')
      return false
    } finally {
      this.isSaving = false
    }
  }

  private async save(overruled: readonly ConflictPart[]): Promise<CardBundle | null> {
    this.options.settleInput?.()
    const sent = this.bundle
    const copy = savable(sent)
    if (documentProblems(copy.document).length > 0) {
      this.saveError = 'Документ не прошел валидацию'
      this.saveAdvice = adviceFor(copy.document)
      return null
    }
    let saved: CardBundle
    try {
      saved = await this.options.save(copy)
    } catch (failure) {
      // With its deck gone, a card is missing instead.
      const outdated = hasCode(failure, 'local_conflict', 'local_missing')
      const collisions = outdated ? await this.options.catchUp?.(overruled) : undefined
      if (collisions?.length === 0) return this.save([])
      this.collisions = collisions ?? []
      throw failure
    }
    this.options.settleInput?.()
    this.adoptSaved(sent, saved)
    this.lastSavedAt = (this.options.now?.() ?? new Date()).toLocaleTimeString('ru', {
      hour: '2-digit',
      minute: '2-digit',
      second: '2-digit',
    })
    return saved
  }

  /**
   * Work done while the save ran stays, and the card then stays dirty. Questions keep the identity they were just
   * given in every undo and redo copy too: a restored copy must not give them a new one, their review history hangs
   * on it.
   */
  private adoptSaved(sent: CardBundle, saved: CardBundle) {
    const untouched = this.bundle === sent
    const named = (bundle: CardBundle) => withSavedIds(bundle, saved)
    this.undoStack = this.undoStack.map(named)
    this.redoStack = this.redoStack.map(named)
    if (this.transaction) this.transaction = named(this.transaction)
    this.bundle = untouched
      ? reuseParts(sent, withShownImages(saved, sent))
      : withStoredImages(named(this.bundle), saved)
    if (untouched) this.isDirty = false
  }

  /** Goes on with a card that holds what was saved elsewhere. Undo copies lack that, and would take it away unseen. */
  startAnew(newer: CardBundle) {
    this.bundle = reuseParts(this.bundle, withShownImages(newer, this.bundle))
    this.undoStack = this.redoStack = []
    if (this.transaction) this.transaction = this.bundle
    this.lastSavedAt = this.saveError = this.saveAdvice = ''
    this.collisions = []
  }

  private replace(bundle: CardBundle) {
    this.bundle = bundle
    this.markDirty()
  }
}

/** A limit that the card exceeds; other problems are no fault of its author. */
function adviceFor(document: CardDocument): string {
  if (document.nodes.length > maxNodes) {
    return `В карточке больше ${maxNodes} блоков. Удалите лишние или перенесите их в другую карточку.`
  }
  if (fitsByteLimit(document)) return ''
  return 'Карточка слишком большая: в неё помещается 256 КБ, это около 130 тысяч букв. Перенесите часть текста в другую карточку. Пока всё написанное остаётся здесь.'
}

export function exceedsLimits(before: CardBundle, after: CardBundle): boolean {
  const count = after.document.nodes.length
  if (count > maxNodes && count > before.document.nodes.length) return true
  if (after.document === before.document || roughSize(after.document) < maxDocumentBytes * 0.9) return false
  const size = documentByteSize(after.document)
  return size > maxDocumentBytes && size > documentByteSize(before.document)
}

/** The exact size needs every text sanitised: too slow for each change, and rarely the question. */
const roughSize = (document: CardDocument) => new TextEncoder().encode(JSON.stringify(document)).length

/** A question bound to a block or group that is gone would make every save of the card fail. */
export function releaseLostContexts(draft: CardBundle) {
  const nodes = new Set(draft.document.nodes.map((node) => node.id))
  const groups = new Set(draft.document.nodes.map((node) => node.groupId))
  const lost = (context: QuestionContext) =>
    (context.kind === 'node' && !nodes.has(context.nodeId)) ||
    (context.kind === 'group' && !groups.has(context.groupId))
  for (const question of [...draft.recallItems, ...draft.quizzes]) {
    if (!question.programTemplateProtected && lost(question.context)) question.context = { kind: 'card' }
  }
}

function withSavedIds(bundle: CardBundle, saved: CardBundle): CardBundle {
  const questions = clone({ recallItems: bundle.recallItems, quizzes: bundle.quizzes })
  adoptQuestionIds(questions, saved)
  return reuseParts(bundle, { ...bundle, ...questions })
}

/** Images keep the address they are shown at, so that a save never makes the page flicker. */
function withShownImages(saved: CardBundle, shown: CardBundle): CardBundle {
  const urls = new Map(shown.assets.map((asset) => [asset.id, asset.url]))
  return { ...saved, assets: saved.assets.map((asset) => ({ ...asset, url: urls.get(asset.id) || asset.url })) }
}

function withStoredImages(bundle: CardBundle, saved: CardBundle): CardBundle {
  const stored = new Set(saved.assets.filter((asset) => asset.source === 'api').map((asset) => asset.id))
  const assets = bundle.assets.map((asset) => {
    if (asset.source !== 'local' || !stored.has(asset.id)) return asset
    const { file: _file, ...rest } = asset
    return { ...rest, source: 'api' as const }
  })
  return { ...bundle, assets }
}
