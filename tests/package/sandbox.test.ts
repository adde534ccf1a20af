// Systems on which the trial of the sandbox passes and the real one has trouble. Each test changes a copy of the plain one.
import { execFileSync, spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { Desk } from '../app/desk'

const build = join(import.meta.dirname, '../../build')
const driven = join(build, 'package/driven.AppImage')
const ownNetwork = readlinkSync('/proc/self/ns/net')

let desk: Desk
let data: string
let system: string
let child: ChildProcess | undefined

beforeEach(async () => {
  desk = await Desk.open()
  data = mkdtempSync(join(tmpdir(), 'sorvela-sandbox-'))
  system = mkdtempSync(join(build, 'plain-'))
  execFileSync('cp', ['--archive', '--link', join(build, 'plain/.'), '--no-target-directory', system])
})
afterEach(async () => {
  await stop()
  desk.close()
  for (const folder of [data, system]) rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
})

const running = () => child?.exitCode === null && child.signalCode === null
async function stop() {
  if (running()) await Promise.all([once(child!, 'exit'), child!.kill()])
}

const profile = (file: string) => join(data, 'ru.sorvela.desktop', file)
const linesOf = (file: string) => (existsSync(file) ? readFileSync(file, 'utf8').split('\n').filter(Boolean) : [])
const logged = (event: string) => linesOf(profile('desktop.log')).filter((line) => JSON.parse(line).event === event)
const asked = () => linesOf(join(data, 'asked'))
const ofProcess = (id: number, file: string) => readFileSync(`/proc/${id}/${file}`, 'utf8')

/** The process of the main window's page. */
function pageBelow(id: number): number | undefined {
  if (ofProcess(id, 'cmdline').split('\0')[0]!.endsWith('WebKitWebProcess')) return id
  const children = ofProcess(id, `task/${id}/children`).split(' ').filter(Boolean).map(Number)
  return children.map(pageBelow).find(Boolean)
}

/** Answers the process of the page, once the window shows the library. */
async function start(variables: Record<string, string> = {}, args: string[] = []) {
  await stop()
  const shown = () => desk.picture(1000, 800).length > 30_000
  await expect.poll(shown).toBe(false)
  const folders = { XDG_DATA_HOME: data, XDG_CACHE_HOME: join(data, 'cache'), SORVELA_ANSWERS: data }
  const env = { ...process.env, ...desk.env, ...folders, SYSTEM: system, PACKAGE: driven, ...variables }
  child = spawn('tests/package/inside', args, { env, stdio: 'ignore' })
  await expect.poll(() => shown() || !running()).toBe(true)
  expect(running()).toBe(true)
  return pageBelow(child.pid!)!
}
const sandboxed = (page: number) => readlinkSync(`/proc/${page}/ns/net`) !== ownNetwork

/** The sandbox can't show the system's fonts at a place that is a link. */
function linkFonts() {
  const link = join(system, 'usr/local/share/fonts')
  mkdirSync(join(system, 'usr/local/share'), { recursive: true })
  symlinkSync('/usr/share/fonts', link)
  return () => rmSync(link)
}

test('pages keep their sandbox and find our libraries where the user has a search path', async () => {
  rmSync(join(system, 'usr/lib/x86_64-linux-gnu/libxml2.so.2'))
  expect(sandboxed(await start({ LD_LIBRARY_PATH: '/opt/lib' }))).toBe(true)
})

test('a start that the sandbox ends goes on without one, and the next start tries it again', async () => {
  const unlink = linkFonts()
  const archive = join(build, 'onboarding/deck.sorvela')
  const page = await start({}, [archive])
  expect(sandboxed(page)).toBe(false)
  expect(ofProcess(child!.pid!, 'cmdline').split('\0')).toContain(archive)
  expect(logged('sandbox')).toEqual([expect.stringContaining('"status":"off"')])
  expect(ofProcess(page, 'environ').includes('SORVELA_FAILED_SANDBOX')).toBe(false)
  await expect.poll(() => existsSync(join(data, 'mime/mime.cache'))).toBe(true)

  unlink()
  expect(sandboxed(await start({ SORVELA_FAILED_SANDBOX: String(child!.pid) }))).toBe(true)
  expect(asked()).toEqual([])
})

test('such a start asks its questions once', async () => {
  linkFonts()
  writeFileSync(join(data, 'answer'), 'continue')
  await start({}, ['--recovery'])
  expect(asked()).toHaveLength(1)
})

test('once a page has run, nothing takes the sandbox away', async () => {
  const page = await start()
  linkFonts()
  writeFileSync(join(data, 'answer'), 'continue')
  process.kill(page, 'SIGKILL')
  await expect.poll(running).toBe(false)
  expect(logged('desktop_start')).toHaveLength(1)
})

test('the unpacked package starts, and takes no other package for its own', async () => {
  execFileSync(driven, ['--appimage-extract'], { cwd: data })
  const PACKAGE = join(data, 'squashfs-root/AppRun')
  expect(sandboxed(await start({ PACKAGE }))).toBe(true)

  linkFonts()
  await start({ PACKAGE, APPDIR: '/usr', APPIMAGE: join(build, 'package/next.AppImage') })
  expect(readlinkSync(`/proc/${child!.pid}/exe`)).toContain('squashfs-root')
  expect(existsSync(join(data, 'applications'))).toBe(false)
})
