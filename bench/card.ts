import { build } from 'vite'
import { App } from '../tests/app/driver'
import type { Figure } from './figures'

const frame = 1000 / 60

/** What our rendering adds to a card of 30 blocks, in frames, against the same elements written as ready HTML. */
export default async (): Promise<Figure[]> => {
  await build({ configFile: 'tests/gallery/vite.config.ts', logLevel: 'error' })
  const app = await App.start({ env: { SORVELA_INTERFACE: 'build/gallery' } })
  try {
    type Measured = { measureCard(): Promise<{ card: number; plain: number }[]> }
    const times = await app.eval(() => (window as unknown as Measured).measureCard())
    // The fastest round of each: other work on the machine only ever adds.
    const card = Math.min(...times.map((time) => time.card))
    const plain = Math.min(...times.map((time) => time.plain))
    const note = `${card.toFixed(1)} ms against ${plain.toFixed(1)} ms, ${(card / plain).toFixed(1)} times`
    return [{ name: 'card', value: (card - plain) / frame, aim: 1, note }]
  } finally {
    await app.close()
  }
}
