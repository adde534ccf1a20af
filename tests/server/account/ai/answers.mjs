// What the pretended AI answers: short, in Russian, and complete in the sense of each command.
import { checksum } from '../canonical.mjs'
import { newId } from '../ids.mjs'
import { compacted } from './compacted.mjs'

const repeated = (count, make) => Array.from({ length: Math.max(1, Number(count) || 1) }, (_, at) => make(at + 1))
const suggested = (...payloads) => payloads.map((payload) => ({ id: newId(), payload }))

const coverage = {
  subject_title: 'Предмет колоды',
  summary: 'Основные понятия раскрыты, примеров пока мало.',
  topics: [
    { statement: 'Определения даны', status: 'covered', explanation: 'Каждое понятие объяснено.', next_action: null },
    { statement: 'Примеры', status: 'partial', explanation: 'Есть не везде.', next_action: 'Добавьте пример.' },
  ],
  cards: [],
  sections: [],
  metadata_gaps: [],
  cards_without_section: 0,
  empty_sections: [],
  ideas: [],
}

const rewritten = ({ snapshot }) => ({
  result: { source: snapshot?.blocks?.[0] ?? null, selection: snapshot?.selection ?? null },
  suggestions: suggested({ html: '<p>Та же мысль, сказанная короче и проще.</p>' }),
})

const row = (header, ...texts) => ({ header, cells: texts.map((html) => ({ html })) })

/** The words of a text as devices count them. */
const wordsOf = (html) =>
  html
    .replace(/<br>|<\/(p|li|h\d)>/g, ' ')
    .replace(/<[^>]+>/g, '')
    .replace(/\s+/g, ' ')
    .trimStart()

/** Makes the first word of the card a link to another card of its deck. */
function links(snapshot, [first, ...others]) {
  const source = snapshot?.link_sources?.find(({ editable, html }) => editable && wordsOf(html).trim())
  const named = (card) => ({ reference_key: `direct:${card.id}`, title: card.title, reason: 'Тоже об этом.' })
  const [quote] = source ? wordsOf(source.html).split(' ') : []
  const { node_id, row_id = null, column_id = null } = source ?? {}
  const place = { node_id, row_id, column_id, start: 0, end: quote?.length, prefix: '' }
  return {
    result: { related_cards: others.slice(0, 2).map(named) },
    suggestions: source && first ? suggested({ card_link: { ...named(first), quote, source: place } }) : [],
  }
}

const written = ['text', 'code', 'diagram', 'formula', 'table']
const visualContext = ({ schemaVersion, card, grid, nodes }) =>
  checksum({
    schemaVersion,
    card,
    grid,
    nodes: nodes.map((node) => (written.includes(node.type) ? { ...node, content: null } : node)),
  })

/** Adds a sentence to the first text, and says what it looked at. */
function improvement(snapshot) {
  const { sources = [], document, metadata, render_context, unsupported_types } = snapshot ?? {}
  const fingerprint = ({ id, type, content = null, locked = false }) => checksum({ id, type, content, locked })
  const text = sources.find(({ node, editable }) => editable && node.type === 'text')?.node
  const content = { html: `${text?.content.html}<p>Вывод следует из сказанного.</p>` }
  const edits = [{ node_id: text?.id, operation: 'replace_content', content }]
  return {
    result: {
      improvement: {
        metadata_fingerprint: checksum([metadata, render_context?.meta.cardReferences]),
        unsupported_types,
        visual_context_fingerprint: document && visualContext(document),
        sources: sources.map(({ node }) => ({ node_id: node.id, fingerprint: fingerprint(node) })),
      },
    },
    suggestions: text ? suggested({ reason: 'Добавить вывод', edits }) : [],
  }
}

const verdicts = {
  covered: ['Сказано своими словами и по делу.', null],
  partial: ['Сказано в общих чертах.', 'Добавьте пример или число.'],
  missing: ['В карточке об этом пока ничего нет.', 'Допишите об этом одно-два предложения.'],
}
const accuracy = { key: 'accuracy', requirement: 'Точность' }

/** A program's note gets better with every edit; any other card is good already. */
function assessmentOf(note, isFinal) {
  const requirements = note?.assignment?.aspects ?? [accuracy]
  const edits = note ? note.contentVersion - 1 : Infinity
  const aspects = requirements.map((requirement, at) => {
    const isLast = at === requirements.length - 1
    const status = edits > 1 || (edits === 1 && !isLast) ? 'covered' : edits === 1 || at === 0 ? 'partial' : 'missing'
    const [comment, next_action] = verdicts[status]
    return { ...requirement, status, comment, next_action }
  })
  return { grade: isFinal ? Math.min(5, 3 + edits) : null, aspects, next_actions: [], sources: [] }
}

const answers = {
  suggest_recall_questions: ({ parameters }) => ({
    result: {},
    suggestions: suggested(
      ...repeated(parameters.count, (number) => ({
        prompt: `О чём говорится в карточке? (${number})`,
        answer: 'О её главной мысли.',
      })),
    ),
  }),
  suggest_card_quizzes: ({ parameters }) => ({
    result: {},
    suggestions: suggested(
      ...repeated(parameters.count, (number) => ({
        prompt: `Какое утверждение верно? (${number})`,
        items: [
          { text: 'То, что сказано в карточке', explanation: 'Так написано в тексте.', is_correct: true },
          { text: 'Противоположное', explanation: 'Текст говорит иначе.', is_correct: false },
        ],
      })),
    ),
  }),
  suggest_diagram: () => ({
    result: {},
    suggestions: suggested({
      type: 'diagram',
      source: 'flowchart LR\n  A[Причина] --> B[Следствие]',
      description: 'Схема',
    }),
  }),
  suggest_card_table: () => ({
    result: {},
    suggestions: suggested({
      type: 'table',
      rows: [row(true, 'Понятие', 'Значение'), row(false, 'Причина', 'То, что вызывает следствие')],
      description: 'Таблица понятий',
      warnings: [],
    }),
  }),
  generate_card_content: () => ({
    result: {},
    suggestions: suggested(
      { type: 'text', role: 'summary', html: '<p>Краткое содержание карточки.</p>' },
      { type: 'text', role: 'main', html: '<p>Основное объяснение с формулой \\(a^2 + b^2\\).</p>' },
      { type: 'formula', latex: 'E = mc^2' },
    ),
  }),
  fill_table_cell: (operation) => ({ ...rewritten(operation), suggestions: suggested({ text: 'Значение' }) }),
  suggest_card_links: ({ snapshot }, neighbours) => links(snapshot, neighbours),
  suggest_improvement: ({ snapshot }) => improvement(snapshot),
  evaluate_card: ({ snapshot, parameters }) => ({
    result: { assessment: assessmentOf(snapshot?.note, parameters?.mode === 'final') },
    suggestions: [],
  }),
  evaluate_deck: () => ({ result: { deck_assessment: coverage }, suggestions: [] }),
  evaluate_section: () => ({ result: { section_assessment: coverage }, suggestions: [] }),
  // The device finds the arrangement itself and sends it along.
  suggest_card_layout: ({ snapshot }) =>
    snapshot?.layout?.status !== 'unchanged' &&
    (snapshot?.layout?.document || snapshot?.layout?.partial_document || snapshot?.layout?.request)
      ? {
          result: { layout: snapshot.layout },
          suggestions: suggested({ layout_changes: compacted(snapshot.layout.request) }),
        }
      : {
          outcome: 'refusal',
          result: { refusal_reason: snapshot?.layout?.message ?? 'Карточка уже хорошо оформлена.' },
          suggestions: [],
        },
}
for (const type of ['shorten', 'simplify', 'expand', 'deepen']) answers[`${type}_admin_text_block`] = rewritten
answers.suggest_admin_supporting_example = rewritten
answers.explain_term = rewritten

/** The eighteen commands. */
export const types = Object.keys(answers)

/** `operation` with the snapshot it was started with; `neighbours` are the other cards of its deck. */
export const answerOf = (operation, neighbours = []) => ({
  outcome: 'success',
  result_available: true,
  ...answers[operation.type](operation, neighbours),
})
