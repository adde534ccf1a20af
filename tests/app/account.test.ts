import { afterEach, beforeEach, expect, test } from 'vitest'
import { startServer, type Server } from '../server/server.mjs'
import { App, Key } from './driver'
import { cardId, deckId, identity, makeSmallDeck } from './material'
import { signIn } from './signIn'

let server: Server
let app: App
const apps: App[] = []
async function start() {
  const started = await App.start({ server })
  apps.push(started)
  return started
}
beforeEach(async () => {
  server = await startServer()
  app = await start()
})
afterEach(async () => {
  await Promise.all(apps.splice(0).map((each) => each.close()))
  server.close()
})

interface Status {
  state: string
  profile: Record<'user_id' | 'workspace_id' | 'device_id' | 'name', string>
  installation_id: string
  context_id: string
}
const status = (of = app) => of.invoke<Status>('session_status')

async function menu(entry: string, of = app) {
  await of.click('.user-menu__button')
  await of.click(`text=${entry}`)
}
const shows = (text: string, of = app) => of.until((wanted) => document.body.innerText.includes(wanted), text)
const lacks = (text: string, of = app) => of.until((wanted) => !document.body.innerText.includes(wanted), text)

/** Begins to write in the card editor, until its first draft is kept. */
async function writeCard() {
  await app.click('text=Добавить текст')
  await expect.poll(() => app.sql("SELECT id FROM profile_work WHERE id LIKE 'editor-draft:%'")).toHaveLength(1)
}

interface Typing {
  typed: string
}
/** Writes on and on in a field, and notes what it held last, until its editor goes away. */
const typeUntilClosed = (selector: string) =>
  app.eval((field) => {
    const timer = setInterval(() => {
      const input = document.querySelector<HTMLInputElement>(field)
      if (!input) return clearInterval(timer)
      input.value = String(Number(input.value || 0) + 1 || 1)
      input.dispatchEvent(new Event('input', { bubbles: true }))
      ;(window as unknown as Typing).typed = input.value
    }, 50)
  }, selector)

test('a learner signs in with a library, works on without a connection and signs out', async () => {
  await makeSmallDeck(app)
  await signIn(app, 'anna@example.org', 'wrong')
  await app.find('.login-form [role=alert]')
  expect(await app.eval(() => document.querySelector<HTMLInputElement>('input[name=password]')!.value)).toBe('')
  await app.type('input[name=password]', 'secret')
  await app.click('.login-form [type=submit]')
  await app.find('text=Меню аккаунта')
  await shows('Испанский')
  expect(await app.eval(() => document.body.innerText.split('Испанский').length)).toBe(2)
  const sent = () =>
    (server.do.state!('anna@example.org').entities as { kind: string; id: string }[])
      .filter(({ kind }) => kind !== 'route')
      .map(({ id }) => id)
  await expect.poll(sent, { timeout: 15_000 }).toEqual([deckId, cardId(0)])

  server.faults.push({ match: '*', times: 0, drop: 'before' })
  await app.restart()
  await shows('Испанский')
  await menu('Мой профиль')
  await shows('Для изменения настроек профиля нужна связь с сервером.')
  server.faults.length = 0
  await app.eval(() => window.dispatchEvent(new Event('focus')))
  await app.find('input[name=name]')

  await menu('Выйти')
  await app.click('.global-confirm .btn-primary')
  await app.find('text=Войти в аккаунт')
  await lacks('Испанский')
  expect(server.do.state!('anna@example.org').sessions.filter(({ end }: { end: unknown }) => !end)).toEqual([])
})

test('one device ends the session of another, which says so and keeps its library', async () => {
  await makeSmallDeck(app)
  await signIn(app)
  await app.find('text=Меню аккаунта')
  const { profile } = await status()
  const other = await start()
  await signIn(other)
  await shows('Испанский', other)
  await app.click('text=Испанский')
  await app.click('text=Привет')
  await writeCard()

  await menu('Устройства', other)
  await other.until(() => document.querySelectorAll('.device').length === 2)
  await other.eval(() => {
    const rows = [...document.querySelectorAll('.device')]
    rows
      .find((row) => !row.textContent!.includes('Это устройство'))!
      .querySelector('button')!
      .click()
  })
  await other.click('.global-confirm .btn-danger')
  await other.until(() => document.querySelectorAll('.device').length === 1)
  const sessions = server.do.state!('anna@example.org').sessions as { id: string; end: string | null }[]
  expect(sessions.find(({ id }) => id === profile.device_id)?.end).toBe('revoked')

  // The last words are younger than any draft when the session ends.
  await typeUntilClosed('.workspace-title')
  await app.until(() => 'typed' in window)
  await app.eval(() => window.dispatchEvent(new Event('online')))
  await app.find('.app-shell__notice')
  await shows('черновик откроется вместе с ней')
  await lacks('Испанский')
  await signIn(app)
  await app.click('text=Испанский')
  await app.click('text=Привет')
  await app.find('text=Есть несохраненные изменения. Сохранить')
  expect(await app.eval(() => document.querySelector<HTMLInputElement>('.workspace-title')!.value)).toBe(
    await app.eval(() => (window as unknown as Typing).typed),
  )
})

test('name, notifications, password and the account itself are changed on its page', async () => {
  await signIn(app)
  await app.find('text=Меню аккаунта')
  await menu('Мой профиль')
  await app.type('input[name=name]', ' Ли')
  await app.click('text=Сохранить')
  await app.until(() => document.querySelector('.user-menu__button')?.textContent?.trim() === 'АЛ')

  await app.click('text=Уведомления')
  await app.click('[aria-label="Безопасность: Письмо"]')
  await shows('Вы перестанете получать письма')
  await app.click('text=Отмена')
  await app.click('[aria-label="Обучение: Письмо"]')
  await app.click('.notifications [type=submit]')
  await shows('Настройки уведомлений сохранены')
  const change = server.requests.findLast(({ method, path }) => method === 'PATCH' && path.endsWith('settings'))
  expect(change!.body).toEqual({ changes: [{ category: 'learning', channel: 'email', enabled: true }] })

  await app.click('text=Смена пароля')
  await app.type('input[name=current_password]', 'secret')
  await app.type('input[name=password]', 'short')
  await app.type('input[name=password_confirmation]', 'short')
  await app.click('text=Обновить пароль')
  await shows('Пароль должен содержать минимум 6 символов.')
  await app.type('input[name=password]', 'er')
  await app.type('input[name=password_confirmation]', 'er')
  await app.click('text=Обновить пароль')
  await shows('Пароль обновлен')
  // A new password ends every session, this one too.
  await signIn(app, 'anna@example.org', 'shorter')
  await app.find('text=Меню аккаунта')
  await lacks('Авторизация')

  const draft = `sorvela:ai:draft:${(await status()).profile.user_id}:notes`
  await app.eval((key) => localStorage.setItem(key, '"Личное"'), draft)
  await menu('Мой профиль')
  await app.click('text=Удаление аккаунта')
  await app.click('text=Удалить аккаунт')
  await app.type('input[name=delete_password]', 'shorter')
  await app.click('text=Я понимаю, что аккаунт будет удален')
  await app.click('text=Удалить')
  await shows('Аккаунт удален')
  await app.find('text=Войти в аккаунт')
  expect(await app.eval((key) => localStorage.getItem(key), draft)).toBeNull()
  expect(app.sql("SELECT count(*) FROM local_workspaces WHERE user_id!='@installation'")).toEqual(['0'])
})

test('the built-in cards are found in an account, but its selections are offered only what they can hold', async () => {
  await makeSmallDeck(app)
  await signIn(app)
  await app.find('text=Меню аккаунта')
  await app.click('text=Карточки')
  const search = '[placeholder="Текст карточки"]'
  await app.type(search, 'легко перепутать') // words of the card's text
  await lacks('Привет')
  await shows('Таблица сравнивает')
  await app.click('text=Сбросить фильтры')
  await shows('Привет')

  await app.click('text=Создать подборку')
  await app.type('[role=dialog] input', 'Моё')
  await app.click('text=Добавить карточки')
  await app.click('text=Выбрать все')
  await app.keys(Key.Escape)
  await app.click('[role=dialog] [type=submit]')
  await app.find('[aria-label="Действия: Моё"]')
  await shows('Все карточки: 1')
})

test('signing in and out opens the whole library, whatever was searched before', async () => {
  await makeSmallDeck(app)
  await app.restart()
  const search = async (text: string) => {
    await app.type('[placeholder="Название материала"]', text)
    await lacks('Как учиться с Сорвелой')
    await app.click('text=Испанский')
    await app.find('text=Привет')
  }
  await search('испан')
  await signIn(app)
  await app.find('text=Меню аккаунта')
  await shows('Как учиться с Сорвелой')

  await search('испан')
  await menu('Выйти')
  await app.click('.global-confirm .btn-primary')
  await app.find('text=Войти в аккаунт')
  await shows('Как учиться с Сорвелой')
  await app.keys(Key.Alt + Key.Left)
  await app.click('text=Карточки')
  await shows('Все карточки: 20')
})

test('what the account costs is shown without a connection too, and paid for in the browser', async () => {
  await signIn(app)
  await app.find('text=Меню аккаунта')
  await menu('Финансы')
  await app.until(() => document.querySelector<HTMLButtonElement>('.offer-card .btn')?.disabled === false)
  await app.click('text=Максимальный (год)')
  await app.click('.offer-card .btn')
  const [page] = await app.asked()
  expect(JSON.stringify(page)).toMatch(/billing.*plan=max.*interval=year/)

  server.faults.push({ match: '*', times: 0, drop: 'before' })
  await app.restart()
  await menu('Финансы')
  await shows('Показаны сохранённые данные.')
  expect(await app.eval(() => document.querySelector<HTMLButtonElement>('.offer-card .btn')!.disabled)).toBe(true)
})

test('a card of the account opens in a window of its own, until the account is left', async () => {
  await makeSmallDeck(app)
  await signIn(app)
  await app.find('text=Меню аккаунта')
  const main = (await app.windows())[0]!
  await app.invoke('open_sync_card_window', { identity: await identity(app), card: cardId(0), program: null })
  let opened: string | undefined
  while (!opened) opened = (await app.windows()).find((handle) => handle !== main)
  await app.use(opened)
  await writeCard()
  await typeUntilClosed('.workspace-title')
  await app.use(main)
  await menu('Выйти')
  await app.click('.global-confirm .btn-primary')
  await app.find('text=Войти в аккаунт')
  await app.use(opened)
  await shows('Карточка недоступна в текущем профиле.')
  const typed = await app.eval(() => (window as unknown as Typing).typed)
  const draft = "SELECT document->>'$.bundle.title' FROM profile_work WHERE id LIKE 'editor-draft:%'"
  await expect.poll(() => app.sql(draft)).toEqual([typed])
  await app.use(main)
  await app.closeWindow()
  await app.ended()
})
