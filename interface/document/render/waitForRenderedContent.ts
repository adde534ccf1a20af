const settlingTime = 32

/** Resolves at the first change below `root`, or when nothing changed for a while. */
function settle(root: Node, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const finish = () => {
      observer.disconnect()
      clearTimeout(timer)
      signal.removeEventListener('abort', finish)
      if (signal.aborted) reject(signal.reason)
      else resolve()
    }
    const observer = new MutationObserver(finish)
    const timer = setTimeout(finish, settlingTime)
    signal.addEventListener('abort', finish)
    if (signal.aborted) finish()
    else observer.observe(root, { attributes: true, childList: true, subtree: true })
  })
}

function untilAborted<Value>(work: Promise<Value>, signal: AbortSignal): Promise<Value> {
  return new Promise((resolve, reject) => {
    const abort = () => reject(signal.reason)
    if (signal.aborted) return abort()
    signal.addEventListener('abort', abort)
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort))
  })
}

function loaded(image: HTMLImageElement): Promise<void> {
  if (image.complete) return Promise.resolve()
  return new Promise((resolve) => {
    for (const end of ['load', 'error']) image.addEventListener(end, () => resolve(), { once: true })
  })
}

/**
 * Waits until everything below `root` that draws itself later (formulas, diagrams, images, fonts) has done so; a picture or
 * a print taken earlier would lack it.
 */
export async function waitForRenderedContent(
  root: Document | Element = document,
  timeout = 10_000,
  signal?: AbortSignal,
): Promise<void> {
  const own = new AbortController()
  const abort = () => own.abort(signal!.reason)
  const timer = setTimeout(() => own.abort(new Error('Generated content render timed out')), timeout)
  if (signal?.aborted) abort()
  signal?.addEventListener('abort', abort)

  const inState = (state: string) => root.querySelector(`[data-generated-content-render-state="${state}"]`) !== null
  const quiet = async () => {
    do await settle(root, own.signal)
    while (inState('pending'))
  }
  // `fonts.ready` is no help: it also holds before the first text has asked for its face.
  const fonts = () =>
    untilAborted(Promise.allSettled([...(document.fonts ?? [])].map((face) => face.load())), own.signal)
  try {
    await quiet()
    await fonts()
    await untilAborted(Promise.all([...root.querySelectorAll('img')].map(loaded)), own.signal)
    while (inState('pending')) await settle(root, own.signal)
    await fonts()
    if (inState('error')) throw new Error('Generated content renderer failed')
    await settle(root, own.signal)
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', abort)
    own.abort()
  }
}
