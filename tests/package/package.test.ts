import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, rmSync, truncateSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { Desk } from '../app/desk'
import type { Notice, readNotices } from '../../interface/native/bridge'
import { App } from '../app/driver'
import { removeBuiltInDeck } from '../app/material'

const build = join(import.meta.dirname, '../../build')
const onPlainSystem = 'tests/package/inside'

/** A page in the sandbox has a network of its own, without connections. */
function networkOfPages(app: App) {
  const pages = readdirSync('/proc').filter((id) => {
    try {
      const own = (file: string) => readFileSync(`/proc/${id}/${file}`, 'utf8')
      return own('comm').startsWith('WebKitWebProces') && own('environ').includes(app.data)
    } catch {
      return false // no process, or one that has ended
    }
  })
  return readlinkSync(`/proc/${pages[0]}/ns/net`)
}

test('draws cards and imports decks on a desktop that has no web view', async () => {
  const app = await App.start({ binary: onPlainSystem, env: { PACKAGE: join(build, 'package/driven.AppImage') } })
  try {
    await app.click('text=Как учиться с Сорвелой')
    await app.click('text=Формула — это тоже текст')
    await app.until(() => document.querySelector('[role=dialog] .katex'))
    await app.click('text=Закрыть')
    await app.click('text=Схема рисует себя сама')
    await app.until(() => document.querySelector('.card-diagram-picture svg'))

    expect(networkOfPages(app)).not.toBe(readlinkSync('/proc/self/ns/net'))

    await removeBuiltInDeck(app)
    const { installation_id, context_id } = await app.invoke<Record<string, string>>('session_status')
    app.answer(join(build, 'onboarding/deck.sorvela'))
    const imported = await app.invoke('import_deck_archive', { identity: { installation_id, context_id } })
    expect(imported).toMatchObject({ cards: 20, warnings: [] })
  } finally {
    await app.close()
  }
})

test('names the licences of the interface and of the libraries', async () => {
  const app = await App.start({ binary: onPlainSystem, env: { PACKAGE: join(build, 'package/driven.AppImage') } })
  try {
    const {
      interface: ours,
      libraries,
      licences,
      sources,
    } = await app.invoke<Awaited<ReturnType<typeof readNotices>>>('read_notices')
    const names = (list: Notice[]) => list.map(({ name }) => name)
    // Packages, a font, and what only lies inside another package, with a map that tells of it or without.
    expect(names(ours)).toEqual(expect.arrayContaining(['katex', '@fontsource-variable/inter', 'langium', 'internmap']))
    // Shared, headers only, linked into the runtime, and data.
    expect(names(libraries)).toEqual(
      expect.arrayContaining(['webkit2gtk', 'rapidjson', 'squashfuse', 'adwaita-icon-theme', 'shared-mime-info']),
    )
    for (const { name, text } of [...ours, ...libraries, ...licences]) expect(text.length, name).toBeGreaterThan(200)
    for (const { text } of libraries)
      for (const [, licence] of text.matchAll(/common-licenses\/([\w.-]*\w)/g))
        expect(names(licences)).toContain(licence)
    expect(sources).toMatch(/webkit2gtk = 2\.\d+/)
  } finally {
    await app.close()
  }
})

// With FUSE the package is mounted; without it, it is unpacked into the cache, where cleaners take files away.
test.each([{}, { APPIMAGE_EXTRACT_AND_RUN: '1' }])('shows the library as users get it %j', async (way) => {
  const desk = await Desk.open()
  const data = mkdtempSync(join(tmpdir(), 'sorvela-package-'))
  const folders = { XDG_DATA_HOME: data, XDG_CACHE_HOME: join(data, 'cache') }
  const env = { ...process.env, ...desk.env, ...folders, ...way, PACKAGE: join(build, 'package/Sorvela.AppImage') }
  const blank = desk.picture(1000, 800).length
  const start = async () => {
    const child = spawn(onPlainSystem, { env, stdio: 'inherit' })
    try {
      // An empty window packs to a few kilobytes, the library with its first deck to far more.
      await expect.poll(() => desk.picture(1000, 800).length).toBeGreaterThan(blank + 40_000)
      // The desktop knows the file type, which is registered last, and the menu entry.
      await expect.poll(() => existsSync(join(data, 'mime/application/vnd.sorvela.deck+zip.xml'))).toBe(true)
      const entry = join(data, 'applications/ru.sorvela.desktop.desktop')
      expect(readFileSync(entry, 'utf8')).toContain(`Exec="${build}/package/Sorvela.AppImage" %f`)
    } finally {
      child.kill()
      while (child.exitCode === null && child.signalCode === null) await setTimeout(20)
    }
  }
  try {
    await start()
    const unpacked = join(data, 'cache/ru.sorvela.desktop/package')
    if (!existsSync(unpacked)) return
    const [folder] = readdirSync(unpacked)
    rmSync(join(unpacked, folder!, 'usr/lib/libgtk-3.so.0'))
    truncateSync(join(unpacked, folder!, 'usr/bin/sorvela'), 1000)
    await expect.poll(() => desk.picture(1000, 800).length).toBe(blank)
    await start()
  } finally {
    desk.close()
    rmSync(data, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  }
})
