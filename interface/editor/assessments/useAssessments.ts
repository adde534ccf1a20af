import { shallowRef } from 'vue'
import type { CardNode, QuestionContext, Quiz, RecallItem } from '@/document/types'
import { useUiStore } from '@/shared/ui'
import {
  MAX_QUIZZES,
  MAX_RECALL_ITEMS,
  removeQuestion,
  storeQuestion,
  type OpenQuestion,
  type QuestionForm,
  type QuestionKind,
} from '../model/assessments'
import type { EditorSession } from '../workspace/session'

interface QuestionDialog {
  kind: QuestionKind
  index: number | null
  value: RecallItem | Quiz | null
  draft?: QuestionForm
  /** Takes a question that is only proposed, and isn't in the card yet. */
  propose?: (form: QuestionForm) => void
}

export const questionKindNames = { recall: 'вопрос для повторения', quiz: 'тест' } as const

export function useAssessments(session: EditorSession) {
  const ui = useUiStore()
  const dialog = shallowRef<QuestionDialog | null>(null)
  /** The context that is being shown on the page while its button is held. */
  const peeked = shallowRef<QuestionContext | null>(null)

  /** What is written in the dialog, for the draft that a crash would leave behind. */
  const written = shallowRef<OpenQuestion | null>(null)

  const listOf = (kind: QuestionKind) =>
    kind === 'recall' ? session.history.bundle.recallItems : session.history.bundle.quizzes

  function open(kind: QuestionKind, index: number | null) {
    if (index === null && listOf(kind).length >= (kind === 'recall' ? MAX_RECALL_ITEMS : MAX_QUIZZES)) return
    session.leaveBlock()
    dialog.value = { kind, index, value: index === null ? null : (listOf(kind)[index] ?? null) }
  }

  function setWritten(form: QuestionForm | null) {
    const current = dialog.value
    if (!current || current.propose) return
    written.value = form && { kind: current.kind, index: current.index, form }
    session.history.changes++
  }

  function close() {
    if (written.value) setWritten(null)
    dialog.value = null
    peeked.value = null
  }

  return {
    dialog,
    peeked,
    written,
    setWritten,
    open,
    /** Goes on with the question of a recovered draft. */
    resume({ kind, index, form }: OpenQuestion) {
      dialog.value = { kind, index, value: index === null ? null : (listOf(kind)[index] ?? null), draft: form }
      setWritten(form)
    },
    /** Changes a proposed question before it joins the card. */
    openProposed(kind: QuestionKind, value: RecallItem | Quiz, propose: (form: QuestionForm) => void) {
      session.leaveBlock()
      dialog.value = { kind, index: null, value, propose }
    },
    close,
    isPeeked: (node: CardNode) =>
      (peeked.value?.kind === 'node' && peeked.value.nodeId === node.id) ||
      (peeked.value?.kind === 'group' && peeked.value.groupId === node.groupId),
    identify: (context: QuestionContext | null) => (peeked.value = context),
    save(form: QuestionForm) {
      const current = dialog.value
      if (current?.propose) current.propose(form)
      else if (current) session.commit((draft) => storeQuestion(draft, current.kind, form, current.index))
      close()
    },
    async remove() {
      const current = dialog.value
      if (!current || current.index === null) return
      const name = questionKindNames[current.kind]
      const agreed = await ui.askConfirm({
        title: `Удалить ${name}?`,
        message: `Результаты уже выполненных заданий сохранятся. При дальнейшем изучении ${name} больше не появится.`,
        okText: 'Удалить',
        cancelText: 'Отмена',
        variant: 'danger',
      })
      if (!agreed || dialog.value !== current) return
      session.commit((draft) => removeQuestion(draft, current.kind, current.index!))
      close()
    },
  }
}
