import { readFileSync } from 'node:fs'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CardBundle } from '@/document/types'
import type { EditorGateway } from '@/material/types'
import { App, Key } from './driver'
import { save, saved } from './editing'

// Nothing an author wrote gets lost, whatever happens around the editor's own page (see CONTRIBUTING.md).
interface EditorPage {
  openEditor(cardId?: string): void
  library: { editor: EditorGateway; reads: { cards(query: object): Promise<{ id: string }[]> } }
}

let app: App
let cardId = ''
const block = '.workspace-node:last-of-type'
const tool = (label: string) => app.click(`button[aria-label="${label}"]`)
const content = async () => (await app.text(block)).trim()

async function open(id?: string) {
  await app.until(() => 'openEditor' in window)
  await app.eval((card) => (window as unknown as EditorPage).openEditor(card), id)
  await app.find(id ? '.workspace-page' : '.app-dialog input:focus')
}
const newestCard = () => app.eval(async () => (await (window as unknown as EditorPage).library.reads.cards({}))[0]!.id)
const stored = (id = cardId): Promise<CardBundle> =>
  app.eval(async (id) => (await (window as unknown as EditorPage).library.editor.getCard(id)).bundle, id)

beforeAll(async () => {
  app = await App.start({ env: { SORVELA_INTERFACE: 'build/editor' }, display: { width: 1200, height: 900 } })
  await open()
  await app.click('text=Сохранить')
  await app.find('.workspace-page')
  cardId = await newestCard()
})
afterAll(() => app.close())

test('what is typed with a block selected goes into it, in place of its sample text', async () => {
  await tool('Добавить текст')
  await app.keys('Ядро')
  await expect.poll(content).toBe('Ядро')
  await app.keys(Key.Tab + 'м')
  await expect.poll(content).toBe('Ядром')
  await app.keys(Key.Escape)
  await app.openBlock(block)
  await app.keys(`${Key.End}а${Key.Tab}х`)
  await expect.poll(content).toBe('Ядромах')
  await app.keys(Key.Escape)
  await tool('Добавить текст')
  await app.keys(Key.Backspace + 'Клетка')
  await expect.poll(content).toBe('Клетка')
  await app.keys(Key.Escape)
})

test('a text that is cut off is told of at its block, which one click makes high enough', async () => {
  // The first text stands above this one, at the end of the page: it makes room.
  await app.mouse('.workspace-node')
  await app.keys(Key.Delete)
  await app.openBlock(block)
  await app.keys(Key.Control + 'a')
  await app.keys(Array.from({ length: 12 }, (_, line) => `строка ${line}`).join(Key.Enter))
  await app.find('text=Текст не помещается')
  await app.click('text=Увеличить блок')
  await app.until(() => !document.querySelector('.overflow-note'))
  await save(app)
})

test('a question being written outlives a crash and the closing of the editor', async () => {
  await tool('Добавить вопрос для повторения')
  await app.find('.question-form textarea:focus')
  await app.keys('Что хранит ДНК?')
  const drafts = () => app.sql("SELECT count(*) FROM profile_work WHERE document LIKE '%Что хранит ДНК?%'")
  await expect.poll(drafts, { timeout: 8000 }).toEqual(['1'])
  await app.restart()
  await open(cardId)
  await app.find('.question-form textarea:focus')
  const leave = () => app.eval(() => history.back())

  await leave()
  await app.click('text=Отмена') // losing the question, which has no answer yet
  await app.eval(() => document.querySelectorAll<HTMLElement>('.question-form textarea')[1]!.focus())
  await app.keys('Ядро')
  await leave()
  await app.click('text=Сохранить и закрыть')
  await app.find('#closed')
  expect((await stored()).recallItems).toMatchObject([{ prompt: 'Что хранит ДНК?', answer: 'Ядро' }])
})

test('a quiz that was given up stays away, however soon the editor is closed', async () => {
  await open(cardId)
  await tool('Добавить тест')
  await app.find('.question-form textarea:focus')
  await app.click('text=Добавить вариант')
  await app.keys('Рибосома')
  const drafts = () => app.sql("SELECT count(*) FROM profile_work WHERE document LIKE '%Рибосома%'")
  await expect.poll(drafts, { timeout: 8000 }).toEqual(['1'])
  await app.click('.question-overlay .app-dialog__footer .btn')
  await app.click('.btn-danger')
  await app.until(() => !document.querySelector('.question-form'))
  await tool('Закрыть редактор')
  await app.find('#closed')
  await expect.poll(drafts).toEqual(['0'])
})

test('a description being written outlives a crash, and is gone once it is given up', async () => {
  await open(cardId)
  await tool('Настройки карточки')
  await app.eval(() => document.querySelector<HTMLElement>('[role=dialog] textarea')!.focus())
  await app.keys('Где хранится ДНК')
  const drafts = () => app.sql("SELECT count(*) FROM profile_work WHERE document LIKE '%Где хранится ДНК%'")
  await expect.poll(drafts, { timeout: 8000 }).toEqual(['1'])
  await app.click('text=Отмена')
  await expect.poll(drafts, { timeout: 8000 }).toEqual(['0'])

  await tool('Настройки карточки')
  await app.eval(() => document.querySelector<HTMLElement>('[role=dialog] textarea')!.focus())
  await app.keys('Где хранится ДНК')
  await expect.poll(drafts, { timeout: 8000 }).toEqual(['1'])
  await app.restart()
  await open(cardId)
  await app.click('text=Сохранить')
  await app.find('#closed')
  expect(await stored()).toMatchObject({ description: 'Где хранится ДНК' })
})

test('work on a card that was saved or deleted elsewhere meanwhile can still be saved', async () => {
  await open(cardId)
  const elsewhere = (action: 'commitCard' | 'deleteCard') =>
    app.eval(
      async (id, action) => {
        const { editor } = (window as unknown as EditorPage).library
        if (action === 'deleteCard') return editor.deleteCard(id)
        const { bundle, localRevision: expectedLocalRevision } = await editor.getCard(id)
        const options = { operationId: crypto.randomUUID(), create: false, expectedLocalRevision }
        await editor.commitCard({ ...bundle, title: 'Чужая' }, options)
      },
      cardId,
      action,
    )
  const saveOver = async () => {
    await app.keys(Key.Control + 's')
    await app.click('text=Сохранить мою версию')
    await saved(app)
  }
  await app.type('.workspace-title', ' моя')
  await elsewhere('commitCard')
  await saveOver()
  await expect.poll(async () => (await stored()).title).toBe('Новая карточка моя')

  await app.type('.workspace-title', ' снова')
  await elsewhere('deleteCard')
  await saveOver()
  const renewed = await newestCard()
  expect(renewed).not.toBe(cardId)
  expect(await stored(renewed)).toMatchObject({ title: 'Новая карточка моя снова', recallItems: [{ answer: 'Ядро' }] })
})

test('Escape keeps what was written over a whole small window', async () => {
  await app.resize(360, 480)
  await app.until(() => innerWidth === 360 && document.querySelector('.assessment-rail__toggle'))
  await app.openBlock(block)
  await app.find('.focused-editor [contenteditable]')
  await app.keys(' на ладони' + Key.Escape)
  await app.until(() => !document.querySelector('.focused-editor'))
  await expect.poll(content).toContain('на ладони')
})

test('a draft joins what was saved elsewhere after it, with the pictures of both', async () => {
  const id = await newestCard()
  const picture = readFileSync('config/icons/sorvela-192.png', 'base64')
  await app.eval((base64) => {
    const transfer = new DataTransfer()
    const bytes = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0))
    transfer.items.add(new File([bytes], 'моя.png', { type: 'image/png' }))
    const input = document.querySelector<HTMLInputElement>('.card-workspace input[type=file]')!
    input.files = transfer.files
    input.dispatchEvent(new Event('change'))
  }, picture)
  const draft = "FROM profile_work WHERE document LIKE '%моя.png%'"
  await expect.poll(() => app.sql(`SELECT count(*) ${draft}`), { timeout: 8000 }).toEqual(['1'])
  await app.restart()
  await app.until(() => 'openEditor' in window)
  // A save on this device would take the draft away; synchronisation doesn't.
  app.sql(`CREATE TABLE kept AS SELECT * ${draft}`)
  await app.eval(
    async (id, base64) => {
      const { editor } = (window as unknown as EditorPage).library
      const { bundle, localRevision: expectedLocalRevision } = await editor.getCard(id)
      const file = new File([Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0))], 'чужая.png')
      bundle.assets.push({ id: 'theirs', name: file.name, mimeType: 'image/png', url: '', source: 'local', file })
      bundle.document.nodes.push({
        id: 'image',
        type: 'image',
        assetId: 'theirs',
        x: 1,
        y: 1,
        w: 6,
        h: 4,
        z: 9,
      } as never)
      bundle.title = 'С картинками'
      await editor.commitCard(bundle, { operationId: crypto.randomUUID(), create: false, expectedLocalRevision })
    },
    id,
    picture,
  )
  app.sql('INSERT INTO profile_work SELECT * FROM kept; DROP TABLE kept')

  await open(id)
  await app.keys(Key.Control + 's')
  await app.find('text=Сохранить мою версию')
  expect(await app.text('.workspace-error')).toContain('то же самое: Структура карточки.')
  await app.click('text=Сохранить мою версию')
  await saved(app)
  await app.until(() => document.querySelectorAll('.node-image img').length === 2)
  const url = expect.stringMatching(/^data:image/)
  const assets = ['чужая.png', 'моя.png'].map((name) => ({ name, url }))
  expect(await stored(id)).toMatchObject({ title: 'С картинками', assets })
})
