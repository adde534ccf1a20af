import type { IconName } from '@/shared/icons'

/** The order in which actions are offered without a server. */
export const aiActions = [
  'suggest_recall_questions',
  'suggest_card_quizzes',
  'suggest_diagram',
  'suggest_card_table',
  'fill_table_cell',
  'evaluate_card',
  'shorten_admin_text_block',
  'simplify_admin_text_block',
  'expand_admin_text_block',
  'deepen_admin_text_block',
  'suggest_admin_supporting_example',
  'explain_term',
  'suggest_improvement',
  'suggest_card_links',
  'suggest_card_layout',
  'evaluate_deck',
  'evaluate_section',
  'generate_card_content',
] as const

export type AiAction = (typeof aiActions)[number]

const family = (...actions: AiAction[]): ReadonlySet<AiAction> => new Set(actions)

export const coverageActions = family('evaluate_deck', 'evaluate_section')
export const volumeActions = family(
  'shorten_admin_text_block',
  'simplify_admin_text_block',
  'expand_admin_text_block',
  'deepen_admin_text_block',
)
export const textActions = family(...volumeActions, 'suggest_admin_supporting_example', 'explain_term')
/** They look at the whole card, whatever is selected on it. */
export const wholeCardActions = family(
  'suggest_improvement',
  'suggest_diagram',
  'suggest_card_table',
  'suggest_card_links',
)
/** They start even when something is missing, so that the explanation of what it is appears. */
export const explainingActions = family('evaluate_card', 'generate_card_content', 'explain_term')

interface ActionText {
  label: string
  icon: IconName
  color: string
  /** What answers of this kind are called. */
  answer: string
  description: string
  tooltip?: string
}

const cyan = 'cyan-strong'
const yellow = 'warm-strong'
const green = 'mint-strong'
const orange = 'apricot-strong'
const coral = 'coral-strong'
const pink = 'accent'

export const actionTexts: Record<AiAction, ActionText> = {
  generate_card_content: {
    label: 'Сгенерируй карточку',
    icon: 'content',
    color: cyan,
    answer: 'Содержание карточки',
    description:
      'Создаст краткую суть и основное объяснение по описанию и требованиям. При необходимости предложит таблицы, диаграммы и формулы. Выберите блоки для добавления, затем расположите их вручную или командой оформления.',
  },
  suggest_recall_questions: {
    label: 'Предложи вопрос',
    icon: 'deck-action-review',
    color: cyan,
    answer: 'Вопросы для повторения',
    description: 'Предложит вопрос и ответ для самопроверки по памяти на основе содержимого карточки.',
  },
  suggest_card_quizzes: {
    label: 'Предложи тест',
    icon: 'deck-action-test',
    color: yellow,
    answer: 'Тесты',
    description: 'Создаст тест с вариантами ответа для проверки понимания материала карточки.',
  },
  suggest_diagram: {
    label: 'Предложи диаграмму',
    icon: 'diagram',
    color: coral,
    answer: 'Диаграмма',
    description: 'Предложит диаграмму по материалу всей карточки.',
  },
  suggest_card_table: {
    label: 'Предложи таблицу',
    icon: 'table',
    color: cyan,
    answer: 'Таблица',
    description:
      'Предложит компактную таблицу для сравнения, классификации или параметров по материалу всей карточки. Исходные блоки сохранятся.',
  },
  fill_table_cell: {
    label: 'Заполни ячейку',
    icon: 'edit',
    color: cyan,
    answer: 'Ячейка',
    description: 'Предложит короткое значение по заголовку и содержимому таблицы.',
  },
  evaluate_card: {
    label: 'Проверь карточку',
    icon: 'check',
    color: green,
    answer: 'Проверка карточки',
    description: 'Проверит выполнение требований к содержанию карточки и предложит улучшения.',
  },
  evaluate_deck: {
    label: 'Проверь колоду',
    icon: 'check',
    color: green,
    answer: 'Проверка колоды',
    description:
      'Проверяет, предусмотрены ли требования и заявленные результаты колоды в описаниях и требованиях секций маршрута «Все карточки». Показывает связанные секции, возможные пробелы и рекомендации. Карточки и их содержимое не анализируются.',
    tooltip: 'Проверяет требования колоды по описаниям и требованиям секций',
  },
  evaluate_section: {
    label: 'Проверь секцию',
    icon: 'check',
    color: green,
    answer: 'Проверка секции',
    description:
      'Проверяет, предусмотрены ли требования и заявленные результаты секции в описаниях и требованиях её карточек. Показывает связанные карточки, возможные пробелы и рекомендации. Содержимое полотен карточек не анализируется.',
    tooltip: 'Проверяет требования секции по описаниям и требованиям её карточек',
  },
  shorten_admin_text_block: {
    label: 'Сократи текст',
    icon: 'zoom-out',
    color: orange,
    answer: 'Сокращение текста',
    description:
      'Сделает выбранный текст короче: уберёт повторы и сократит формулировки, сохранив смысл. Обратная команда — «Дополни текст».',
  },
  simplify_admin_text_block: {
    label: 'Упрости объяснение',
    icon: 'text',
    color: cyan,
    answer: 'Упрощение объяснения',
    description:
      'Сделает выбранное объяснение проще: заменит сложные формулировки понятными, сохранив смысл. Обратная команда — «Углуби объяснение».',
  },
  expand_admin_text_block: {
    label: 'Дополни текст',
    icon: 'zoom-in',
    color: yellow,
    answer: 'Дополнение текста',
    description:
      'Сделает выбранный текст подробнее: добавит пояснения и пропущенные шаги, сохранив смысл. Обратная команда — «Сократи текст».',
  },
  deepen_admin_text_block: {
    label: 'Углуби объяснение',
    icon: 'sort-amount-down',
    color: green,
    answer: 'Углубление объяснения',
    description:
      'Сделает выбранное объяснение глубже: раскроет механизмы, условия и ограничения, сохранив смысл. Обратная команда — «Упрости объяснение».',
  },
  suggest_admin_supporting_example: {
    label: 'Приведи пример',
    icon: 'info',
    color: pink,
    answer: 'Пример',
    description: 'Предложит пример, который поможет понять выбранный текст.',
  },
  explain_term: {
    label: 'Объясни термин',
    icon: 'help',
    color: yellow,
    answer: 'Определение',
    description:
      'Кратко объяснит выделенный термин с учётом окружающего текста. Определение можно добавить отдельным текстовым блоком.',
  },
  suggest_improvement: {
    label: 'Предложи улучшение',
    icon: 'arrow-up',
    color: pink,
    answer: 'Улучшение содержимого',
    description:
      'Предложит смысловые улучшения карточки: логики объяснения, связей между блоками и согласованности материала.',
  },
  suggest_card_links: {
    label: 'Предложи ссылки',
    icon: 'link',
    color: cyan,
    answer: 'Ссылки на карточки',
    description:
      'Предложит по материалу всей карточки полезные переходы к другим карточкам этой колоды или подборки. Выберите точные фрагменты для вставки ссылок; связанные карточки без якоря можно открыть для просмотра.',
  },
  suggest_card_layout: {
    label: 'Измени оформление',
    icon: 'card-group-sections',
    color: orange,
    answer: 'Оформление карточки',
    description:
      'Сначала подберёт расположение блоков без сокращения содержания. Если материал не помещается, предложит ограниченное сокращение текста или подписей схем. Весь результат можно проверить до применения.',
  },
}

const assignmentHint = ' Описание и требования задаются в настройках карточки.'

export function actionDescription(action: AiAction, assessmentMode?: string): string {
  const { description } = actionTexts[action]
  if (action !== 'evaluate_card') return description
  const final = assessmentMode === 'final' ? ' Это итоговая проверка учебной программы с баллом.' : ''
  return description + assignmentHint + final
}

/* ---- Settings of an action ---- */

export interface Option {
  value: string
  label: string
  description?: string
  /** How a request with this choice reads. */
  request?: string
}

export const orientations: readonly Option[] = [
  { value: 'auto', label: 'Подобрать автоматически' },
  { value: 'preserve', label: 'Сохранить ориентацию' },
  { value: 'landscape', label: 'Альбомная' },
  { value: 'portrait', label: 'Книжная' },
]

export const diagramTypes: readonly Option[] = [
  { value: 'auto', label: 'Подобрать автоматически', description: 'Выбрать тип по связям в материале.' },
  { value: 'flowchart', label: 'Блок-схема', description: 'Процесс, развилки или направленные зависимости.' },
  {
    value: 'sequenceDiagram',
    label: 'Диаграмма последовательности',
    description: 'Участники и сообщения между ними во времени.',
  },
  {
    value: 'stateDiagram-v2',
    label: 'Диаграмма состояний',
    description: 'Состояния одного объекта и переходы между ними.',
  },
  {
    value: 'classDiagram',
    label: 'Диаграмма классов',
    description: 'Типы, их свойства, операции и структурные связи.',
  },
  {
    value: 'erDiagram',
    label: 'Диаграмма сущностей и связей',
    description: 'Сущности данных, связи и их кратность.',
  },
  { value: 'mindmap', label: 'Карта понятий', description: 'Тема и иерархия связанных понятий.' },
  { value: 'timeline', label: 'Хронология', description: 'События или периоды в хронологическом порядке.' },
  {
    value: 'pie',
    label: 'Круговая диаграмма',
    description: 'Числовые доли одного целого, явно указанные в материале.',
  },
]

export const questionLevels: readonly Option[] = [
  {
    value: 'basic',
    label: 'Базовый',
    description: 'Основные понятия и простые связи по материалу карточки.',
    request: 'базового уровня',
  },
  {
    value: 'advanced',
    label: 'Углубленный',
    description: 'Тонкости, взаимосвязи и условия, требующие подробного разбора.',
    request: 'углубленного уровня',
  },
]

export const questionFocuses: readonly Option[] = [
  {
    value: 'recall',
    label: 'Воспроизведение',
    description: 'Вспомнить факт, термин или определение.',
    request: 'воспроизведение',
  },
  {
    value: 'understanding',
    label: 'Понимание',
    description: 'Объяснить смысл и связи своими словами.',
    request: 'понимание',
  },
  {
    value: 'application',
    label: 'Применение',
    description: 'Использовать знания в задаче или конкретной ситуации.',
    request: 'применение',
  },
]

/** Only shortening and expanding have an amount to aim at. */
export function volumeOptions(action: AiAction): readonly Option[] {
  const expands = action === 'expand_admin_text_block'
  if (!expands && action !== 'shorten_admin_text_block') return []
  const sign = expands ? '+' : '−'
  return [
    { value: 'auto', label: 'По смыслу' },
    { value: 'quarter', label: `На четверть (${sign}25%)` },
    { value: 'third', label: `На треть (${sign}33%)` },
    { value: 'half', label: `Наполовину (${sign}50%)` },
    ...(expands ? [{ value: 'double', label: 'Вдвое (+100%)' }] : []),
  ]
}

export interface ActionSetting {
  /** The parameter of the request. */
  name: string
  label: string
  hint?: string
  options: readonly Option[]
  initial: string
}

const numberOptions = [2, 3, 4, 5, 6].map((count) => ({ value: String(count), label: String(count) }))

export function actionSettings(action: AiAction): ActionSetting[] {
  const volumes = volumeOptions(action)
  if (volumes.length) {
    const hint = 'Примерный ориентир. Сохранение смысла важнее точного объёма.'
    return [{ name: 'volume_change', label: 'Изменение объёма', hint, options: volumes, initial: 'auto' }]
  }
  switch (action) {
    case 'suggest_card_layout':
      return [{ name: 'orientation', label: 'Ориентация карточки', options: orientations, initial: 'auto' }]
    case 'suggest_diagram':
      return [{ name: 'diagram_type', label: 'Тип диаграммы', options: diagramTypes, initial: 'auto' }]
    case 'suggest_card_quizzes':
      return [
        {
          name: 'answer_options_count',
          label: 'Количество вариантов ответа',
          options: numberOptions,
          initial: '4',
        },
      ]
    case 'suggest_recall_questions':
      return [
        { name: 'level', label: 'Уровень', options: questionLevels, initial: 'basic' },
        { name: 'focus', label: 'Фокус', options: questionFocuses, initial: 'understanding' },
      ]
    default:
      return []
  }
}

/** The parameters of a request with these choices. */
export function actionParameters(action: AiAction, chosen: Record<string, string>): Record<string, unknown> {
  switch (action) {
    case 'suggest_card_layout':
      return { level: 'compact', orientation: chosen.orientation }
    case 'suggest_recall_questions':
      return { count: 1, level: chosen.level, focus: chosen.focus }
    case 'suggest_card_quizzes':
      return { count: 1, answer_options_count: Number(chosen.answer_options_count) }
    case 'suggest_diagram':
      return { diagram_type: chosen.diagram_type }
    default:
      return chosen.volume_change && chosen.volume_change !== 'auto' ? { volume_change: chosen.volume_change } : {}
  }
}

export const optionOf = (options: readonly Option[], value: unknown) => options.find((option) => option.value === value)

interface Requested {
  type: AiAction
  parameters?: Record<string, unknown> | null
  target?: { node_id?: string | null } | null
  repeat_scope?: { selection?: unknown } | null
}

const titles: Partial<Record<AiAction, string>> = {
  evaluate_deck: 'Проверка колоды',
  evaluate_section: 'Проверка секции',
}

/** The short name of a request, without its settings. */
export const requestTitle = (type: AiAction) => titles[type] ?? actionTexts[type]?.label ?? type

/** How a request reads in the conversation. */
export function requestLabel({ type, parameters, target, repeat_scope }: Requested): string {
  const asked = parameters ?? {}
  const base = requestTitle(type)
  const count = Number(asked.count) > 1 ? Number(asked.count) : 0
  switch (type) {
    case 'suggest_card_layout':
      return `${base} · Ориентация карточки: ${optionOf(orientations, asked.orientation)?.label ?? 'Не указана'}`
    case 'evaluate_card':
      return asked.mode === 'final' ? 'Итоговая оценка' : base
    case 'suggest_recall_questions': {
      const level = optionOf(questionLevels, asked.level)?.request
      const focus = optionOf(questionFocuses, asked.focus)?.request
      const many = count ? `Предложи вопросы (${count})` : base
      return many + (level ? ` ${level}` : '') + (focus ? ` с фокусом на ${focus}` : '')
    }
    case 'suggest_card_quizzes': {
      const options = Number(asked.answer_options_count)
      const many = count ? `Предложи тесты (${count})` : base
      return many + (options >= 2 && options <= 6 ? ` с ${options} вариантами ответа` : '')
    }
    case 'suggest_diagram': {
      const kind = optionOf(diagramTypes, asked.diagram_type)
      return kind ? `${base} · ${kind.label}` : base
    }
    case 'suggest_improvement':
      if (repeat_scope?.selection) return base
      return `${base} ${target?.node_id ? 'блока' : 'карточки'}`
    default:
      return base
  }
}

/* ---- The order of the buttons ---- */

const groups: Record<'improve' | 'text' | 'create' | 'check', readonly AiAction[]> = {
  improve: ['suggest_improvement', 'suggest_card_layout', 'suggest_card_links'],
  text: ['fill_table_cell', ...volumeActions, 'explain_term', 'suggest_admin_supporting_example'],
  create: [
    'generate_card_content',
    'suggest_recall_questions',
    'suggest_card_quizzes',
    'suggest_diagram',
    'suggest_card_table',
  ],
  check: ['evaluate_card', 'evaluate_section', 'evaluate_deck'],
}

export interface OfferedAction {
  action: AiAction
  /** Undefined when the server named none. */
  price?: number
  /** Something is missing, which `reason` explains. */
  unavailable: boolean
  disabled: boolean
  /** Was pressed a moment ago. It stays where it is, or the next press would start its neighbour. */
  starting: boolean
  reason?: string
}

/** What can be started now comes first, then what costs least. */
export function sortActions(offered: readonly OfferedAction[], priced: boolean): OfferedAction[] {
  const withText = offered.some(({ action }) => textActions.has(action))
  const order = [
    ...(withText ? groups.text : []),
    ...groups.improve,
    ...(withText ? [] : groups.text),
    ...(withText ? [...groups.create, ...groups.check] : [...groups.check, ...groups.create]),
  ]
  const late = ({ unavailable, disabled, starting, price }: OfferedAction) =>
    Number(!starting && (unavailable || disabled || (priced && price === undefined)))
  const cost = ({ price }: OfferedAction) => price ?? Number.MAX_VALUE
  return [...offered].sort(
    (a, b) => late(a) - late(b) || cost(a) - cost(b) || order.indexOf(a.action) - order.indexOf(b.action),
  )
}

/** Which actions make sense for what is open or selected. */
export function fitsContext(action: AiAction, context: { kind: string; nodeType?: string; hasText?: boolean }) {
  switch (context.kind) {
    case 'card':
      return !textActions.has(action) && !coverageActions.has(action) && action !== 'fill_table_cell'
    case 'deck':
      return action === 'evaluate_deck'
    case 'section':
      return action === 'evaluate_section'
    case 'table_cell':
      return context.hasText ? volumeActions.has(action) : action === 'fill_table_cell'
    case 'block':
      return context.nodeType === 'text' && textActions.has(action) && action !== 'explain_term'
    case 'selection':
      if (context.nodeType === 'text') return textActions.has(action)
      return context.nodeType === 'table' && textActions.has(action) && action !== 'suggest_admin_supporting_example'
    default:
      return false
  }
}
