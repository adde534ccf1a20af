import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { App } from './driver'

let app: App
afterEach(() => app.close())

test('dropped images reach the page that they fell on, once, and never replace it', async () => {
  app = await App.start()
  const picture = join(app.data, 'Фото.PNG')
  writeFileSync(picture, 'RIFF....WEBP')
  await app.eval(() => {
    const shell = (window as never as { sorvela: { listen(event: string, handler: (value: object) => void): void } })
      .sorvela
    shell.listen('editor-image-drop', (drop) => (document.documentElement.dataset.drop = JSON.stringify(drop)))
  })

  const source = spawn('build/drag_source', [picture], { env: app.env, stdio: ['ignore', 'pipe', 'ignore'] })
  const dropped = once(source, 'exit')
  await once(source.stdout, 'data')
  // A drag begins after some way with the button down, and a target needs a moment to accept it.
  const path = '1200 60 mousedown 1 sleep 0.2 mousemove 1180 70 sleep 0.2 mousemove 900 300 sleep 0.2 mousemove 500 300'
  const steps = `mousemove ${path} sleep 0.3 mousemove 501 301 sleep 0.3 mouseup 1`
  execFileSync('xdotool', steps.split(' '), { env: app.env })
  await dropped

  const { id, x, y } = JSON.parse((await app.until(() => document.documentElement.dataset.drop))!)
  expect([x, y]).toEqual([501, 301])
  const data = Buffer.from('RIFF....WEBP').toString('base64')
  expect(await app.invoke('read_image_drop', { id })).toEqual([{ name: 'Фото.PNG', mime: 'image/webp', data }])
  await expect(app.invoke('read_image_drop', { id })).rejects.toMatchObject({ code: 'local_missing' })
})
