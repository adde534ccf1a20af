import { errorCode, errorText } from '@/shared/errors'
import { recordOf } from './foreign'
import { isActive, isRefusal, type AiOperation } from './types'

export const assignmentMessage =
  'Для генерации и проверки заполните «Описание карточки» и добавьте хотя бы одно требование в «Требования к содержанию» в настройках карточки.'

const expired = 'Срок восстановления истёк. Прошлый исход запроса установить не удалось.'

/** What the server's refusals mean for the user. */
export const refusals: Record<string, string> = {
  ai_actor_pending_limit: 'Достигнут общий лимит. Дождитесь завершения запроса.',
  ai_workspace_pending_limit: 'Достигнут лимит активных запросов в рабочем пространстве.',
  ai_global_pending_limit: 'Общая очередь AI заполнена. Попробуйте снова позже.',
  ai_request_invalid: 'Сохранённая команда больше недоступна. Запустите новый запрос.',
  ai_request_expired: expired,
  access_revoked: 'Запрос закрыт. Доступ к колоде прекращён.',
  ai_link_catalog_empty: 'В колоде пока нет других карточек для ссылок.',
  ai_link_input_too_large: 'Материала слишком много для подбора ссылок. Сократите карточку.',
  ai_link_context_unavailable: 'Подбор ссылок для этой карточки недоступен.',
  ai_link_source_outside_context: 'Карточка больше не относится к этой колоде. Запустите команду заново.',
  ai_link_target_unavailable: 'Связанная карточка недоступна. Выберите другую ссылку.',
  ai_link_result_unavailable: 'Предложенные ссылки больше недоступны. Запустите команду заново.',
  ai_link_ranges_conflict: 'Выберите только один вариант для пересекающихся фрагментов.',
  ai_layout_input_too_large: 'Содержимого слишком много для оформления. Разделите материал на несколько карточек.',
  ai_layout_model_budget: 'Умное оформление сейчас недоступно. Попробуйте снова позже.',
  ai_cell_unavailable: 'Ячейка недоступна. Выберите другую ячейку.',
  ai_cell_not_empty: 'В ячейке уже есть текст. Выберите пустую ячейку.',
  ai_selection_invalid: 'Выделение устарело. Выделите фрагмент заново.',
  ai_coverage_fields_required: 'Для проверки заполните описание и требования.',
  ai_coverage_sections_required: 'Для проверки добавьте секции в маршрут «Все карточки».',
  ai_coverage_cards_required: 'Для проверки добавьте карточки в секцию.',
  ai_coverage_metadata_required: 'Для проверки заполните описания и требования вложенных материалов.',
  ai_coverage_input_too_large: 'Описаний и требований слишком много для одной проверки. Сократите их.',
  ai_assignment_required: assignmentMessage,
  ai_assessment_source_unavailable: 'Карточка-источник недоступна. Проверьте источники в настройках карточки.',
  ai_assessment_render_size: 'Карточка слишком велика для проверки. Уменьшите её содержимое.',
  ai_assessment_asset_unavailable: 'Изображение карточки недоступно. Восстановите его и повторите запуск.',
  ai_assessment_snapshot_mismatch: 'Карточка изменилась во время подготовки. Повторите запуск.',
  ai_assessment_disabled: 'Проверка этой карточки отключена.',
  ai_assessment_final_program_required: 'Итоговая оценка доступна только в учебной программе.',
  ai_program_purchase_required: 'Для проверки нужна приобретённая программа.',
  ai_program_access_required: 'Нет доступа к программе этой карточки.',
  ai_assessment_cycle_closed: 'Прохождение программы завершено. Проверка больше недоступна.',
  ai_assessment_pending: 'Карточка уже проверяется. Дождитесь результата.',
  ai_assessment_required: 'Сначала проверьте карточку.',
  ai_assessment_final_not_due: 'Итоговая оценка откроется в конце программы.',
  ai_assessment_recommendation_not_due: 'Рекомендации к этой карточке пока недоступны.',
  ai_program_right_reserved: 'Включённая в программу проверка уже выполняется.',
  ai_units_insufficient: 'Недостаточно AI-единиц. Следующая выдача указана в балансе.',
  ai_price_changed: 'Цена действия обновилась. Проверьте новую цену перед запуском.',
  ai_financial_unavailable: 'Действие временно недоступно. AI-единицы сохранены.',
  ai_queue_full: 'Очередь AI заполнена. Попробуйте снова позже.',
  ai_cancel_unavailable: 'Запрос уже передан на выполнение.',
  ai_disabled: 'AI выключен для этого раздела.',
  ai_admin_required: 'Действие доступно только администратору.',
  ai_scope_forbidden: 'Нет права на использование AI для этой цели.',
  ai_target_unavailable: 'Карточка удалена. Применение недоступно',
  ai_route_unavailable: 'Нет связи с AI. Попробуйте снова позже.',
  ai_table_card_size_unsupported: 'Для таблицы выберите стандартный формат карточки.',
  ai_input_empty: 'Добавьте содержимое и повторите запуск.',
  ai_input_too_large: 'Содержимое превышает технический предел размера входа.',
  ai_full_capacity_confirmation_required: 'Все места заняты. Повторите запуск с подтверждением.',
  ai_idempotency_conflict: 'Содержимое запроса изменилось. Запустите действие заново.',
  ai_scope_mismatch: 'Изменился рабочий черновик. Откройте актуальную карточку.',
}

/** The text for a code, a decision's reason or whatever a request failed with. */
export function aiMessage(failure: unknown): string {
  if (typeof failure === 'string' && Object.hasOwn(refusals, failure)) return refusals[failure]!
  const code = codeOf(failure)
  if (code && Object.hasOwn(refusals, code)) return refusals[code]!
  return errorText(failure, 'Не удалось выполнить действие AI.')
}

/** A server error carries its code in `data`, a command's error in itself. */
export function codeOf(failure: unknown): string | undefined {
  return errorCode(recordOf(failure).data) ?? errorCode(failure)
}

const anyFailure: Record<string, string> = {
  ai_input_empty: 'Нужно добавить содержимое',
  ai_layout_protected_content_lost: 'Модель изменила защищённые фрагменты карточки. Оформление не применено.',
  ai_input_too_large: 'Слишком много содержимого',
  ai_text_node_required: 'Нужен текстовый блок',
  ai_text_volume_unmet: 'Модель не достигла выбранного объёма текста. Попробуйте снова или измените настройку.',
  ai_invalid_output_exhausted: 'Ответ модели не прошёл проверку корректности. Изменения не применены.',
}

const failures: Record<string, string> = {
  ai_layout_input_too_large:
    'Умное оформление не смогло подготовить запрос допустимого размера. Разделите материал на несколько карточек.',
  ai_layout_model_budget:
    'Умное оформление недоступно для выбранной модели. Обратитесь к администратору или повторите позже.',
  ai_assessment_render_failed:
    'Не удалось отобразить карточку целиком. Проверка сохранена: повторите запуск после восстановления рендера.',
  financial_unavailable: 'Действие временно недоступно. Резерв AI-единиц возвращён.',
  unexpected_model: 'Подключение приостановлено для проверки. AI-единицы возвращены.',
  ai_assessment_image_invalid: 'Не удалось проверить изображение карточки. Повторите запуск.',
  ai_assessment_render_unavailable: 'Сервис снимков временно недоступен. Повторите запуск позже.',
  ai_assessment_asset_unavailable: 'Изображение карточки недоступно. Восстановите его и повторите запуск.',
  ai_assessment_snapshot_mismatch: 'Не удалось проверить целостность снимка. Повторите запуск.',
  queue_timeout: 'Истекло ожидание очереди. Повторите запуск.',
  timeout: 'Превышено время ожидания ответа. Запустите команду ещё раз.',
  route_unavailable: 'Нет связи с AI-адаптером. Повторите запуск после подключения.',
  unavailable: 'AI-адаптер не принял запрос. Повторите запуск позже.',
  rate_limited: 'Превышен лимит запросов модели. Повторите запуск позже.',
  crash: 'Процесс генерации завершился с ошибкой. Повторите запуск.',
  unknown_outcome: 'Связь с моделью прервалась. Результат запроса неизвестен.',
  ai_disabled: 'AI выключен для этого раздела.',
  access_revoked: 'Нет права на выполнение операции.',
  input_too_large:
    'Содержимого слишком много для одного запроса. Сократите материал или разделите его на несколько карточек.',
}

export const reservedMessage = 'Проверяем результат команды. Единицы пока зарезервированы.'

export const statusNames = {
  queued: 'В очереди',
  running: 'Выполняется',
  completed: 'Готово',
  failed: 'Ошибка',
  cancelled: 'Отменено',
} as const

/** What an operation without an answer to show has come to. */
export function stateText(operation: AiOperation): string {
  const { error_code: code, status, units_state: units } = operation
  if (code && Object.hasOwn(anyFailure, code)) return anyFailure[code]!
  if (status === 'failed') {
    if (units === 'reserved') return reservedMessage
    if (units === 'released') {
      return 'Не удалось выполнить команду. AI-единицы за неё не списаны. Попробуйте ещё раз чуть позже.'
    }
    if (code && Object.hasOwn(failures, code)) return failures[code]!
    return 'Не удалось завершить операцию. Попробуйте позже.'
  }
  if (isActive(operation) && operation.phase === 'preparing_images') return 'Подготовка снимков карточек'
  if (isRefusal(operation)) return 'Модель отказалась от генерации.'
  return statusNames[status] ?? ''
}
