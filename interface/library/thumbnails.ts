import type { Thumbnail } from '@/material/types'

export function placeholderText(thumbnail: Thumbnail | null | undefined, emptyText?: string): string {
  const status = thumbnail?.status ?? 'missing'
  if (thumbnail?.url) return status === 'stale' ? 'Обновляется' : ''
  if (status === 'pending' || status === 'stale') return 'Готовится'
  return emptyText ?? (status === 'ready' ? 'Превью' : 'Нет превью')
}
