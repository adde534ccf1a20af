export type SortOrder = 'asc' | 'desc'
export interface SortOption {
  value: string
  label: string
}
