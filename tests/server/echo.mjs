// For native tests: answers each request as its body says, or with the request itself. Prints its address and its
// authority's certificate, and ends with its standard input.
import { startServer } from './server.mjs'

const answer = (request) => request.body?.answer ?? { body: request }
// A report may ask for the number it wants: "number=…" in its comment.
const number = ({ body }) => ({
  body: { number: /^number=(.*)/.exec(body.comment)?.[1] ?? '01JGZ6W2K3M4N5P6Q7R8S9T0VA' },
})
const server = await startServer({ 'POST /device-sessions/test': answer, 'POST /incident-reports': number })
console.log(`${server.origin} ${server.certificates}`)
process.stdin.resume().on('end', () => {
  server.close()
  process.exit()
})
