// Starts the account server by hand, with an account that has something to learn: node tests/server/main.mjs [PORT]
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
XDG_DATA_HOME=$(mktemp -d) build/sorvela_driven`)

for (const signal of ['SIGINT', 'SIGTERM']) {
  process.once(signal, () => {
    server.close()
    process.exit()
  })
}
