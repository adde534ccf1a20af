// A stand-in for the account API server, on this machine and with a certificate authority of its own.
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:https'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** Makes an authority and a certificate for 127.0.0.1, valid for a day. */
function makeCertificates(folder) {
  const openssl = (...args) => execFileSync('openssl', args, { cwd: folder, stdio: ['ignore', 'ignore', 'pipe'] })
  const key = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-days', '1']
  openssl('req', '-x509', ...key, '-subj', '/CN=Test authority', '-keyout', 'ca.key', '-out', 'ca.pem')
  const issued = ['-CA', 'ca.pem', '-CAkey', 'ca.key', '-addext', 'subjectAltName=IP:127.0.0.1']
  openssl('req', '-x509', ...key, ...issued, '-subj', '/CN=127.0.0.1', '-keyout', 'server.key', '-out', 'server.pem')
}

/** Routes go by method and path under /api/v1: 'POST /incident-reports'. Types: server.d.mts. */
export async function startServer(routes = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'sorvela-server-'))
  makeCertificates(folder)
  /** @type {Request[]} */
  const requests = []
  const tls = { key: readFileSync(join(folder, 'server.key')), cert: readFileSync(join(folder, 'server.pem')) }
  const server = createServer(tls, async (incoming, outgoing) => {
    let text = ''
    for await (const chunk of incoming) text += chunk
    const path = incoming.url.replace(/^\/api\/v1/, '')
    const request = {
      method: incoming.method,
      path,
      headers: incoming.headers,
      body: text ? JSON.parse(text) : undefined,
    }
    requests.push(request)
    const route = routes[`${request.method} ${path.split('?')[0]}`]
    const { status = 200, headers = {}, body } = route ? await route(request) : { status: 404 }
    outgoing.writeHead(status, headers)
    outgoing.end(typeof body === 'string' || body === undefined ? body : JSON.stringify(body))
  })
  await new Promise((done) => server.listen(0, '127.0.0.1', done))
  return {
    origin: `https://127.0.0.1:${server.address().port}`,
    certificates: join(folder, 'ca.pem'),
    requests,
    routes,
    close() {
      server.closeAllConnections()
      server.close()
      rmSync(folder, { recursive: true })
    },
  }
}
