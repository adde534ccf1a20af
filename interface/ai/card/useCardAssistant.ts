import { computed, nextTick, onBeforeUnmount, shallowRef, watch } from 'vue'
import { renderThumbnail } from '@/native/bridge'
import { fileToBase64 } from '@/native/fileData'
import { normalizeDescription } from '@/document/bundle'
import { richTextToPlain } from '@/document/richText'
import type { CardBundle, CardNode } from '@/document/types'
import { isBlocked } from '@/editor/model/selection'
import type { useAssessments } from '@/editor/assessments/useAssessments'
import type { EditorSession } from '@/editor/workspace/session'
import type { TextEditing } from '@/editor/workspace/useTextEditing'
import type { EditorGateway } from '@/material/types'
import { fitsContext, volumeActions, wholeCardActions, type AiAction } from '../actions'
import type { AiPanelStore } from '../aiPanel'
import type {
  ActionContext,
  AiOperation,
  AiTarget,
  AppliedCandidate,
  Candidate,
  CellAddress,
  DisplayContext,
  Integration,
  Snapshot,
  TextSelection,
} from '../types'
import { candidateProblem, fixedAssignment, isPresent, makesNewBlock } from './answerChecks'
import { cellOf, selectionOf } from './answerPlace'
import { createContextHighlight } from './contextHighlight'
import { fingerprint } from './fingerprint'
import { improvementProblem } from './improvement'
import { proposedLink, referenceOfKey } from './links'
import { hasRoom, payloadOf, proposedQuestion, questionKindOf, replaceable } from './questions'
import { cellHtml, cellIndexText, cellText, linkSources, snapshotFor } from './snapshots'
import { titleOf, type CardSource, type Chosen } from './source'
import { isValidSelection } from './textEdit'
import { indexText, sliceOf, spanOfRange, textFingerprint } from './textIndex'

const layoutLevels = ['format', 'recompose', 'compact'] as const
const notChanged = 'Не удалось изменить карточку. Проверьте доступность блока.'
const notTaken: Partial<Record<AiAction, string>> = {
  suggest_diagram: 'Не удалось вставить диаграмму.',
  suggest_card_layout: 'Не удалось перенести оформление в редактор.',
}
const wholeCard = 'Снимите выбор блока и выделение текста для работы со всей карточкой.'

interface EditorParts {
  session: EditorSession
  text: TextEditing
  gateway: () => EditorGateway
  questions: ReturnType<typeof useAssessments>
  openCard: (cardId: string) => void
  /** Title and description of the card's deck, which the card itself doesn't know. */
  deck: () => Promise<{ title: string; description: string | null }>
}

const contentIdentityOf = (bundle: CardBundle) =>
  fingerprint({
    id: bundle.id,
    title: titleOf(bundle),
    description: normalizeDescription(bundle.description),
    assignment: bundle.assignment,
    document: bundle.document,
    // Only what questions say: their names come with the save, and aren't the same after a restart.
    recall: bundle.recallItems.map(({ prompt, answer, context }) => ({ prompt, answer, context })),
    quizzes: bundle.quizzes.map(({ prompt, context, items }) => ({
      prompt,
      context,
      items: items.map(({ text, explanation, isCorrect }) => ({ text, explanation, isCorrect })),
    })),
  })

/** A picture from the renderer that also makes the small images of cards. */
async function pictureOf(bundle: CardBundle): Promise<string> {
  const { mimeType, base64 } = await renderThumbnail(await withImageData(bundle), false)
  return `data:${mimeType};base64,${base64}`
}

/** The renderer's page knows no addresses of this one. */
async function withImageData(bundle: CardBundle): Promise<CardBundle> {
  const assets = bundle.assets.map(async ({ file, ...asset }) =>
    file ? { ...asset, url: `data:${asset.mimeType};base64,${await fileToBase64(file)}` } : asset,
  )
  return { ...bundle, assets: await Promise.all(assets) }
}

/** Lets the panel work on the card that is open in an editor. */
export function useCardAssistant(
  panel: AiPanelStore,
  { session, text, gateway, questions, openCard, deck }: EditorParts,
) {
  const { history } = session
  const { peeked } = questions
  const titles = shallowRef({ title: '', description: '' })
  deck().then(
    ({ title, description }) => (titles.value = { title, description: description ?? '' }),
    () => undefined,
  )
  const source = computed<CardSource>(() => ({
    bundle: history.bundle,
    deckTitle: titles.value.title,
    deckDescription: titles.value.description,
  }))

  /* ---- What is selected ---- */

  /** The words marked last in the open block: the panel takes the focus, and the page's own selection with it. */
  const marked = shallowRef<TextSelection | null>(null)
  let reading: ReturnType<typeof setTimeout> | undefined

  function readMarked() {
    const root = text.root.value
    const nodeId = session.editingNodeId.value
    const selection = document.getSelection()
    const inside = !!root && !!selection?.rangeCount && root.contains(selection.getRangeAt(0).commonAncestorContainer)
    // Without the caret a text is drawn anew, which ends a selection in it that still counts.
    if (!root || !nodeId || !inside || document.activeElement !== root) return
    const index = indexText(root)
    const span = selection.isCollapsed ? null : spanOfRange(index, selection.getRangeAt(0))
    const cell = text.cell.value
    marked.value = span && {
      node_id: nodeId,
      text: sliceOf(index, span),
      ...span,
      ...(cell && { table_cell: { row_id: cell.rowId, column_id: cell.columnId } }),
    }
  }
  const onSelectionChange = () => {
    clearTimeout(reading)
    reading = setTimeout(readMarked, 150)
  }
  document.addEventListener('selectionchange', onSelectionChange)
  watch(session.editingNodeId, () => (marked.value = null), { flush: 'sync' })

  const node = computed<CardNode | null>(() => {
    const { value: targets } = session.targets
    return targets.length === 1 ? targets[0]! : null
  })
  const cell = computed<CellAddress | null>(() => {
    if (node.value?.type !== 'table' || session.editingNodeId.value !== node.value.id) return null
    const cells = session.selectedCells.value
    const chosen = cells.length === 1 ? cells[0]! : cells.length ? null : text.cell.value
    return chosen && { row_id: chosen.rowId, column_id: chosen.columnId }
  })

  const htmlOf = ({ node_id, table_cell }: TextSelection) => {
    const found = session.nodeById(node_id)
    if (found?.type === 'text') return found.content.html
    return found?.type === 'table' && table_cell ? cellHtml(found, table_cell) : ''
  }

  const chosen = computed<Chosen>(() => ({ node: node.value, cell: cell.value, selection: marked.value }))

  const actionContext = computed<ActionContext>(() => {
    const { value: current } = node
    if (session.targets.value.length > 1) return { kind: 'multiple' }
    if (!current) return { kind: 'card' }
    if (marked.value) return { kind: 'selection', nodeType: current.type }
    if (current.type === 'table' && cell.value) return { kind: 'table_cell', hasText: !!cellText(current, cell.value) }
    return current.type === 'text' ? { kind: 'block', nodeType: 'text' } : { kind: 'unsupported' }
  })

  /** The selection with a mark of the text around it, so that it is recognised later. */
  function confirmed(action: AiAction): Chosen {
    text.settle()
    const { value: selection } = marked
    if (!selection) return chosen.value
    const html = htmlOf(selection)
    if (!isValidSelection(html, selection)) throw new Error('Выделение устарело. Выделите фрагмент заново.')
    // An answer that could not be put back would be paid for in vain.
    if (volumeActions.has(action) && !isValidSelection(html, selection, true)) {
      throw new Error('Выделите фрагмент внутри одного абзаца, без ссылок и защищённых фрагментов.')
    }
    return { ...chosen.value, selection: { ...selection, source_fingerprint: textFingerprint(html) } }
  }

  /* ---- Words for what a request is about ---- */

  function blockLabel(target: CardNode): string {
    const words = target.type === 'text' ? richTextToPlain(target.content.html).replace(/\s+/g, ' ').trim() : ''
    if (target.type === 'text' && !words) return 'Пустой текстовый блок'
    const first = words.split(' ').slice(0, 8).join(' ')
    const short = [...first].slice(0, 80).join('')
    return short.length < words.length ? `${short.replace(/[\s.,:;]+$/, '')}…` : short
  }

  const kindLabels: Partial<Record<CardNode['type'], string>> = {
    table: 'Таблица',
    code: 'Код',
    formula: 'Формула',
    diagram: 'Диаграмма',
    image: 'Изображение',
    shape: 'Фигура',
    drawing: 'Рисунок',
  }

  function cellLabel(table: CardNode, address: CellAddress): string | undefined {
    if (table.type !== 'table') return undefined
    const row = table.content.rows.findIndex(({ id }) => id === address.row_id)
    const column = table.content.columns.findIndex(({ id }) => id === address.column_id)
    return row < 0 || column < 0 ? undefined : `Ячейка ${row + 1}:${column + 1}`
  }

  function describeTarget(target?: AiTarget, address?: CellAddress | null): DisplayContext {
    const own = !target || target.node_id === node.value?.id
    const block = session.nodeById(target ? target.node_id : node.value?.id)
    const where = address ?? (own ? cell.value : null)
    const label = block && where ? cellLabel(block, where) : undefined
    const selection = own ? marked.value?.text : undefined
    return {
      deckTitle: titles.value.title,
      cardTitle: history.bundle.title,
      ...(block && {
        textBlock: {
          nodeId: block.id,
          type: block.type,
          label: kindLabels[block.type] ?? blockLabel(block),
          available: !block.hidden,
        },
      }),
      ...(selection && { selection }),
      ...(label && { cellLabel: selection ? 'Фрагмент ячейки' : label }),
    }
  }

  /* ---- Showing it on the page ---- */

  const highlight = createContextHighlight(() => session.page.value)

  function highlightTarget(operation: AiOperation | null) {
    highlight.clear()
    peeked.value = null
    if (!operation) return
    const words = selectionOf(operation)
    const cell = cellOf(operation)
    const nodeId = words?.node_id ?? cell?.node_id ?? operation.target?.node_id
    if (!nodeId || !session.nodeById(nodeId)) peeked.value = { kind: 'card' }
    else if (!highlight.show({ nodeId, cell, words })) peeked.value = { kind: 'node', nodeId }
  }

  function reveal(ids: readonly string[]) {
    const present = ids.filter((id) => session.nodeById(id))
    if (present.length) session.selectIds(present)
    void nextTick(() => {
      const first = present[0]
      const element = first && session.page.value?.querySelector(`[data-card-node-id="${CSS.escape(first)}"]`)
      ;(element || session.page.value)?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    })
  }

  function revealTarget(operation: AiOperation): boolean {
    if (operation.target?.card_id !== history.bundle.id) return false
    const nodeId = selectionOf(operation)?.node_id ?? operation.target.node_id
    if (nodeId && !session.nodeById(nodeId)) return false
    reveal(nodeId ? [nodeId] : [])
    return true
  }

  /* ---- Requests ---- */

  function actionUnavailable(action: AiAction): string | undefined {
    const { value: context } = actionContext
    if (action === 'suggest_improvement') {
      if (context.kind === 'multiple') return 'Выберите один блок или снимите выбор для всей карточки.'
      if (session.selectedCells.value.length > 1) {
        return 'Выделите фрагмент внутри одного текстового блока или одной ячейки таблицы.'
      }
      const problem = improvementProblem(source.value, chosen.value)
      if (problem) return problem
    }
    if (!fitsContext(action, context)) {
      if (action === 'fill_table_cell') return 'Выберите пустую ячейку.'
      if (wholeCardActions.has(action) || fitsContext(action, { kind: 'card' })) return wholeCard
      return 'Действие недоступно для выбранного содержимого. Снимите выбор блока и выделение текста для работы со всей карточкой.'
    }
    const empty = history.bundle.document.nodes.every(({ type }) => type === 'drawing')
    if (action === 'suggest_card_layout' && empty) return 'Добавьте содержимое карточки перед оформлением.'
    if (action === 'generate_card_content' && !history.bundle.assignmentEditable) return fixedAssignment
    const blocked = node.value && isBlocked(history.bundle.document, [node.value])
    return blocked && (volumeActions.has(action) || action === 'fill_table_cell')
      ? 'Блок заблокирован. Разблокируйте его, чтобы изменить текст.'
      : undefined
  }

  /** The same place of the card again, as it is now. */
  function repeatSnapshot(operation: AiOperation): Snapshot {
    if (operation.target?.card_id !== history.bundle.id) throw new Error('Откройте исходную карточку.')
    text.settle()
    const address = cellOf(operation)
    const selection = selectionOf(operation)
    const nodeId = address?.node_id ?? selection?.node_id ?? operation.target.node_id
    const target = nodeId ? session.nodeById(nodeId) : null
    if (nodeId && !target) {
      throw new Error(
        address ? 'Исходная ячейка недоступна.' : 'Исходный блок недоступен. Выберите содержимое для нового запроса.',
      )
    }
    if (selection && !isValidSelection(htmlOf(selection), selection)) {
      throw new Error('Исходное выделение изменилось. Выделите фрагмент для нового запроса.')
    }
    if (operation.type === 'fill_table_cell' && target?.type === 'table' && address && cellText(target, address)) {
      throw new Error('В исходной ячейке уже есть текст. Выберите пустую ячейку для нового запроса.')
    }
    const wholeCell =
      address && selection && target?.type === 'table' && selection.text === cellIndexText(target, address)
    return snapshotFor(source.value, operation.type, {
      node: target,
      cell: address && { row_id: address.row_id, column_id: address.column_id },
      selection:
        wholeCell || !selection ? null : { ...selection, source_fingerprint: textFingerprint(htmlOf(selection)) },
    })
  }

  async function apply(
    operation: AiOperation,
    candidates: Candidate[],
    extra: Record<string, unknown> | undefined,
    confirm: () => Promise<boolean>,
  ): Promise<boolean | { candidates: AppliedCandidate[] }> {
    // It brings the renderers of formulas and diagrams along.
    const { planAnswer } = await import('./applyAnswer')
    const before = history.bundle
    const replace = typeof extra?.replace === 'string' ? extra.replace : undefined
    const change = await planAnswer(source.value, operation, candidates, { replace })
    if (operation.type === 'suggest_card_links' && integration.linkContext) {
      const ids = candidates.map(({ id }) => id)
      const answer = await panel.client.checkCardLinks(operation.id, integration.linkContext, ids)
      const refused = answer.candidates.find(({ available }) => !available)
      if (refused) throw { code: refused.reason ?? 'ai_link_target_unavailable' }
    }
    const checkUnchanged = () => {
      text.settle()
      if (history.bundle !== before) throw new Error('Карточка изменилась во время проверки. Повторите применение.')
    }
    if (!(await confirm())) return false
    checkUnchanged()
    if (operation.type === 'suggest_card_layout') {
      // Only now it costs anything.
      await panel.client.confirmLayout(operation.id)
      checkUnchanged()
    }
    if (change.results?.every(({ added }) => !added)) return { candidates: change.results }
    session.leaveBlock()
    if (!session.commit(change.apply)) throw new Error(notTaken[operation.type] ?? notChanged)
    if (change.nodes.length) reveal(change.nodes)
    return operation.type === 'generate_card_content' && change.results ? { candidates: change.results } : true
  }

  function applicationNote(operation: AiOperation): string | undefined {
    const { type } = operation
    if (type === 'fill_table_cell') return 'Текст будет вставлен в исходную ячейку.'
    if (makesNewBlock(type)) return 'Будет создан новый текстовый блок.'
    if (type === 'suggest_diagram') return 'Будет создан новый блок диаграммы.'
    if (type === 'suggest_improvement' && operation.suggestions?.length) {
      return 'Выбранные изменения будут применены вместе. Размеры и оформление блоков сохранятся.'
    }
    if (!volumeActions.has(type)) return undefined
    if (cellOf(operation)) return 'Будет заменён текст исходной ячейки.'
    const scope = selectionOf(operation) ? 'исходный выделенный фрагмент' : 'исходный текстовый блок'
    const what = selectionOf(operation) ? `Будет заменён только ${scope}.` : `Будет заменён ${scope}.`
    return `${what} Проверьте факты, числа, литералы и термины перед применением`
  }

  const identity = computed(() => contentIdentityOf(history.bundle))

  const { deckId } = history.bundle
  const integration: Integration = {
    key: `editor:${history.bundle.id}:${deckId}:source`,
    section: 'library',
    title: 'Библиотека',
    linkContext: { deck_id: deckId, scope: 'source' },
    get target() {
      return {
        workspace_id: panel.session.workspaceId,
        card_id: history.bundle.id,
        deck_id: deckId,
        node_id: node.value?.id ?? null,
      }
    },
    get contentIdentity() {
      return identity.value
    },
    get actionContext() {
      return actionContext.value
    },
    get assessmentReady() {
      const { assignment, description } = history.bundle
      const aspects = assignment?.version === 2 ? assignment.aspects : []
      return !!description.trim() && aspects.length > 0 && aspects.every(({ requirement }) => requirement.trim())
    },
    chooseWholeCard: session.clearSelection,
    settle: text.settle,
    describeTarget,
    snapshot: (action) => snapshotFor(source.value, action, confirmed(action)),
    repeatSnapshot,
    async prepareSnapshot(snapshot, parameters, signal) {
      const { layout } = snapshot as { layout?: object }
      if (!layout) return snapshot
      const { runCardLayout } = await import('../layout/runCardLayout')
      const { pageChoice } = await import('./arrangement')
      const found = await runCardLayout(history.bundle, {
        level: layoutLevels.find((level) => level === parameters?.level),
        orientation: pageChoice(parameters),
        signal,
      })
      const { version, status, document, working, structure, request, failure, message, report } = found
      // Nobody can arrange what can't be drawn; the author has to mend it first.
      if (status === 'render_error') throw new Error(message!)
      const partial = {
        ...(found.partialDocument && { partial_document: found.partialDocument }),
        ...(found.remainingProblems && { remaining_problems: found.remainingProblems }),
      }
      const answer = { version, status, document, working, structure, failure, message, report }
      return { ...snapshot, layout: { ...layout, ...answer, ...partial, ...(request && { request }) } }
    },
    cardLinkSnapshot: () => linkSources(source.value),
    actionUnavailable,
    candidateUnavailable: (operation, candidate) => candidateProblem(source.value, operation, candidate),
    isApplied: (id, operation) => {
      const candidate = operation.suggestions?.find((each) => each.id === id)
      return !!candidate && isPresent(history.bundle, operation, candidate)
    },
    applicationNote,
    apply,
    editQuestion(operation, { payload }, changed) {
      const kind = questionKindOf(operation)
      if (!kind || !payload) return
      questions.openProposed(kind, proposedQuestion(kind, payload), (form) =>
        changed(payloadOf(kind, payload, form, history.bundle)),
      )
    },
    replacements(operation) {
      const kind = questionKindOf(operation)
      return kind && !hasRoom(history.bundle, kind) ? replaceable(history.bundle, kind) : []
    },
    highlightTarget,
    revealTarget,
    openCard,
    async previewArrangement(operation) {
      text.settle()
      const { bundle } = history
      const { arrangedCard } = await import('./arrangement')
      const { addedStructure } = await import('../layout/sources')
      const arranged = await arrangedCard(bundle, operation)
      const [source, picture] = [await pictureOf(bundle), await pictureOf(arranged.bundle)]
      const { document } = arranged.bundle
      const structure = addedStructure(bundle.document, document)
      return { document, source, arranged: picture, structure, remainingProblems: arranged.remainingProblems }
    },
    async previewImprovement(operation, candidate) {
      const { improvedCard } = await import('./applyAnswer')
      return improvedCard(history.bundle, operation, [candidate])
    },
    async resolveCardLinks(keys) {
      const references = keys.flatMap((key) => referenceOfKey(key) ?? [])
      return gateway().resolveLinkTargets(references)
    },
    highlightLink(candidate) {
      const link = candidate && proposedLink(candidate)
      highlight.clear()
      peeked.value = null
      if (!link) return
      const { node_id: nodeId, row_id, column_id, start, end } = link.source
      const cell = row_id && column_id ? { row_id, column_id } : null
      if (!highlight.show({ nodeId, cell, words: { start, end, text: link.quote } })) {
        peeked.value = { kind: 'node', nodeId }
      }
    },
  }

  void panel.activate(integration)
  onBeforeUnmount(() => {
    document.removeEventListener('selectionchange', onSelectionChange)
    clearTimeout(reading)
    highlightTarget(null)
    panel.detach(integration)
  })
  return integration
}
