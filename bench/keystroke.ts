import { execFileSync } from 'node:child_process'
import { App } from '../tests/app/driver'
import { median, type Figure } from './figures'

/** A letter typed into a card with 60 blocks and 20 MB of pictures, against the same letter in a bare editable element. */
export default async (): Promise<Figure[]> => {
  execFileSync('npm', ['run', '--silent', 'editor', '--', '--logLevel', 'error'])
  const app = await App.start({ env: { SORVELA_INTERFACE: 'build/editor' } })
  try {
    await app.until(() => 'openEditor' in window)
    await app.eval(openFullCard)
    await app.find('.workspace-node.node-text')
    await new Promise((done) => setTimeout(done, 2000)) // pictures are decoded
    await app.mouse('.workspace-node.node-text:nth-of-type(12)', { clicks: 2 })
    await app.find('.workspace-node [contenteditable]')
    const rounds = []
    for (let round = 0; round < 12; ++round) rounds.push(await app.eval(type))
    const editor = median(rounds.map((times) => times.editor))
    const bare = median(rounds.map((times) => times.bare))
    const note = `${editor.toFixed(2)} ms against ${bare.toFixed(2)} ms`
    return [{ name: 'keystroke', value: editor / bare, aim: 1.5, note }]
  } finally {
    await app.close()
  }
}

/** Runs in the page: stores the card and opens it. */
async function openFullCard() {
  const { library, deck, openEditor } = window as never as {
    library: { editor: { newCardId(): string; commitCard(bundle: object, options: object): Promise<unknown> } }
    deck: { id: string }
    openEditor(id: string): void
  }
  const picture = async () => {
    // Noise can't be compressed, so the file is about as large as its pixels.
    const canvas = Object.assign(document.createElement('canvas'), { width: 830, height: 830 })
    const context = canvas.getContext('2d')!
    const pixels = context.createImageData(830, 830)
    for (let start = 0; start < pixels.data.length; start += 65536) {
      crypto.getRandomValues(pixels.data.subarray(start, start + 65536))
    }
    for (let alpha = 3; alpha < pixels.data.length; alpha += 4) pixels.data[alpha] = 255
    context.putImageData(pixels, 0, 0)
    return new File([(await new Promise<Blob | null>((done) => canvas.toBlob(done)))!], 'шум.png', {
      type: 'image/png',
    })
  }
  const files = await Promise.all(Array.from({ length: 10 }, picture))
  const place = (index: number) => ({ x: (index % 10) * 6, y: Math.floor(index / 10) * 7, w: 6, h: 6, z: index + 1 })
  const images = files.map((_, index) => ({
    id: `image${index}`,
    type: 'image',
    ...place(index),
    assetId: `asset${index}`,
    fit: 'contain',
    crop: null,
    style: { radius: 'soft', opacity: 1 },
  }))
  const texts = Array.from({ length: 50 }, (_, index) => ({
    id: `text${index}`,
    type: 'text',
    ...place(index + 10),
    content: { format: 'html', html: `<p>Блок <b>${index}</b> с коротким текстом</p>` },
    style: { textRole: 'body', align: 'left', wrapMode: 'words', opacity: 'solid' },
  }))
  const id = library.editor.newCardId()
  const card = {
    id,
    deckId: deck.id,
    title: 'Полная карточка',
    description: '',
    assignment: null,
    assignmentEditable: true,
    documentHash: '',
    contentVersion: 0,
    document: {
      schemaVersion: 2,
      card: { orientation: 'landscape', width: 1340, height: 900, background: { fill: 'white', opacity: 'solid' } },
      grid: { columns: 66, rowHeight: 20, gap: 0 },
      nodes: [...images, ...texts],
      annotations: [],
      meta: {},
    },
    assets: files.map((file, index) => ({
      id: `asset${index}`,
      name: file.name,
      mimeType: file.type,
      url: '',
      source: 'local',
      file,
    })),
    recallItems: [],
    quizzes: [],
    links: [],
    meta: { tags: [] },
  }
  await library.editor.commitCard(card, {
    operationId: crypto.randomUUID(),
    create: true,
    expectedLocalRevision: 0,
  })
  openEditor(id)
}

/** Runs in the page: milliseconds for each letter, with everything that the letter sets off until the page is idle. */
async function type() {
  const letters = 150
  const edited = document.querySelector<HTMLElement>('.workspace-node [contenteditable]')!
  const bare = document.createElement('div')
  bare.contentEditable = 'true'
  bare.style.cssText = 'position:absolute;z-index:9999;left:0;top:0;width:120px;height:120px;overflow:hidden'
  // Between the same blocks and pictures, so that both letters have the same surroundings to be painted in.
  document.querySelector('.workspace-page')!.append(bare)
  const channel = new MessageChannel()
  const turn = () =>
    new Promise((done) => {
      channel.port1.onmessage = done
      channel.port2.postMessage(0)
    })
  const measure = async (element: HTMLElement) => {
    element.focus()
    document.execCommand('selectAll')
    document.execCommand('insertHTML', false, '<p>Блок <b>1</b> с коротким текстом</p>')
    await new Promise((done) => setTimeout(done, 600))
    const begun = performance.now()
    for (let letter = 0; letter < letters; ++letter) {
      document.execCommand('insertText', false, letter % 6 ? 'а' : ' ')
      void element.offsetHeight
      await turn()
    }
    return (performance.now() - begun) / letters
  }
  const result = { bare: await measure(bare), editor: await measure(edited) }
  bare.remove()
  return result
}
