// Writes the built-in deck as pack_deck reads it: node build.mjs FOLDER
import { cpSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { cards, deck } from './deck.mjs'

const target = process.argv[2]
const write = (name, value) => writeFileSync(join(target, name), JSON.stringify(value))

rmSync(target, { recursive: true, force: true })
mkdirSync(join(target, 'cards'), { recursive: true })
write('deck.json', deck)
cards.forEach((card, index) => write(`cards/${String(index + 1).padStart(2, '0')}.json`, card))
for (const name of ['images', 'thumbnails']) {
  cpSync(fileURLToPath(new URL(name, import.meta.url)), join(target, name), { recursive: true })
}
