import type { SyncStage } from './runner'

export const updateText = 'Обновите Сорвелу для продолжения синхронизации.'

/** What a synchronisation didn't manage, by the stage that failed. */
export const stageFailure = ({ code, stage }: { code?: string; stage?: SyncStage } = {}) =>
  code === 'local_no_space'
    ? 'На диске не осталось места'
    : {
        learning: 'Не удалось обновить учебные данные',
        catalog: 'Не удалось обновить список материалов',
        downloads: 'Не удалось подготовить материалы для офлайна',
        changes: 'Обмен с сервером прерван',
      }[stage ?? 'changes']
