import type { App } from './driver'

/** As a person does it, without waiting for what follows. */
export async function signIn(app: App, email = 'anna@example.org', password = 'secret') {
  await app.click('text=Войти в аккаунт')
  await app.type('input[name=email]', email)
  await app.type('input[name=password]', password)
  await app.click('.login-form [type=submit]')
}
