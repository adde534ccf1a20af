// A stand-in for the account API server, on this machine and with a certificate authority of its own. What it does is
// in account/: a real service that keeps everything in memory. main.mjs starts it by hand.
import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:https'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { takeFault } from './account/faults.mjs'
import { Answer, findRoute, needsSession, Refusal } from './account/routing.mjs'
import { actions, routes as builtIn, Service } from './account/service.mjs'
import { authenticate } from './account/sessions.mjs'

const LARGEST_BODY = 16 * 1024 * 1024

/** Makes an authority and a certificate for 127.0.0.1, valid for years: tests move the clock. */
function makeCertificates(folder) {
  const openssl = (...args) => execFileSync('openssl', args, { cwd: folder, stdio: ['ignore', 'ignore', 'pipe'] })
  const key = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-days', '3650']
  openssl('req', '-x509', ...key, '-subj', '/CN=Test authority', '-keyout', 'ca.key', '-out', 'ca.pem')
  const issued = ['-CA', 'ca.pem', '-CAkey', 'ca.key', '-addext', 'subjectAltName=IP:127.0.0.1']
  openssl('req', '-x509', ...key, ...issued, '-subj', '/CN=127.0.0.1', '-keyout', 'server.key', '-out', 'server.pem')
}

async function readRequest(incoming) {
  const chunks = []
  let size = 0
  for await (const chunk of incoming) {
    size += chunk.length
    if (size <= LARGEST_BODY) chunks.push(chunk)
  }
  if (size > LARGEST_BODY) throw new Refusal(413)
  const path = incoming.url.replace(/^\/api\/v1(?=\/)/, '')
  const request = { method: incoming.method, path, headers: incoming.headers, body: undefined }
  try {
    if (size > 0) request.body = JSON.parse(Buffer.concat(chunks))
  } catch {
    throw new Refusal(400)
  }
  return request
}

/** The service's own answer to a request. */
async function serve(server, request, fault) {
  const { service } = server
  const url = new URL(request.path, server.origin)
  const found = findRoute(builtIn, request.method, url.pathname)
  if (!found) throw new Refusal(404)
  const session = needsSession(found.route) ? authenticate(service, request.headers) : null
  const context = {
    ...{ server, service, fault, session, params: found.params, query: url.searchParams },
    ...{ headers: request.headers, body: request.body ?? {}, user: session?.user, workspace: session?.user.workspace },
  }
  const result = await found.handler(context)
  return result instanceof Answer ? result : { status: result === undefined ? 204 : 200, body: result }
}

async function answer(server, request, fault) {
  if (fault?.answer) return fault.answer
  const given = server.routes[`${request.method} ${request.path.split('?')[0]}`]
  return given ? given(request) : serve(server, request, fault)
}

const refusal = (error) => {
  if (error instanceof Refusal) return error
  console.error(error)
  return { status: 500 }
}

async function respond(server, incoming, outgoing) {
  let fault
  let result
  try {
    const request = await readRequest(incoming)
    const route = `${request.method} ${request.path.split('?')[0]}`
    if (!request.path.startsWith('/test/')) {
      server.requests.push(request)
      fault = takeFault(server.faults, route)
    }
    if (fault?.delay) await wait(fault.delay, undefined, { ref: false })
    if (fault?.drop === 'before') return incoming.socket.destroy()
    result = await answer(server, request, fault)
    if (fault?.late) await wait(fault.late, undefined, { ref: false })
  } catch (error) {
    result = refusal(error)
  }
  if (fault?.drop === 'after') return incoming.socket.destroy()
  const { status = 200, headers = {}, body } = result
  const isRaw = body === undefined || typeof body === 'string' || Buffer.isBuffer(body)
  const bytes = Buffer.from((isRaw ? body : JSON.stringify(body)) ?? '')
  const about = status === 204 ? {} : { 'content-type': 'application/json', 'content-length': bytes.length }
  outgoing.writeHead(status, { 'x-request-id': randomUUID(), ...about, ...headers })
  if (fault?.cut === undefined) outgoing.end(bytes)
  else outgoing.write(bytes.subarray(0, fault.cut), () => incoming.socket.destroySoon())
}

/**
 * Starts it. Routes given here, by method and path under /api/v1 ('POST /incident-reports'), go before its own ones.
 * Types: server.d.mts.
 */
export async function startServer(routes = {}, { port = 0 } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'sorvela-server-'))
  makeCertificates(folder)
  const service = new Service()
  const tls = { key: readFileSync(join(folder, 'server.key')), cert: readFileSync(join(folder, 'server.pem')) }
  const listener = createServer(tls, (incoming, outgoing) =>
    respond(server, incoming, outgoing).catch(() => incoming.socket.destroy()),
  )
  const server = {
    origin: '',
    certificates: join(folder, 'ca.pem'),
    requests: [],
    routes,
    faults: [],
    do: Object.fromEntries(
      Object.entries(actions).map(([name, action]) => [name, (...args) => action(service, ...args)]),
    ),
    service,
    close() {
      listener.closeAllConnections()
      listener.close()
      rmSync(folder, { recursive: true })
    },
  }
  await new Promise((done) => listener.listen(port, '127.0.0.1', done))
  server.origin = service.origin = `https://127.0.0.1:${listener.address().port}`
  return server
}
