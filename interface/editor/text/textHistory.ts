import type { TextPlace } from './selectedText'

/** The text being written as it was at one moment: its element, content and selection. */
export interface TextState<Look> {
  root: HTMLElement
  html: string
  selection: TextPlace | null
  look: Look
  /** The undo step of the card itself. */
  cardStep: number
}

/** Steps with the same number are taken back together. */
type Step<Look> = TextState<Look> & { number: number }

export type TextChange = 'typing' | 'deleting' | 'other'

const longestPause = 700
const longestStep = 4000
const maxSteps = 200

/**
 * Undo inside the text being written. The web view's own knows nothing of what formatting changes by hand, mixes all
 * fields of the window and takes back a whole paragraph at once.
 */
export class TextHistory<Look> {
  private done: Step<Look>[] = []
  private undone: Step<Look>[] = []
  private kind: TextChange = 'other'
  private startedAt = 0
  private changedAt = 0
  private count = 0

  constructor(
    private readonly read: (root?: HTMLElement) => TextState<Look> | null,
    private readonly now = () => performance.now(),
  ) {}

  /** Call before every change. Letters typed in one go are one step; a pause, a new line or another word ends it. */
  beforeChange(kind: TextChange, startsWord = false) {
    const now = this.now()
    const rested = now - this.changedAt > longestPause || (startsWord && now - this.startedAt > longestStep)
    this.changedAt = now
    if (kind !== 'other' && kind === this.kind && !rested) return
    this.kind = kind
    this.startedAt = now
    const state = this.read()
    if (!state) return
    this.done = [...this.done, { ...state, number: ++this.count }].slice(-maxSteps)
    this.undone = []
  }

  /** Makes one step of the last two, as of words that went from one table cell to another. */
  joinLast() {
    const [first, second] = this.done.slice(-2)
    if (second) second.number = first!.number
  }

  /** What is typed next is a step of its own. */
  endStep = () => void (this.kind = 'other')

  clear() {
    this.done = []
    this.undone = []
    this.endStep()
  }

  /** The texts to go back to. A change of the card since then has to be taken back first. */
  undo = (cardStep: number) => this.step('done', 'undone', cardStep)
  redo = (cardStep: number) => this.step('undone', 'done', cardStep)
  canRedo = () => this.undone.length > 0

  private step(from: 'done' | 'undone', to: 'done' | 'undone', cardStep: number): TextState<Look>[] {
    const states: Step<Look>[] = []
    for (;;) {
      // Steps that changed nothing, or whose table cell is gone, are passed over.
      const state = this[from].findLast(({ root, html }) => root.isConnected && root.innerHTML !== html)
      const belongs = state?.cardStep === cardStep && (states[0]?.number ?? state.number) === state.number
      const current = belongs && this.read(state.root)
      if (!current) return states
      this[from] = this[from].slice(0, this[from].indexOf(state))
      this[to] = [...this[to], { ...current, number: state.number }]
      this.endStep()
      states.push(state)
    }
  }
}
