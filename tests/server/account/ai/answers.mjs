// What the pretended AI answers: short, in Russian, and complete in the sense of each command.
import { newId } from '../ids.mjs'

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
      rows: [
        ['Понятие', 'Значение'],
        ['Причина', 'То, что вызывает следствие'],
      ],
      description: 'Таблица понятий',
      warnings: [],
    }),
  }),
  generate_card_content: () => ({
    result: {},
    suggestions: suggested({ type: 'text', role: 'summary', html: '<p>Краткое содержание карточки.</p>' }),
  }),
  fill_table_cell: (operation) => ({ ...rewritten(operation), suggestions: suggested({ text: 'Значение' }) }),
  suggest_card_links: () => ({ result: { related_cards: [] }, suggestions: [] }),
  suggest_improvement: () => ({ result: { improvement: {} }, suggestions: [] }),
  evaluate_card: () => ({
    result: {
      assessment: {
        grade: null,
        aspects: [
          {
            key: 'accuracy',
            requirement: 'Точность',
            status: 'covered',
            comment: 'Ошибок нет.',
            next_action: null,
          },
        ],
        next_actions: [],
        sources: [],
      },
    },
    suggestions: [],
  }),
  evaluate_deck: () => ({ result: { deck_assessment: coverage }, suggestions: [] }),
  evaluate_section: () => ({ result: { section_assessment: coverage }, suggestions: [] }),
  suggest_card_layout: () => ({
    outcome: 'refusal',
    result: { refusal_reason: 'Карточка уже хорошо оформлена.' },
    suggestions: [],
  }),
}
for (const type of ['shorten', 'simplify', 'expand', 'deepen']) answers[`${type}_admin_text_block`] = rewritten
answers.suggest_admin_supporting_example = rewritten
answers.explain_term = rewritten

/** The eighteen commands. */
export const types = Object.keys(answers)

/** `operation` with the snapshot it was started with. */
export const answerOf = (operation) => ({
  outcome: 'success',
  result_available: true,
  ...answers[operation.type](operation),
})
