/** What the renderer does all the while: measuring texts, placing elements, and arranging the graph they belong to. */
const steps = async (): Promise<[object, string][]> => [
  ...(await import('dagre-d3-es/src/graphlib/index.js').then(({ Graph: { prototype } }): [object, string][] => [
    [prototype, 'setEdge'],
    [prototype, 'outEdges'],
  ])),
  [SVGTextContentElement.prototype, 'getComputedTextLength'],
  [SVGGraphicsElement.prototype, 'getBBox'],
  [Element.prototype, 'getBoundingClientRect'],
  [Element.prototype, 'setAttribute'],
  [Node.prototype, 'appendChild'],
  [Node.prototype, 'insertBefore'],
]

/** Measuring one text of this length takes most of a second, and can't be ended. */
const longestText = 2500

export class TooLong extends Error {}

/** The part of the processor's time that this page gets: on a busy machine others take their turns. */
function shareOfMachine(): number {
  const begun = performance.now()
  let last = begun
  let lost = 0
  while (last - begun < 200) {
    const now = performance.now()
    if (now - last > 2) lost += now - last
    last = now
  }
  return 1 - lost / (last - begun)
}

/** Tells whether the window has stood still for so long. On a busy machine it may do so for up to twice as long. */
class StandstillTimer {
  private left = 0
  private from = 0
  /** Whatever waits for its turn gets it while the renderer loads a part of itself: then nothing stands still. */
  private readonly turns = setInterval(() => this.restart(), 100)

  constructor(private readonly limit: number) {
    this.restart()
  }

  private restart() {
    this.left = this.limit
    this.from = performance.now()
  }

  get isOver(): boolean {
    const passed = performance.now() - this.from
    if (this.left > 0 && passed > this.left) {
      this.left -= passed * Math.max(0.5, shareOfMachine())
      if (this.left < this.limit / 20) this.left = 0
      this.from = performance.now()
    }
    return this.left === 0
  }

  stop() {
    clearInterval(this.turns)
  }
}

/**
 * Drawing can't be interrupted, and a source hardly tells what it costs. So the next step of the renderer ends it once its
 * time is over. Nobody else takes steps then: the whole page has waited.
 */
export async function withinTime<Result>(milliseconds: number, draw: () => Promise<Result>): Promise<Result> {
  const owners = await steps()
  const timer = new StandstillTimer(milliseconds)
  const kept = owners.map(([owner, name]) => [owner, name, Reflect.get(owner, name) as Function] as const)

  for (const [owner, name, method] of kept) {
    Reflect.set(owner, name, function (this: Node, ...given: unknown[]) {
      if (timer.isOver) throw new TooLong()
      if (this instanceof SVGTextContentElement && this.textContent!.length > longestText) throw new TooLong()
      return method.apply(this, given)
    })
  }
  try {
    return await draw()
  } catch (error) {
    // Other parts of the drawing may still be under way, and meet their end at their next step.
    await new Promise((done) => setTimeout(done))
    throw error
  } finally {
    timer.stop()
    for (const [owner, name, method] of kept) Reflect.set(owner, name, method)
  }
}
