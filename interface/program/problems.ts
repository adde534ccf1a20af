const messages: Record<string, string> = {
  program_access_changed: 'Доступ к программе изменился.',
  program_ai_snapshot_changed: 'Карточки конспекта изменились. Откройте актуальный маршрут и повторите проверку.',
  program_notes_route_changed: 'Работа с конспектом изменилась. Откройте актуальный маршрут программы.',
  program_module_updated: 'Модуль обновлён. Откройте программу и начните обновлённый модуль.',
  program_cycle_changed: 'Прохождение программы изменилось. Откройте актуальный маршрут.',
  program_cycle_definition_changed: 'Материалы программы изменились. Откройте обновлённый маршрут.',
  program_diagnostic_definition_changed: 'Вопросы диагностики изменились. Откройте её снова.',
  program_study_definition_changed: 'Состав занятия изменился. Откройте обновлённый маршрут.',
  program_final_definition_changed: 'Состав итогового теста изменился. Откройте актуальный маршрут.',
  program_test_changed: 'Тест изменился или его проходят на другом устройстве. Откройте актуальный маршрут.',
  program_review_changed: 'Вопросы повторения изменились. Откройте контрольную точку снова.',
  program_study_item_not_current: 'Положение в маршруте изменилось. Откройте программу снова.',
}

/** What is said about a program whose state shows a problem, and about an action that the server refused. */
export const programProblem = (code: string | null) =>
  messages[code ?? ''] ?? 'Не удалось синхронизировать действие в программе.'
export const receiptProblem = (code: string | null) =>
  messages[code ?? ''] ?? 'Не удалось применить действие к программе.'

/** For a screen whose work is no longer the program's: says why, when the server has refused what was done here. */
export const notCurrent = ({ refused }: { refused?: string | null }, otherwise: string) =>
  Object.assign(new Error(refused ? receiptProblem(refused) : otherwise), { code: 'program_step_over' })
