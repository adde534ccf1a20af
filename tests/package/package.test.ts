import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { Desk } from '../app/desk'
import { App } from '../app/driver'
import { removeBuiltInDeck } from '../app/material'

const build = join(import.meta.dirname, '../../build')
const onPlainSystem = 'tests/package/inside'

test('draws cards and imports decks on a desktop that has no web view', async () => {
  const app = await App.start({ binary: onPlainSystem, env: { PACKAGE: join(build, 'package/driven.AppImage') } })
  try {
    await app.click('text=Как учиться с Сорвелой')
    await app.click('text=Формула — это тоже текст')
    await app.until(() => document.querySelector('[role=dialog] .katex'))
    await app.click('text=Закрыть')
    await app.click('text=Схема рисует себя сама')
    await app.until(() => document.querySelector('.card-diagram-picture svg'))

    await removeBuiltInDeck(app)
    const { installation_id, context_id } = await app.invoke<Record<string, string>>('session_status')
    app.answer(join(build, 'onboarding/deck.sorvela'))
    const imported = await app.invoke('import_deck_archive', { identity: { installation_id, context_id } })
    expect(imported).toMatchObject({ cards: 20, warnings: [] })
  } finally {
    await app.close()
  }
})

// With FUSE the package is mounted; without it, it is unpacked into the cache.
test.each([{}, { APPIMAGE_EXTRACT_AND_RUN: '1' }])('shows the library as users get it %j', async (way) => {
  const desk = await Desk.open()
  const data = mkdtempSync(join(tmpdir(), 'sorvela-package-'))
  const folders = { XDG_DATA_HOME: data, XDG_CACHE_HOME: join(data, 'cache') }
  const env = { ...process.env, ...desk.env, ...folders, ...way, PACKAGE: join(build, 'package/Sorvela.AppImage') }
  const child = spawn(onPlainSystem, { env, stdio: 'inherit' })
  try {
    const blank = desk.picture(1000, 800).length
    // An empty window packs to a few kilobytes, the library with its first deck to far more.
    await expect.poll(() => desk.picture(1000, 800).length, { timeout: 30_000 }).toBeGreaterThan(blank + 40_000)
    // The desktop knows the menu entry and the file type.
    const entry = join(data, 'applications/ru.sorvela.desktop.desktop')
    expect(readFileSync(entry, 'utf8')).toContain(`Exec="${build}/package/Sorvela.AppImage" %f`)
    await expect.poll(() => existsSync(join(data, 'mime/application/vnd.sorvela.deck+zip.xml'))).toBe(true)
  } finally {
    child.kill()
    while (child.exitCode === null && child.signalCode === null) await setTimeout(20)
    desk.close()
    rmSync(data, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
  }
})
