import { refreshCatalog, type Catalog } from './catalog'
import type { SyncExchange } from './exchange'
import type { ServerGate } from './serverGate'

export type SyncStage = 'changes' | 'catalog' | 'downloads' | 'learning'
export type SyncPhase = SyncStage | 'idle' | 'settled' | 'error'

/** Materials kept on the device. */
export interface Downloads extends Catalog {
  run(): Promise<void>
  retryFailed(): Promise<unknown>
}

export interface RunnerHost {
  gate: ServerGate
  exchange: SyncExchange
  downloads: Downloads
  /** Brings what was learned on other devices. */
  importLearning?: () => Promise<void>
  /** With a failure comes the stage that it ended. */
  onPhase: (phase: SyncPhase, failure?: unknown, stage?: SyncStage) => void
}

/** Runs whole synchronisations, one at a time, whoever asks and however often. */
export class SyncRunner {
  private current?: Promise<void>
  private rescan = false
  private manual = false
  private full = false
  private hadCatalog = false

  constructor(private readonly host: RunnerHost) {}

  /**
   * Asks for a pass. `manual`: the user did, so failed downloads are tried again. `full`: everything is read anew.
   * Answers the pass under way; it never fails, `onPhase` tells how it went.
   */
  run(manual = false, full = false): Promise<void> | undefined {
    const { gate, onPhase } = this.host
    if (!gate.isOpen) return undefined
    const { rest } = gate
    if (rest) {
      onPhase('error', rest, 'changes')
      return this.current
    }
    this.rescan = true
    this.manual ||= manual
    this.full ||= full
    this.current ??= this.drain()
    return this.current
  }

  /** No further pass follows; the one under way ends as soon as the server counts as out of reach. */
  pause() {
    this.rescan = this.manual = this.full = false
  }

  private async drain() {
    const { gate, onPhase } = this.host
    // Lets `run` keep this drain before it can end.
    await Promise.resolve()
    try {
      while (this.rescan && gate.isOpen) {
        let stage: SyncStage = 'changes'
        try {
          await this.pass((next) => {
            stage = next
            // The first time there is no list of materials yet, and that is what the user waits for.
            onPhase(next === 'changes' && !this.hadCatalog ? 'catalog' : next)
          })
          onPhase('settled')
        } catch (error) {
          if (gate.isOpen) onPhase('error', error, stage)
        }
      }
    } finally {
      this.current = undefined
    }
  }

  private async pass(enter: (stage: SyncStage) => void) {
    const { gate, exchange, downloads, importLearning } = this.host
    const { manual, full } = this
    this.rescan = this.manual = this.full = false

    enter('changes')
    if (full) {
      await exchange.requireSnapshot()
      gate.check()
    }
    const status = await exchange.run(true)
    if (status.phase === 'error') throw status.error
    gate.check()

    enter('catalog')
    await refreshCatalog(downloads, () => gate.check())
    this.hadCatalog = true
    gate.check()

    enter('downloads')
    if (manual) await downloads.retryFailed()
    await downloads.run()
    gate.check()
    // The list of programs has just told whether the learner may go on there.
    if (status.blocked === 'program_access_changed') await exchange.flushPending()
    gate.check()

    if (importLearning) {
      enter('learning')
      await importLearning()
      gate.check()
    }
  }
}
