import type { Thumbnail } from '@/material/types'

export function placeholderText(thumbnail: Thumbnail | null | undefined, emptyText?: string, loading = false): string {
  const status = thumbnail?.status ?? 'missing'
  if (thumbnail?.url) return status === 'stale' ? 'Обновляется' : ''
  if (loading || status === 'pending' || status === 'stale') return 'Готовится'
  return emptyText ?? (status === 'ready' ? 'Превью' : 'Нет превью')
}
