/**
 * Keeps a copy of unsaved work on the device while it is being done, so that a crash costs the last moments only.
 * Drafts with pictures take long to write: the pause between two of them grows with that time.
 */
export class DraftKeeper {
  private timer: ReturnType<typeof setTimeout> | undefined
  private writing: Promise<unknown> | null = null
  private again = false
  private pause = 0
  private held = false

  constructor(
    private readonly write: () => Promise<unknown> | undefined,
    private readonly delay = 1000,
    private readonly now: () => number = () => performance.now(),
  ) {}

  /** Something changed. The first change of a burst sets the time, so that steady typing is kept too. */
  touch() {
    if (this.writing || this.held) this.again = true
    else this.timer ??= setTimeout(() => void this.run(), Math.max(this.delay, this.pause))
  }

  /** Nothing is written any more when this is done: a save or a discard may then remove the draft. */
  async stop() {
    clearTimeout(this.timer)
    this.timer = undefined
    this.again = false
    await this.writing
  }

  /**
   * Runs a save that replaces the draft. A draft written meanwhile would outlive it and belong to a card that is no more;
   * what the save did not take along is kept right after it.
   */
  async during<Result>(save: () => Promise<Result>): Promise<Result> {
    this.held = true
    try {
      await this.stop()
      return await save()
    } catch (failure) {
      this.again = true
      throw failure
    } finally {
      this.held = false
      this.resume()
    }
  }

  private resume() {
    const { again } = this
    this.again = false
    if (again) this.touch()
  }

  private async run() {
    this.timer = undefined
    const start = this.now()
    // A draft that can't be kept now is tried again with the next change; the work itself is still in the editor.
    this.writing = Promise.resolve(this.write()).catch(() => {})
    await this.writing
    this.writing = null
    this.pause = Math.min(5000, 5 * (this.now() - start))
    this.resume()
  }
}
