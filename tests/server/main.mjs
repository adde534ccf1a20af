// Starts the account server by hand, with an account that has something to learn: node tests/server/main.mjs [PORT]
import { help, listen } from './console.mjs'
import { addSamples } from './samples.mjs'
import { startServer } from './server.mjs'

const server = await startServer({}, { port: Number(process.argv[2] ?? 0) })
// One grey point serves tests as the picture of a card; people want to see their cards.
server.do.set({ renderThumbnails: true })
await addSamples(server)
console.log(`The account server runs at ${server.origin} until you press Ctrl+C.
It keeps everything in memory. Sign in as anna@example.org with the password "secret".

Start the application against it, from the folder of the project:

SORVELA_SERVER=${server.origin} \\
SORVELA_SERVER_CERTIFICATES=${server.certificates} \\
SORVELA_SERVER_KEY=A6EHv/POEL4dcN0Y50vAmWfk1jCbpQ1fHdyGZBJVMbg= \\
XDG_DATA_HOME=$(mktemp -d) build/sorvela_driven

Four learning programs show what programs can do:

  Как запоминать надолго     goes from start to end offline, without an AI in the final test
  Планеты Солнечной системы  two modules; the final test comes with the AI's check of all notes
  Луна рядом с нами          a topic without questions, a question to one's own note, a check that is required,
                             one that costs units, and one that may be added to the final test
  Откуда взялся календарь    no notes, reviews that can't be put off, a closed module, a final test only online

Known answers in a diagnostic skip topics, which can be taken back; in the calendar they complete the module. Reviews come
due after topics, and before the final test; put off three times, they say so. A completed program can be gone through
again, offline as well. Steps that no longer fit are refused: let a second application, with a folder of its own, go on
with the same program, then the first one. Type a word here to change something while you learn:

${help}`)
listen(server, 'anna@example.org')

for (const signal of ['SIGINT', 'SIGTERM']) {
  process.once(signal, () => {
    server.close()
    process.exit()
  })
}
