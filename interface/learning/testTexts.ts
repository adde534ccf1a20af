import { pluralForm } from '@/shared/text'
import { withoutSection, type TestView } from './testEngine'

/** The words of a test by its kind. */
export function testWords(kind: TestView['assessmentKind'] | undefined) {
  switch (kind) {
    case 'diagnostic':
      return {
        name: 'Диагностика',
        completed: 'Диагностика завершена',
        complete: 'Завершить диагностику',
        leave: 'выйти из диагностики',
      }
    case 'program_final':
      return {
        name: 'Проверка',
        completed: 'Проверка завершена',
        complete: 'Завершить проверку',
        leave: 'Выйти из проверки',
      }
    default:
      return {
        name: 'Тест',
        completed: 'Тест завершён',
        complete: 'Завершить тест',
        leave: 'выйти из режима тестирования',
      }
  }
}

export function testSummary({ assessmentKind, result, total, routeTitle, programParticipationId }: TestView): string {
  if (!result) return ''
  const correct = `Верно ${result.correctIndependent + result.correctWithContext} из ${total}`
  if (assessmentKind === 'program_final') return `${correct}. Итоговая оценка сохранена в истории программы.`
  if (programParticipationId) return `${correct}. Диагностика определила секции для изучения.`
  if (assessmentKind === 'route_test') return `${correct} по маршруту «${routeTitle}».`
  // Sections mean nothing to whoever has made none.
  if (result.sections?.every((section) => section.title === withoutSection)) return `${correct}.`
  const selected = result.sections?.filter((section) => section.selectedForRoute).length ?? 0
  if (!selected) return 'Дополнительных секций для проработки не найдено.'
  const chosen = pluralForm(selected, ['выбрана', 'выбрано', 'выбрано'])
  return `Для проработки ${chosen} ${selected} ${pluralForm(selected, ['секция', 'секции', 'секций'])}.`
}
