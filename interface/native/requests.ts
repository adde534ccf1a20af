/** One request to the library's synchronisation or to the server. Members that are undefined aren't sent. */
export type Send = <T = unknown>(request: { type: string } & Record<string, unknown>) => Promise<T>

/** A failure that the exchange itself found; the library's and the server's arrive as their error values. */
export class SyncFailure extends Error {
  override readonly name = 'SyncFailure'
  constructor(
    message: string,
    readonly code?: string,
  ) {
    super(message)
  }
}

/** Where the local library stands; the native half keeps it between starts. */
export interface SyncState {
  cursor: string | null
  /** Both in Unix seconds. */
  lastSuccess: number | null
  retryAfter: number | null
  needsSnapshot: boolean
  /** Versions of the records, by their kinds. */
  projections: Record<string, number>
  /** Edits not yet with the server, those in conflict included. */
  pending: number
  conflicts: number
  /** Edits that wait for those in conflict. */
  held?: number
  /** Edits that stay here until the server gives their deck back; `pending` leaves them out. */
  withdrawn?: number
  frozen: number
  localFailures: number
  /** Why the server doesn't take waiting edits. */
  blocked: string | null
}

export interface SyncStatus extends Partial<SyncState> {
  phase: 'idle' | 'pending' | 'syncing' | 'ready' | 'error'
  /** Edits were put on top of the server's versions and wait to be sent again. */
  rebased?: boolean | number
  automaticallyResolved?: number
  /** Work on what another device had deleted: it was kept as something new. */
  rescued?: number
  /** Cards that other devices had written in when their deck was deleted here: kept likewise. */
  rescuedUnseen?: number
  /** Ratings that the server refused because their questions have changed or are gone; told once. */
  ratingsDropped?: number
  /** Runs and tests, and ratings from before the account, that won't go into it; told once. */
  learningLeftOnDevice?: number
  /** The server has just withdrawn a deck with edits that it doesn't have. */
  leftBehind?: boolean
  /** Images of the account's own cards that the server couldn't deliver. */
  undeliverable?: number
  error?: unknown
}

export interface AssetReference {
  assetId: string
  bytesHash: string
  mimeType: string
  byteCount: number
}

/** How many edits the next synchronisation can send. */
export const sendable = ({ pending = 0, conflicts = 0, held = 0 }: Partial<SyncState>) => pending - conflicts - held
