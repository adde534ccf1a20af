import { mkdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { App } from './driver'

let app: App
afterEach(() => app.close())

const deckId = '01JGZ6W2K3M4N5P6Q7R8S9T0VA'
const cardId = '01JGZ6W2K3M4N5P6Q7R8S9T0VC'

async function identity() {
  const { installation_id, context_id } = await app.invoke<Record<string, string>>('session_status')
  return { installation_id, context_id }
}
async function mutate(change: object) {
  const command = { type: 'mutate', operation: crypto.randomUUID(), change }
  return app.invoke('local_library', { identity: await identity(), command })
}
/** Calls a command that shows a file chooser, and chooses. */
async function choosing<T>(path: string, command: string, args: object) {
  app.answer(path)
  return app.invoke<T>(command, { identity: await identity(), ...args })
}

test('a deck goes out as a file and comes back as it was', async () => {
  app = await App.start()
  const folder = join(app.data, 'files')
  mkdirSync(folder)
  const file = join(folder, 'Колода.sorvela')
  const lineId = deckId
  await mutate({ kind: 'deck', action: 'create', deckKind: 'deck', id: deckId, lineId, title: 'Испанский' })
  const node = { id: 'a', type: 'text', x: 0, y: 0, w: 9, h: 9, z: 1, content: { format: 'html', html: '<p>Hola</p>' } }
  const card = { orientation: 'portrait', width: 900, height: 1340, background: { color: 'white' } }
  const document = { schemaVersion: 2, card, grid: { columns: 45, rowHeight: 20, gap: 0 }, nodes: [node] }
  const bundle = { deckId, title: 'Привет', meta: { tags: ['a1'] }, document, assets: [], recallItems: [], quizzes: [] }
  await mutate({ kind: 'card', action: 'create', id: cardId, expectedLocalRevision: 0, bundle })

  const save = (path: string) => choosing<boolean>(path, 'save_archive_export', { localDeck: deckId })
  expect(await save('')).toBe(false)
  await expect(save(join(app.profile, 'Колода.sorvela'))).rejects.toMatchObject({ code: 'local_validation' })
  expect(await save(file)).toBe(true)

  const open = (path: string) => choosing<Record<string, unknown>>(path, 'import_deck_archive', {})
  expect(await open('')).toBeNull()
  expect(await open(file)).toMatchObject({ duplicate: { deck_id: deckId }, filename: 'Колода.sorvela' })
  await mutate({ kind: 'deck', action: 'delete', id: deckId })
  const imported = await open(file)
  expect(imported).toMatchObject({ cards: 1, assets: 0, warnings: [], size: statSync(file).size })
  const stored = app.sql(`SELECT json_extract(bundle,'$.document') FROM local_cards WHERE deck_id='${imported.deckId}'`)
  expect(JSON.parse(stored[0]!)).toEqual(document)

  writeFileSync(join(folder, 'broken.sorvela'), 'PK')
  await expect(open(join(folder, 'broken.sorvela'))).rejects.toEqual({
    code: 'local_validation',
    message: 'Не удалось прочитать архив колоды.',
  })
})
