// Arranges many cards in the real application, writes pictures of them before and after, and tells what failed:
//
//   npm run gallery && SORVELA_INTERFACE=build/gallery FOLDER=/tmp/arranged scripts/drive tests/gallery/trial.ts
//
// COUNT=500 makes more cards. CARDS=SVL-04,17 looks at some of them only: the built-in deck by key, made-up cards by number,
// teachers' cards by name; CARDS=lessons looks at all of the last.
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { cards, type DeckCard } from '../../config/onboarding/deck.mjs'
import type { App } from '../app/driver'
import type { Arranged } from './arrange'

const made = Number(process.env.COUNT ?? 100)

/** Made-up cards with ink across texts that collide: nothing moves under ink, so the collision stays. */
const underInk: Record<string, string> = { 10: 'partial (2 left)', 60: 'partial (2 left)' }

const imageOf = (key: string) => readFileSync(join('config/onboarding/images', `${key}.webp`), 'base64')

/** The card as the library gives it to the page. */
function bundleOf({ key, title, document }: DeckCard) {
  const images = document.nodes.flatMap(({ assetKey }) => assetKey ?? [])
  return {
    id: key,
    title,
    description: '',
    document: {
      ...document,
      nodes: document.nodes.map(({ assetKey, ...node }) => ({ ...node, ...(assetKey && { assetId: assetKey }) })),
    },
    assets: images.map((id) => ({ id, url: `data:image/webp;base64,${imageOf(id)}` })),
    links: [],
    recallItems: [],
    quizzes: [],
    meta: {},
  }
}

export default async (app: App) => {
  /** The same words and pictures on a plain page, as somebody who isn't a designer would have put them. */
  const plain = (card: DeckCard): [string, unknown] => {
    const nodes = card.document.nodes.filter(({ type }) => type !== 'shape' && type !== 'drawing')
    const heaped = nodes.map((node, index) => ({
      ...node,
      x: 1 + ((index * 7) % 20),
      y: Math.min(1 + index * 5, 42 - Math.min(node.h, 20)),
      w: Math.min(node.w, 40),
      h: Math.min(node.h, 20),
    }))
    return [`${card.key}-plain`, bundleOf({ ...card, document: { ...card.document, nodes: heaped } })]
  }
  const wanted = process.env.CARDS?.split(',')
  type Lessons = { lessonOutcomes(): Promise<Record<string, string>> }
  const outcomes = await app.eval(() => (window as unknown as Lessons).lessonOutcomes())
  const lessons = Object.keys(outcomes)
  const all: [string, unknown][] = [
    ...lessons.map((name): [string, unknown] => [name, name]),
    ...cards.map((card): [string, unknown] => [card.key, bundleOf(card)]),
    ...cards.map(plain),
    ...Array.from({ length: made }, (_, seed): [string, unknown] => [`${seed}`, seed]),
  ]
  const folder = process.env.FOLDER ?? 'build/arranged'
  mkdirSync(folder, { recursive: true })
  await app.resize(1280, 900)
  let failed = 0
  const isWanted = (name: string) =>
    !wanted || wanted.includes(name) || (wanted.includes('lessons') && lessons.includes(name))
  for (const [name, card] of all.filter(([name]) => isWanted(name))) {
    type Page = { arrangeCard(card: unknown): Promise<Arranged> }
    const found = await app.eval((card) => (window as unknown as Page).arrangeCard(card), card)
    await app.screenshot(join(folder, `${name}.png`))
    const { status, milliseconds, problems, attempts } = found
    const isGood = ['fitted', 'unchanged', outcomes[name] ?? underInk[name]].includes(status) && !problems.length
    if (!isGood) failed++
    console.log([name, status, `${milliseconds} ms`, ...problems, attempts.at(-1)].join('; '))
    if (wanted) console.log(attempts.map((attempt) => `  ${attempt}`).join('\n'))
  }
  console.log(`${failed} failed`)
}
