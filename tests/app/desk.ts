import { execFile, spawn, type ChildProcess } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { crc32, deflateSync } from 'node:zlib'

/** First line that a child writes to standard output. */
function firstLine(child: ChildProcess, what: string) {
  return new Promise<string>((done, failed) => {
    let text = ''
    child.stdout!.on('data', (chunk) => {
      text += chunk
      if (text.includes('\n')) done(text.slice(0, text.indexOf('\n')).trim())
    })
    child.once('exit', (code) => failed(new Error(`${what} ended with ${code}`)))
    child.once('error', failed)
  })
}

// Starts no service by itself: the developer's own keyring and settings stay out of it.
const busConfiguration = `<busconfig>
  <type>session</type>
  <listen>unix:tmpdir=/tmp</listen>
  <policy context="default"><allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/><allow own="*"/></policy>
</busconfig>`

/** A display and the two message buses, without anything of the developer's own desktop. */
export class Desk {
  private keyring?: ChildProcess

  private constructor(
    readonly env: Record<string, string>,
    private readonly children: ChildProcess[],
    private readonly folder: string,
  ) {}

  static async open({ width, height } = { width: 1280, height: 960 }) {
    const piped = { stdio: ['ignore', 'pipe', 'ignore'] as ['ignore', 'pipe', 'ignore'] }
    const folder = mkdtempSync(join(tmpdir(), 'sorvela-desk-'))
    const screen = ['-displayfd', '1', '-fbdir', folder, '-screen', '0', `${width}x${height}x24`, '-nolisten', 'tcp']
    screen.push('-noreset') // else it starts anew after its last window, and refuses whoever comes meanwhile
    writeFileSync(join(folder, 'bus.conf'), busConfiguration)
    const bus = [`--config-file=${join(folder, 'bus.conf')}`, '--nofork', '--nopidfile', '--print-address=1']
    const children = [
      spawn('Xvfb', screen, piped),
      spawn('dbus-daemon', bus, piped),
      spawn('dbus-daemon', bus, piped),
    ] as ChildProcess[]
    const [display, session, system] = await Promise.all([
      firstLine(children[0]!, 'Xvfb'),
      firstLine(children[1]!, 'dbus-daemon'),
      firstLine(children[2]!, 'dbus-daemon'),
    ])
    const env = {
      DISPLAY: `:${display}`,
      GDK_BACKEND: 'x11',
      DBUS_SESSION_BUS_ADDRESS: session!,
      DBUS_SYSTEM_BUS_ADDRESS: system!,
      NO_AT_BRIDGE: '1',
      GTK_A11Y: 'none',
      LANG: 'C.UTF-8',
      TZ: process.env.TZ ?? 'Europe/Moscow',
    }
    return new Desk(env, children, folder)
  }

  /** Opens a keyring (a Secret Service) on the session bus. It keeps its secrets in the given folder. */
  async openKeyring(folder: string) {
    const env = { ...process.env, ...this.env, XDG_DATA_HOME: folder, XDG_RUNTIME_DIR: this.folder }
    const options = ['--foreground', '--unlock', '--components=secrets', `--control-directory=${this.folder}/keyring`]
    this.keyring = spawn('gnome-keyring-daemon', options, { env, stdio: ['pipe', 'ignore', 'ignore'] })
    this.keyring.stdin!.end('password')
    const ping = ['--session', '--print-reply', '--dest=org.freedesktop.secrets', '/org/freedesktop/secrets']
    const answers = () =>
      new Promise((done) =>
        execFile('dbus-send', [...ping, 'org.freedesktop.DBus.Peer.Ping'], { env }, (error) => done(!error)),
      )
    for (let attempt = 0; !(await answers()); ++attempt) {
      if (attempt === 100) throw new Error('the keyring does not start')
      await new Promise((done) => setTimeout(done, 50))
    }
  }

  async closeKeyring() {
    const ended = this.keyring && new Promise((done) => this.keyring!.once('exit', done))
    this.keyring?.kill()
    await ended
    this.keyring = undefined
  }

  /** The upper left part of the display as a PNG file. */
  picture(width: number, height: number) {
    const screen = readFileSync(join(this.folder, 'Xvfb_screen0')) // an XWD file
    const field = (index: number) => screen.readUInt32BE(index * 4)
    const [start, across, down, stride] = [field(0) + field(19) * 12, field(4), field(5), field(12)]
    const size = { width: Math.min(width, across), height: Math.min(height, down) }
    const rows = Buffer.alloc(size.height * (1 + size.width * 3))
    let to = 0
    for (let y = 0; y < size.height; ++y) {
      ++to // no filter
      for (let x = 0, from = start + y * stride; x < size.width; ++x, from += 4) {
        for (const colour of [2, 1, 0]) rows[to++] = screen[from + colour]!
      }
    }
    const chunk = (type: string, data: Buffer) => {
      const body = Buffer.concat([Buffer.from(type), data])
      return Buffer.concat([uint32(data.length), body, uint32(crc32(body))])
    }
    const header = Buffer.concat([uint32(size.width), uint32(size.height), Buffer.from([8, 2, 0, 0, 0])])
    const signature = Buffer.from('89504e470d0a1a0a', 'hex')
    return Buffer.concat([
      signature,
      chunk('IHDR', header),
      chunk('IDAT', deflateSync(rows)),
      chunk('IEND', Buffer.alloc(0)),
    ])
  }

  close() {
    this.keyring?.kill()
    for (const child of this.children) child.kill()
    rmSync(this.folder, { recursive: true, force: true })
  }
}

function uint32(value: number) {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32BE(value)
  return bytes
}
