/** A part of a card that two sides changed in different ways. */
export interface ConflictPart {
  kind: string
  type?: string
  position?: number
}

const parts: Record<string, string> = {
  title: 'Название',
  description: 'Описание',
  assignment: 'Задание',
  tags: 'Теги',
  recallItems: 'Вопросы для повторения',
  quizzes: 'Тестовые вопросы',
  links: 'Ссылки в карточке',
  structure: 'Структура карточки',
}
const blocks: Record<string, string> = {
  text: 'текст',
  image: 'изображение',
  shape: 'фигура',
  table: 'таблица',
  code: 'код',
  formula: 'формула',
  diagram: 'диаграмма',
}

export const partText = ({ kind, type, position }: ConflictPart) =>
  kind === 'block' ? `Блок №${position}${type && blocks[type] ? ` (${blocks[type]})` : ''}` : (parts[kind] ?? kind)
