import { afterEach, beforeEach, expect, test } from 'vitest'
import { App } from './driver'
import { cardId, deckId, identity, makeSmallDeck, mutate } from './material'

let app: App
beforeEach(async () => {
  app = await App.start()
})
afterEach(() => app.close())

async function openCardWindow() {
  await makeSmallDeck(app)
  await app.invoke('open_sync_card_window', { identity: await identity(app), card: cardId(0), program: null })
  let handles: string[] = []
  while (handles.length < 2) handles = await app.windows()
  const windows: Record<string, string> = {}
  for (const handle of handles) {
    await app.use(handle)
    await app.until(() => 'sorvela' in window)
    const label = await app.eval(() => (window as never as { sorvela: { label: string } }).sorvela.label)
    windows[label === 'main' ? 'main' : 'card'] = handle
  }
  return windows as { main: string; card: string }
}

test('a card window may do its own work only, and hears of edits', async () => {
  const { main, card } = await openCardWindow()
  await app.use(card)
  expect(await app.invoke('session_status')).toMatchObject({ state: 'local' })
  for (const command of ['sync_http', 'session_login', 'open_sync_card_window', 'render_thumbnail', 'take_intents'])
    await expect(app.invoke(command)).rejects.toContain('not allowed')
  await app.eval(() => {
    const shell = (window as never as { sorvela: { listen(event: string, handler: () => void): void } }).sorvela
    shell.listen('desktop-card-window-change', () => document.documentElement.setAttribute('data-changed', ''))
  })
  await app.use(main)
  await expect(app.invoke('plugin:event|emit')).rejects.toContain('not allowed')
  await mutate(app, { kind: 'deck', action: 'delete', id: deckId })
  await app.use(card)
  await app.until(() => document.documentElement.hasAttribute('data-changed'))
})

test('the main window closes after its card windows', async () => {
  const { main } = await openCardWindow()
  await app.use(main)
  await app.closeWindow()
  await app.ended()
})

test('pages stay inside the application; web links open in the browser', async () => {
  await app.eval(() => {
    const link = Object.assign(document.createElement('a'), {
      href: 'https://example.org/a',
      target: '_blank',
      id: 'out',
    })
    link.textContent = 'ссылка'
    document.body.prepend(link)
  })
  await app.click('#out')
  expect(await app.asked()).toEqual([{ browse: 'https://example.org/a' }])
  await app.eval(() => void (location.href = 'https://example.org/b'))
  await app.eval(() => void (location.href = 'file:///etc/passwd'))
  expect(await app.eval(() => location.href)).toBe('sorvela-app://localhost/index.html')
  await expect(app.eval(() => fetch('https://example.org').then(() => 'sent'))).rejects.toBeDefined()
})

test('the interface prints and opens its site through the system', async () => {
  app.answer('ok')
  await app.invoke('print_document', { identity: await identity(app), paper: 'a4', landscape: true })
  await app.invoke('open_account_page', { page: 'catalog' })
  expect(await app.asked(2)).toMatchObject([
    { print: 'a4', landscape: true },
    { browse: expect.stringContaining('/marketplace') },
  ])
  await expect(
    app.invoke('print_document', { identity: await identity(app), paper: 'a5', landscape: true }),
  ).rejects.toBe('Неизвестный формат бумаги.')
})

test('commands name a bad argument before anything runs, and need an account where they say so', async () => {
  await expect(app.invoke('sync_http', { identity: ['u', 1, 'd'], request: {} })).rejects.toBe(
    'invalid args `identity` for command `sync_http`: invalid type: integer `1`, expected a string',
  )
  await expect(app.invoke('session_login', { email: 'a@b.c' })).rejects.toContain('missing required key password')
  await expect(app.invoke('check_update', { channel: 'nightly' })).rejects.toContain('unknown variant `nightly`')
  await expect(app.invoke('session_devices')).rejects.toMatchObject({ code: 'http_401' })
})

test('a command reads large arguments and answers whole', async () => {
  const text = 'ы'.repeat(2_000_000)
  await expect(app.invoke('finish_close', { requestId: text })).rejects.toContain(text)
})
