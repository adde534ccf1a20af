/** The export of a deck as an archive: by the account server, or from this device while the server is away. */

import { formatBytes } from '@/shared/formatBytes'
import type { ProcessStep } from '@/shared/ProcessProgressModal.vue'
import { isNotFound } from '@/shared/errors'
import { stepState } from '@/shared/processSteps'

/** The server's operation, as it answers it. */
export interface ExportOperation {
  id: string
  status: 'queued' | 'processing' | 'ready' | 'failed'
  error_message?: string | null
  expires_at?: string | null
  cards_count?: number
  assets_count?: number
  bytes?: number
  warnings?: string[]
}

/** What the desktop page offers for exports. */
export interface DeckArchiveExport {
  available: boolean
  /** The account server can be reached. */
  online: boolean
  /** Writing the copy of this device takes the server's permission, which lasts for a while. */
  needsPermission?: boolean
  start(deckId: string): Promise<ExportOperation>
  status(exportId: string): Promise<ExportOperation>
  /** Answers false when the user cancelled the file chooser. */
  save(exportId: string): Promise<boolean>
  saveLocal?(deckId: string): Promise<boolean>
}

export type ExportStage = 'requesting' | 'queued' | 'processing' | 'downloading' | 'success' | 'error'
export type ExportStep = 'request' | 'prepare' | 'download'

const POLL_MS = 2500
const LIMIT_MS = 600_000

const pause = () => new Promise((resolve) => setTimeout(resolve, POLL_MS))

const isUsable = (operation: ExportOperation) =>
  operation.status !== 'failed' && !(operation.expires_at && Date.parse(operation.expires_at) <= Date.now())

/** Remembers the operations of this window, so that a retry continues the archive that is being made. */
export class DeckExporter {
  private readonly operations = new Map<string, ExportOperation>()

  constructor(private readonly channel: () => DeckArchiveExport | undefined) {}

  /** Whether the copy on this device is written, without the server. */
  get isLocal() {
    const channel = this.channel()
    return Boolean(channel && !channel.online && channel.saveLocal)
  }

  /** The library has changed: an archive that was made before lacks that. */
  forget() {
    this.operations.clear()
  }

  /** Answers false when the user cancelled the file chooser. */
  async run(deckId: string, report: (stage: ExportStage, operation?: ExportOperation) => void): Promise<boolean> {
    const channel = this.channel()
    if (this.isLocal) {
      report('downloading')
      return channel!.saveLocal!(deckId)
    }
    if (!channel?.available) throw new Error('Для экспорта колоды нужно подключение к серверу.')

    try {
      return await this.fetch(channel, deckId, report)
    } catch (error) {
      // The server no longer has the archive, so the next try must ask for another.
      if (isNotFound(error)) this.operations.delete(deckId)
      throw error
    }
  }

  private async fetch(
    channel: DeckArchiveExport,
    deckId: string,
    report: (stage: ExportStage, operation?: ExportOperation) => void,
  ) {
    report('requesting')
    const known = this.operations.get(deckId)
    let operation = known && isUsable(known) ? known : await channel.start(deckId)
    const deadline = Date.now() + LIMIT_MS
    while (operation.status !== 'ready') {
      this.operations.set(deckId, operation)
      if (operation.status === 'failed') throw new Error(operation.error_message || 'Не удалось подготовить архив')
      if (Date.now() >= deadline) throw new Error('Архив ещё готовится. Повторите проверку позже.')
      report(operation.status, operation)
      await pause()
      operation = await channel.status(operation.id)
    }
    this.operations.set(deckId, operation)
    report('downloading', operation)
    const saved = await channel.save(operation.id)
    // The next export must hold the edits made since.
    if (saved) this.operations.delete(deckId)
    return saved
  }
}

const stageLabels: Record<ExportStage, string> = {
  requesting: 'Подготовка',
  queued: 'В очереди',
  processing: 'Создание архива',
  downloading: 'Скачивание',
  success: 'Готово',
  error: 'Ошибка',
}

const progressTitles: Partial<Record<ExportStage, string>> = {
  requesting: 'Проверяем колоду',
  queued: 'Экспорт скоро начнётся',
  processing: 'Собираем архив колоды',
  downloading: 'Передаём архив на устройство',
  success: 'Архив скачан',
}

/** Nothing is fetched when the copy of this device is written. */
const localLabels: typeof progressTitles = { downloading: 'Сохранение' }
const localTitles: typeof progressTitles = { downloading: 'Сохраняем файл', success: 'Файл сохранён' }

export const stageTexts = (stage: ExportStage, isLocal: boolean) => ({
  label: (isLocal && localLabels[stage]) || stageLabels[stage],
  title: (isLocal && localTitles[stage]) || progressTitles[stage],
})

export const stepOf = (stage: ExportStage): ExportStep =>
  stage === 'requesting' ? 'request' : stage === 'queued' || stage === 'processing' ? 'prepare' : 'download'

export function exportSteps(stage: ExportStage, reached: ExportStep, isLocal: boolean): ProcessStep[] {
  const steps: Omit<ProcessStep, 'state'>[] = [
    { id: 'request', title: 'Проверка колоды', description: 'Проверяем доступ и параметры экспорта' },
    {
      id: 'prepare',
      title: 'Подготовка архива',
      description: 'Собираем карточки, структуру и изображения',
    },
    isLocal
      ? { id: 'download', title: 'Сохранение файла', description: 'Записываем файл .sorvela в выбранное место' }
      : { id: 'download', title: 'Скачивание файла', description: 'Передаём готовый файл .sorvela на устройство' },
  ]
  const position = stage === 'success' ? steps.length : steps.findIndex((step) => step.id === reached)
  return steps.map((step, at) => ({ ...step, state: stepState(at, position, stage === 'error') }))
}

export function exportMetrics(operation?: ExportOperation) {
  if (!operation) return []
  const { cards_count: cards, assets_count: assets, bytes } = operation
  return [
    ...(cards === undefined ? [] : [{ label: 'Карточки', value: String(cards) }]),
    ...(assets === undefined ? [] : [{ label: 'Изображения', value: String(assets) }]),
    ...(bytes === undefined ? [] : [{ label: 'Размер архива', value: formatBytes(bytes) }]),
  ]
}
