import { copyFileSync, existsSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { afterEach, expect, test } from 'vitest'
import { App } from '../app/driver'
import { makeDeck } from '../app/material'
import { updatesFrom } from '../app/updates'
import { startServer, type Server } from '../server/server.mjs'

const packages = join(import.meta.dirname, '../../build/package')
const folder = mkdtempSync(join(tmpdir(), 'sorvela-installed-'))
const installed = join(folder, 'Сорвела.AppImage')
let server: Server
let app: App
afterEach(async () => {
  await app?.close()
  server?.close()
  rmSync(folder, { recursive: true })
})

const version = () => app.text('.desktop-about__version')
/** The versions that have started on this profile, as the log tells. */
const started = () =>
  readFileSync(join(app.profile, 'desktop.log'), 'utf8')
    .split('\n')
    .filter((line) => line.includes('"desktop_start"'))
    .map((line) => JSON.parse(line).context.version)

test('becomes the next version, whole and with the profile, however often it is killed on the way', async () => {
  copyFileSync(join(packages, 'driven.AppImage'), installed)
  const old = readFileSync(installed)
  server = await startServer()
  server.do.release!({ version: '0.3.11', file: join(packages, 'next.AppImage') })
  app = await App.start({ binary: installed, env: updatesFrom(server) })
  await makeDeck(app)

  const update = async () => {
    await app.click('text=О приложении')
    await app.click('text=Проверить обновления')
    await app.click('text=Установить и перезапустить')
  }
  const staged = () => readdirSync(folder).filter((name) => name.endsWith('.stage'))
  /** Whether the file that will take the old one's place is being written: until it is complete it has no name. */
  const writing = () => {
    const files = `/proc/${app.pid}/fd`
    return readdirSync(files).some((file) => {
      try {
        return readlinkSync(join(files, file)).startsWith(join(folder, '#'))
      } catch {
        return false // closed meanwhile
      }
    })
  }

  server.faults.push({ match: 'GET /linux/x86_64/stable/Sorvela-0.3.11.AppImage', delay: 60_000 })
  await update()
  await expect.poll(() => server.requests.at(-1)!.path).toContain('.AppImage')
  await app.restart()
  await update()
  while (!writing()) await setTimeout(1)
  await app.restart()
  expect(readFileSync(installed).equals(old)).toBe(true)
  expect(started()).toEqual(['0.3.10', '0.3.10', '0.3.10'])

  await update()
  await expect.poll(started).toEqual(['0.3.10', '0.3.10', '0.3.10', '0.3.11'])
  expect(staged()).toEqual([])
  // The restart begins with the environment of the first start.
  const [places] = readFileSync(`/proc/${app.pid}/environ`, 'utf8').match(/(?<=\0XDG_DATA_DIRS=)[^\0]*/)!
  expect(places.match(/\.mount_/g)).toHaveLength(1)

  await app.restart()
  await app.find('text=Столицы Европы')
  await app.click('text=О приложении')
  expect(await version()).toContain('0.3.11')
  expect(existsSync(installed)).toBe(true)
})
