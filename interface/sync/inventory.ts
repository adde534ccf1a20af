import { onFirstUse } from '@/shared/text'

/** What the device keeps of the account's materials, as the library lists it. */
export interface Inventory {
  items: DownloadItem[]
  /** Materials that are to be kept here. */
  expected: string[]
  /** Materials that the user doesn't want here. */
  excluded: string[]
  /** Decks of the user's own. */
  editable: string[]
  /** Decks that can be opened on the web site. */
  onlineIds: string[]
  /** Decks whose edits the server doesn't have yet. */
  protected: string[]
  reservedBytes: number
  quotaBytes: number
  availableBytes: number | null
}

export type DownloadState =
  'queued' | 'checking' | 'ready' | 'failed' | 'no_space' | 'quota' | 'repair' | 'stale' | 'deleted' | 'blocked'

export interface DownloadItem {
  id: string
  kind: 'deck' | 'program'
  title: string
  state: DownloadState
  thumbnailsComplete: number
  /** Usable as it was before, while a newer state is on its way. */
  cached: number
  /** Images that the server couldn't deliver: their cards are here without them. */
  undeliverable?: number
}

export const expectedItems = ({ items, expected }: Inventory) => {
  const wanted = new Set(expected)
  return items.filter(({ id }) => wanted.has(id))
}

export const isComplete = (item: DownloadItem) => item.state === 'ready' && Boolean(item.thumbnailsComplete)

export const isUsable = (item: DownloadItem | undefined) =>
  item !== undefined && (isComplete(item) || Boolean(item.cached))

/**
 * Whether a deck can be opened on this device. The user's own come with synchronisation; a download only completes them,
 * and must not take away what was made here while it waits or when it fails.
 */
export function isOnDevice(deck: string, { items, excluded, editable, protected: unsent }: Inventory) {
  if (excluded.includes(deck)) return false
  const download = items.find(({ id }) => id === deck)
  return isUsable(download) || unsent.includes(deck) || editable.includes(deck)
}

const mib = 1024 * 1024
const gib = 1024 * mib
const number = onFirstUse(() => new Intl.NumberFormat('ru-RU', { maximumFractionDigits: 1 }))

/** "1,5 ГБ", "500 МБ" */
export const spaceText = (bytes: number) =>
  bytes >= gib ? `${number().format(bytes / gib)} ГБ` : `${number().format(Math.floor(bytes / mib))} МБ`
