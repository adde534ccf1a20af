// Drives the real application from a small script, on a profile of its own:
//
//   scripts/drive screen.png                    starts it and writes what the window shows
//   scripts/drive steps.ts [screen.png]         runs `export default async (app: App) => { … }` first
//   DATA=/tmp/profile scripts/drive steps.ts    keeps the profile for the next time
//   ACCOUNT=1 scripts/drive steps.ts            signed in to an account with samples; the steps get its server too
import { resolve } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { runnerImport } from 'vite'
import { addSamples } from '../server/samples.mjs'
import { startServer } from '../server/server.mjs'

const steps = process.argv.slice(2).find((name) => name.endsWith('.ts'))
const screen = process.argv.slice(2).find((name) => name.endsWith('.png'))
const load = async (path) => (await runnerImport(resolve(path), { configFile: false, logLevel: 'error' })).module

process.env.SORVELA_VERBOSE ??= '1' // the page's console appears here
const { App } = await load(new URL('driver.ts', import.meta.url).pathname)
let server
if (process.env.ACCOUNT) {
  server = await startServer()
  server.do.set({ renderThumbnails: true })
  await addSamples(server)
}
const app = await App.start({ data: process.env.DATA && resolve(process.env.DATA), server })
try {
  if (server) await app.invoke('session_login', { email: 'anna@example.org', password: 'secret' })
  await app.until(() => document.readyState === 'complete' && document.body.innerText.trim() !== '')
  // The window learns of the account a moment later.
  if (server) await app.until(() => !document.body.innerText.includes('Войти в аккаунт'))
  if (steps) await (await load(steps)).default(app, server)
  await setTimeout(300) // transitions
  if (screen) await app.screenshot(screen)
} catch (error) {
  console.error(error)
  if (screen) await app.screenshot(screen).catch(() => {})
  process.exitCode = 1
} finally {
  await app.close()
  server?.close()
}
