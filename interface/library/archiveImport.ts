import type { ArchiveImportSummary } from '@/native/bridge'
import type { ProcessStep } from '@/shared/ProcessProgressModal.vue'

/** A failure whose message is a finished sentence for the user. */
export class DeckImportError extends Error {
  override readonly name = 'DeckImportError'
}

/** Answers null when the user cancelled the file chooser. */
export type ImportArchive = (intent?: string) => Promise<ArchiveImportSummary | null>

export type ImportStage = 'select' | 'validating' | 'success' | 'error' | 'duplicate'

export const importDescriptions: Record<ImportStage, string> = {
  select: 'Выберите файл колоды: мы проверим его и добавим колоду в библиотеку.',
  validating: 'Показываем каждый этап и количество обработанных карточек.',
  success: 'Колода добавлена в библиотеку и готова к работе.',
  error: 'Импорт не завершён. Выберите другой файл или повторите позже.',
  duplicate: 'Файл в порядке, но второй раз та же колода не добавляется.',
}

export const importStatus: Record<ImportStage, string> = {
  select: 'Ожидание',
  validating: 'Проверка',
  success: 'Готово',
  error: 'Ошибка',
  duplicate: 'Уже в библиотеке',
}

const steps = [
  { id: 'upload', title: 'Чтение архива', description: 'Открываем выбранный файл', threshold: 0 },
  {
    id: 'validate',
    title: 'Проверка содержимого',
    description: 'Сверяем структуру, карточки и изображения',
    threshold: 1,
  },
  { id: 'import', title: 'Импорт в библиотеку', description: 'Создаём колоду и связываем материалы', threshold: 3 },
]
const positions: Record<ImportStage, number> = { select: -1, validating: 1, duplicate: 2, success: 4, error: -1 }

/** The native half reads, checks and imports in one go: a failure belongs to the check. */
export function importSteps(stage: ImportStage): ProcessStep[] {
  const position = positions[stage]
  const failed = steps.findIndex(({ id }) => id === 'validate')
  return steps.map(({ threshold, ...step }, index) => {
    if (stage === 'error') return { ...step, state: index < failed ? 'done' : index === failed ? 'error' : 'pending' }
    if (stage === 'success' || position > threshold) return { ...step, state: 'done' }
    return { ...step, state: position === threshold ? 'active' : 'pending' }
  })
}

export const importWarnings = (summary: ArchiveImportSummary | undefined) =>
  (summary?.warnings ?? []).filter((warning) => warning !== 'Скрытые шаблоны заметок пропущены.')
