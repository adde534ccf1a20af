// Arranges many cards in the real application, writes pictures of them before and after, and tells what failed:
//
//   npm run gallery && SORVELA_INTERFACE=build/gallery FOLDER=/tmp/arranged scripts/drive tests/gallery/trial.ts
//
// CARDS=SVL-04,17 looks at some of them only: the built-in deck by key, made-up cards by number.
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { cards } from '../../config/onboarding/deck.mjs'
import type { CardBundle } from '../../interface/document/types'
import type { App } from '../app/driver'
import type { Arranged } from './arrange'

const made = 100

export default async (app: App) => {
  const imageOf = (key: string) => readFileSync(join('config/onboarding/images', `${key}.webp`), 'base64')
  const bundleOf = (card: { key: string; document: { nodes: { assetKey?: string }[] } }) => ({
    ...card,
    id: card.key,
    document: {
      ...card.document,
      meta: {},
      nodes: card.document.nodes.map((node, index) => ({
        id: `node-${index}`,
        z: index,
        ...node,
        ...(node.assetKey && { assetId: node.assetKey }),
      })),
    },
    assets: card.document.nodes.flatMap(({ assetKey }) =>
      assetKey ? [{ id: assetKey, url: `data:image/webp;base64,${imageOf(assetKey)}` }] : [],
    ),
    links: [],
    meta: {},
  })
  const wanted = process.env.CARDS?.split(',')
  const all: [string, unknown][] = [
    ...cards.map((card: Parameters<typeof bundleOf>[0]) => [card.key, bundleOf(card)]),
    ...Array.from({ length: made }, (_, seed) => [`${seed}`, seed]),
  ]
  const folder = process.env.FOLDER ?? 'build/arranged'
  mkdirSync(folder, { recursive: true })
  await app.resize(1280, 900)
  let failed = 0
  for (const [name, card] of all.filter(([name]) => !wanted || wanted.includes(name))) {
    type Page = { arrangeCard(card: unknown): Promise<Arranged> }
    const found = await app.eval((card) => (window as unknown as Page).arrangeCard(card), card as CardBundle)
    await app.screenshot(join(folder, `${name}.png`))
    const { status, milliseconds, problems } = found
    const isGood = (status === 'fitted' || status === 'unchanged') && !problems.length
    if (!isGood) failed++
    console.log([name, status, `${milliseconds} ms`, ...problems].join('; '))
  }
  console.log(`${failed} failed`)
}
