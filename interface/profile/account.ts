import type { Ref } from 'vue'
import type { AccountIdentity, AccountProfile, ReadyStatus } from '@/native/bridge'
import { server } from '@/native/bridge'

/** What the interface knows of the connection to the account server. */
export interface Connection {
  /** The server accepted this device's session when it was last asked. The system's own idea of a network is no help. */
  online: Ref<boolean>
  /** The server was asked at least once. */
  checked: Ref<boolean>
  /** Asks it now. */
  check(): Promise<void>
  /** Reads what the device itself knows, without the server. */
  read(): Promise<void>
}

/** The account whose library is open. Its getters are reactive. */
export class Account {
  constructor(
    readonly identity: AccountIdentity,
    private readonly status: Ref<ReadyStatus>,
    private readonly connection: Connection,
    /** False for good once another profile takes over or the window closes. */
    readonly isCurrent: () => boolean,
  ) {}

  /** Its materials may be worked with. */
  isActive = () => this.isCurrent() && this.canRead

  get profile(): AccountProfile {
    return this.status.value.profile
  }
  get planId() {
    return this.status.value.plan_id
  }
  get isPlatformAdmin() {
    return this.status.value.is_platform_admin
  }
  get canRead() {
    return this.status.value.can_read_own
  }
  get canWrite() {
    return this.status.value.can_create
  }
  get online() {
    return this.connection.online.value
  }
  get connectionChecked() {
    return this.connection.checked.value
  }

  checkConnection = () => this.connection.check()
  refresh = () => this.connection.read()
  /** A request of the synchronisation to the server. */
  sync = <T>(request: Record<string, unknown>) => server.sync<T>(this.identity, request)
}

/** Its answer to edits made here, also to those that it refused the last time, or all learning of a deck. */
export type AwaitedLearning = 'edits' | 'refused' | 'download' | null

/** What is to be learned: a deck, or any of them. */
export interface LearningPlan {
  deck?: string
  review?: boolean
}

/**
 * What goes on for an account's library beside its screens: synchronisation, downloads, pictures. Made with the account's
 * profile and called by the window that holds it.
 */
export interface LibraryWork {
  /** Reactive: materials are on their way. */
  readonly working: boolean
  /** Reactive: edits and results that the server has yet to receive. */
  readonly pending: number
  /** The server accepted the session: after signing in, and at every check of the connection from then on. */
  connected(): void
  /** It can't be reached, or refused. */
  disconnected(): void
  /** The user came back to the window, perhaps from another device. */
  returned(): void
  /** Something was changed that other devices should have soon. */
  run(): void
  /** Answers or ratings were stored: they are sent once the learner rests. */
  learned(): void
  /** The learner left a session: what waited for a rest is sent, for the next device to know of it. */
  rested(): void
  /** What only the server can give before the material is learned as it is now. */
  awaitedLearning(plan: LearningPlan): Promise<AwaitedLearning>
  /** Ends when that is here, or when the synchronisation that should have brought it is over. */
  bringLearning(plan: LearningPlan): Promise<void>
  /** Another window of the application changed the library. */
  libraryChanged(): void
  /** Nothing new begins from here on: the user signs out or closes the window. `run` and `connected` end the pause. */
  pause(): void
  /** Sends what still waits, before the window closes. */
  flush(): Promise<unknown>
  /** What a report of a fault tells about it. */
  incidentState(): Record<string, unknown>
}
