import { errorCode } from '@/shared/errors'
import { SyncFailure, type Send } from '@/native/requests'

const restMs = 60_000

export interface GateHost {
  remote: Send
  /** The account is still the open one. */
  isActive: () => boolean
  /** Its server can be reached. */
  isOnline: () => boolean
  /** In milliseconds since 1970. */
  now?: () => number
}

/** Every request of a synchronisation passes here, so that one wish of the server to rest stops them all. */
export class ServerGate {
  private restUntil = 0
  private readonly now: () => number

  constructor(private readonly host: GateHost) {
    this.now = host.now ?? Date.now
  }

  get isOpen() {
    return this.host.isActive() && this.host.isOnline()
  }

  /** Why nothing may be sent for now, after the server asked to wait. */
  get rest(): SyncFailure | undefined {
    return this.restUntil > this.now()
      ? new SyncFailure('Сервер просит подождать перед повтором.', 'http_429')
      : undefined
  }

  check() {
    if (!this.isOpen) throw new SyncFailure('Синхронизация приостановлена.')
  }

  readonly request: Send = async <T>(request: { type: string }): Promise<T> => {
    this.check()
    const { rest } = this
    if (rest) throw rest
    try {
      const answer = await this.host.remote<T>(request)
      this.check()
      return answer
    } catch (error) {
      if (errorCode(error) === 'http_429') this.restUntil = this.now() + restMs
      throw error
    }
  }
}
