// Starts the real application on a display, a message bus and a data directory of its own, and drives its page.
import { execFileSync, spawn, type ChildProcess } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { Desk } from './desk'

const element = 'element-6066-11e4-a52e-4f735466cecf'
const sleep = (ms: number) => new Promise((done) => setTimeout(done, ms))

/** Special keys for `keys()`: app.keys(Key.Control + 'a') holds Control until the end of the call. */
export const Key = {
  Backspace: '\uE003',
  Tab: '\uE004',
  Enter: '\uE007',
  Shift: '\uE008',
  Control: '\uE009',
  Alt: '\uE00A',
  Escape: '\uE00C',
  PageUp: '\uE00E',
  PageDown: '\uE00F',
  End: '\uE010',
  Home: '\uE011',
  Left: '\uE012',
  Up: '\uE013',
  Right: '\uE014',
  Down: '\uE015',
  Delete: '\uE017',
}

export interface AppOptions {
  /** Keep it to start again on the same profile; by default a new empty one. */
  data?: string
  args?: string[]
  env?: Record<string, string>
  /** The executable; by default the driven build of this folder. */
  binary?: string
  display?: { width: number; height: number }
  /** The account server: `await startServer()`. Brings a keyring, which belongs to the profile. */
  server?: { origin: string; certificates: string }
  /** A touch screen and no mouse. The driver's own clicks still work. */
  touch?: boolean
}

// Whatever ends this process must not leave displays and applications behind.
const running = new Set<App>()
process.once('exit', () => running.forEach((app) => app.abandon()))

/** Of an address of its own: the port may be taken between asking and using it, by the driver of another test. */
const ownHost = () => `127.${[0, 0, 0].map(() => 1 + Math.floor(Math.random() * 254)).join('.')}`

const freePort = (host: string) =>
  new Promise<number>((done) => {
    const server = createServer().listen(0, host, () => {
      const { port } = server.address() as { port: number }
      server.close(() => done(port))
    })
  })

export class App {
  private driver?: ChildProcess
  private address = ''
  private session = ''
  private limit?: AbortSignal

  private constructor(
    readonly desk: Desk,
    readonly data: string,
    private readonly options: AppOptions,
    private readonly temporary: boolean,
  ) {}

  static async start(options: AppOptions = {}) {
    const data = options.data ?? mkdtempSync(join(tmpdir(), 'sorvela-'))
    const app = new App(await Desk.open(options.display), data, options, !options.data)
    running.add(app)
    try {
      if (options.server) await app.desk.openKeyring(data)
      await app.launch(options.args ?? [])
    } catch (error) {
      await app.close()
      throw error
    }
    return app
  }

  /** The profile: database, log and the rest. */
  get profile() {
    return join(this.data, 'ru.sorvela.desktop')
  }

  private get answers() {
    return join(this.data, 'answers')
  }

  private get touches() {
    return join(this.data, 'touches')
  }

  get env(): Record<string, string> {
    const { server } = this.options
    return {
      ...(process.env as Record<string, string>),
      ...this.desk.env,
      XDG_DATA_HOME: this.data,
      SORVELA_ANSWERS: this.answers,
      ...(server && {
        SORVELA_SERVER: server.origin,
        SORVELA_SERVER_CERTIFICATES: server.certificates,
        SORVELA_SERVER_KEY: 'A6EHv/POEL4dcN0Y50vAmWfk1jCbpQ1fHdyGZBJVMbg=',
      }),
      ...(this.options.touch && { SORVELA_TOUCHES: this.touches }),
      ...this.options.env,
    }
  }

  get binary() {
    return resolve(this.options.binary ?? process.env.SORVELA_BINARY ?? 'build/sorvela_driven')
  }

  private async launch(args: string[]) {
    mkdirSync(this.answers, { recursive: true })
    // Rarely the driver misses the end of the first page load and never answers again: then both start anew.
    for (let attempt = 1; ; ++attempt) {
      try {
        return await this.connect(args, AbortSignal.timeout(30_000))
      } catch (error) {
        await this.kill()
        if (attempt === 3) throw error
      }
    }
  }

  private async connect(args: string[], limit: AbortSignal) {
    this.limit = limit
    const host = ownHost()
    const port = await freePort(host)
    this.address = `http://${host}:${port}`
    const output = process.env.SORVELA_VERBOSE ? 'inherit' : 'ignore'
    this.driver = spawn('WebKitWebDriver', [`--host=${host}`, `--port=${port}`], {
      env: this.env,
      stdio: ['ignore', output, output],
    })
    const browser = { binary: this.binary, args }
    const capabilities = { alwaysMatch: { 'webkitgtk:browserOptions': browser } }
    for (let attempt = 0; ; ++attempt) {
      try {
        this.session = ((await this.request('POST', '/session', { capabilities })) as { sessionId: string }).sessionId
        break
      } catch (error) {
        if (attempt === 50 || !(error instanceof TypeError)) throw error // a TypeError: nobody listens yet
        await sleep(50)
      }
    }
    await this.request('POST', `/session/${this.session}/timeouts`, { script: 30_000 })
    await this.until(() => document.querySelector('#app')?.childElementCount)
    this.limit = undefined
  }

  private async request(method: string, path: string, body?: unknown): Promise<unknown> {
    const response = await fetch(this.address + path, {
      method,
      body: body === undefined ? undefined : JSON.stringify(body),
      signal: this.limit ?? AbortSignal.timeout(60_000),
    })
    const { value } = (await response.json()) as { value: { error?: string; message?: string } | null }
    if (!response.ok) throw new Error(`${value?.error}: ${value?.message}`)
    return value
  }

  private call(method: string, path: string, body?: unknown) {
    return this.request(method, `/session/${this.session}${path}`, body)
  }

  /** Runs a function in the page; it may be async. It sees its arguments only, nothing of the test. */
  async eval<Args extends unknown[], T>(work: (...args: Args) => T, ...args: Args): Promise<Awaited<T>> {
    const script = `const done = arguments[arguments.length - 1], args = Array.from(arguments).slice(0, -1)
      Promise.resolve().then(() => (${work})(...args)).then(
        ok => done({ ok }), error => done({ error: error instanceof Error ? error.stack || error.message : error }))`
    const answer = (await this.call('POST', '/execute/async', { script, args })) as { ok?: Awaited<T>; error?: unknown }
    if (answer.error !== undefined) throw answer.error
    return answer.ok as Awaited<T>
  }

  /** Calls a native command as the page would; rejects with the command's own error value. */
  invoke<T = unknown>(command: string, args: Record<string, unknown> = {}): Promise<T> {
    type Shell = { sorvela: { invoke(command: string, args: object): Promise<unknown> } }
    return this.eval((c, a) => (window as unknown as Shell).sorvela.invoke(c, a), command, args) as Promise<T>
  }

  /** Waits until the function answers something true in the page, and gives that. */
  async until<Args extends unknown[], T>(work: (...args: Args) => T, ...args: Args): Promise<Awaited<T>> {
    const end = Date.now() + 15_000
    for (;;) {
      const value = await this.eval(work, ...args).catch((error) => {
        // The page drew the answered element anew on its way here.
        if (!/stale element/.test(String(error))) throw error
      })
      if (value) return value
      if (Date.now() > end) throw new Error(`waited in vain for ${work} ${JSON.stringify(args)}\n${await this.text()}`)
      await sleep(40)
    }
  }

  /**
   * Waits for a visible element and answers its handle. A target is a CSS selector, or "text=Создать": the innermost
   * element, button or field with exactly this text, label or placeholder.
   */
  async find(target: string): Promise<{ id: string }> {
    const found = await this.until((wanted) => {
      const visible = (node: Element) => {
        const box = node.getBoundingClientRect()
        return box.width > 0 && box.height > 0 && getComputedStyle(node).visibility !== 'hidden'
      }
      const all = (selector: string) => [...document.querySelectorAll(selector)].filter(visible)
      if (!wanted.startsWith('text=')) return all(wanted)[0]
      const text = wanted.slice(5)
      const named = (node: Element) =>
        [
          node.textContent?.trim(),
          node.getAttribute('aria-label'),
          node.getAttribute('placeholder'),
          node.getAttribute('title'),
        ].includes(text)
      return all('button, a, [role], input, textarea, label').find(named) ?? all('body *').filter(named).at(-1)
    }, target)
    return { id: (found as unknown as Record<string, string>)[element]! }
  }

  /** What the page moves or draws anew at that very moment is looked for again, as a user would. */
  private async reach(target: string, act: (path: string, id: string) => Promise<unknown>) {
    for (const end = Date.now() + 5000; ; await sleep(40)) {
      const { id } = await this.find(target)
      try {
        await act(`/element/${id}`, id)
        return
      } catch (error) {
        if (!/not interactable|stale element|intercepted/.test(String(error)) || Date.now() > end) throw error
      }
    }
  }

  click(target: string) {
    return this.reach(target, (path) => this.call('POST', `${path}/click`, {}))
  }

  /** Clicks with the given button at a point inside the target, as a hand with a mouse does. */
  mouse(target: string, { button = 0, clicks = 1, dx = 0, dy = 0 } = {}) {
    const press = [
      { type: 'pointerDown', button },
      { type: 'pointerUp', button },
    ]
    return this.reach(target, (_path, id) => {
      const move = { type: 'pointerMove', duration: 0, x: dx, y: dy, origin: { [element]: id } }
      const actions = [move, ...Array.from({ length: clicks }, () => press).flat()]
      const pointer = { type: 'pointer', id: 'mouse', parameters: { pointerType: 'mouse' }, actions }
      return this.call('POST', '/actions', { actions: [pointer] })
    })
  }

  /** Opens a block of a card to write in it. On a busy machine two presses may come too far apart: then once more. */
  async openBlock(block: string, place: { dx?: number; dy?: number } = {}) {
    const isOpen = () => {
      const field = document.activeElement as HTMLElement | null
      return field?.isContentEditable || ['TEXTAREA', 'MATH-FIELD'].includes(field?.tagName ?? '')
    }
    for (let attempt = 0; ; ++attempt) {
      await this.mouse(block, { clicks: 2, ...place })
      for (const end = Date.now() + 800; Date.now() < end; await sleep(30)) if (await this.eval(isOpen)) return
      if (attempt === 10) throw new Error(`${block} doesn't open`)
    }
  }

  /** Moves fingers over the screen: for each moment the places of all of them. They leave at the end. */
  async touch(...moments: [x: number, y: number][][]) {
    const lines = [...moments, []].map((fingers) => fingers.flat().map(Math.round).join(' '))
    writeFileSync(`${this.touches}.coming`, `${lines.join('\n')}\n`)
    renameSync(`${this.touches}.coming`, this.touches)
    while (existsSync(this.touches)) await sleep(10)
  }

  /** Touches the middle of the target, once it stands still. */
  tap(target: string) {
    return this.reach(target, async (_path, id) => {
      const place = await this.eval(
        async (node) => {
          for (let last = ''; ; await new Promise((done) => setTimeout(done, 50))) {
            const { left, top, width, height } = (node as unknown as Element).getBoundingClientRect()
            const place: [number, number] = [left + width / 2, top + height / 2]
            if (last === place.join()) return place
            last = place.join()
          }
        },
        { [element]: id },
      )
      await this.touch([place])
    })
  }

  /** Draws one finger from place to place. */
  async drag([fromX, fromY]: [number, number], [toX, toY]: [number, number]) {
    const steps = Array.from({ length: 11 }, (_, step) => step / 10)
    await this.touch(
      ...steps.map((part) => [[fromX + (toX - fromX) * part, fromY + (toY - fromY) * part]] as [[number, number]]),
    )
  }

  /** Types into a field, after what it holds. */
  type(target: string, text: string) {
    return this.reach(target, (path) => this.call('POST', `${path}/value`, { text }))
  }

  /** Presses keys wherever the focus is. */
  async keys(text: string) {
    const held: string[] = []
    const actions = [...text].flatMap((value) => {
      const modifier = [Key.Shift, Key.Control, Key.Alt].includes(value)
      if (modifier) held.push(value)
      return modifier
        ? [{ type: 'keyDown', value }]
        : [
            { type: 'keyDown', value },
            { type: 'keyUp', value },
          ]
    })
    actions.push(...held.reverse().map((value) => ({ type: 'keyUp', value })))
    await this.call('POST', '/actions', { actions: [{ type: 'key', id: 'keyboard', actions }] })
  }

  text(target = 'body'): Promise<string> {
    return this.eval((selector) => (document.querySelector(selector) as HTMLElement | null)?.innerText ?? '', target)
  }

  /** What the display shows of the page. The driver's own screenshots wait for a graphics context forever. */
  async screenshot(path: string) {
    const { width, height } = await this.eval(
      () =>
        new Promise<{ width: number; height: number }>((done) =>
          requestAnimationFrame(() => setTimeout(() => done({ width: innerWidth, height: innerHeight }), 50)),
        ),
    )
    writeFileSync(path, this.desk.picture(width, height))
  }

  async resize(width: number, height: number) {
    await this.call('POST', '/window/rect', { width, height })
  }

  /** The labels of the open windows' pages, and a way to drive another one. */
  async windows() {
    return (await this.call('GET', '/window/handles')) as string[]
  }
  async use(handle: string) {
    await this.call('POST', '/window', { handle })
  }

  /**
   * Answers the next system dialog, shown already or not: the text of a button, the path for a file chooser ('' cancels)
   * or 'ok' for printing.
   */
  answer(text: string) {
    writeFileSync(join(this.answers, 'coming'), text)
    renameSync(join(this.answers, 'coming'), join(this.answers, 'answer'))
  }

  /** Waits until the last answer was taken. */
  async answered() {
    while (existsSync(join(this.answers, 'answer'))) await sleep(10)
  }

  /** Waits until so many dialogs and web pages were asked for, and answers them in order. */
  async asked(count = 1): Promise<Record<string, unknown>[]> {
    const file = join(this.answers, 'asked')
    for (let i = 0; ; ++i) {
      const lines = existsSync(file) ? readFileSync(file, 'utf8').split('\n').filter(Boolean) : []
      if (lines.length >= count) return lines.map((line) => JSON.parse(line))
      if (i === 500) throw new Error(`${lines.length} of ${count} dialogs: ${lines}`)
      await sleep(30)
    }
  }

  /** Asks the window to close, as its close button does. It may be gone before it has answered. */
  async closeWindow() {
    await this.invoke('request_window_close').catch(() => {})
  }

  /** The application's process, while it runs. */
  get pid(): number | undefined {
    try {
      const pid = this.driver!.pid!
      const children = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').trim().split(' ')
      return Number(children[0]) || undefined
    } catch {
      return undefined
    }
  }

  /** Waits for the application to end by itself. */
  async ended() {
    const pid = this.pid
    for (let i = 0; i < 750 && pid; ++i) {
      const state = /\) (\w)/.exec(readProcess(pid))?.[1]
      if (!state || state === 'Z') return
      await sleep(20)
    }
    if (pid) throw new Error('the application is still running')
  }

  /** Ends the application at once, as a power cut would. */
  async kill() {
    const pid = this.pid
    if (pid) {
      process.kill(pid, 'SIGKILL')
      await this.ended()
    }
    this.driver?.kill()
    this.driver = undefined
  }

  /** Kills it unless it has ended, and starts it on the same profile. */
  async restart(args: string[] = []) {
    await this.kill()
    await this.launch(args)
  }

  /** Starts the application a second time beside this one; answers its exit status and standard error. */
  second(args: string[] = [], env: Record<string, string> = {}) {
    return new Promise<{ status: number | null; stderr: string }>((done) => {
      const child = spawn(this.binary, args, { env: { ...this.env, ...env }, stdio: ['ignore', 'ignore', 'pipe'] })
      let stderr = ''
      child.stderr.on('data', (chunk) => (stderr += chunk))
      child.once('exit', (status) => done({ status, stderr }))
    })
  }

  /** The first column of a query on the stored database. */
  sql(query: string): string[] {
    const file = join(this.profile, 'session.sqlite3')
    const out = execFileSync('sqlite3', ['-cmd', '.timeout 5000', file, query], { encoding: 'utf8' })
    return out.split('\n').filter(Boolean)
  }

  abandon() {
    const pid = this.pid
    if (pid) process.kill(pid, 'SIGKILL')
    this.driver?.kill()
    this.desk.close()
  }

  async close() {
    running.delete(this)
    await this.kill()
    this.desk.close()
    if (this.temporary) rmSync(this.data, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  }
}

function readProcess(pid: number) {
  try {
    return readFileSync(`/proc/${pid}/stat`, 'utf8')
  } catch {
    return ''
  }
}
