// Starts the backend: REST, sign-in and edge functions behind one port, every answer with its cross-origin headers.
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http'
import { isIP, type BlockList } from 'node:net'
import type { Engine } from './engine.ts'
import { hasLeft } from './gate.ts'
import { compressed, json, type Answer, type Serve } from './http.ts'
import type { Keys } from './keys.ts'
import { listen } from './listen.ts'
import { authService } from './auth/index.ts'
import { callerOf, type Claims } from './auth/tokens.ts'
import { functionService } from './functions.ts'
import { guardOutage } from './outage.ts'
import { restService } from './rest/index.ts'

export interface BackendOptions {
  engine: Engine
  keys: Keys
  host?: string
  port?: number
  /** The backend's address for browsers, if it isn't the server's own. */
  publicUrl?: string | undefined
  /** The folder that mails are written to. */
  mailDir?: string
  /** Addresses that a reset link may lead to. Without any, it leads to this server. */
  returnTo?: string[]
  /** The addresses of proxies that are believed when they say where a request came from. */
  trustedProxies?: BlockList
}

export interface Backend {
  url: string
  /** Answers requests that have come in on another port: the application's port serves the backend, too. */
  serve: RequestListener
  close: () => Promise<void>
}

/** A service, and how the addresses begin that it answers. */
type Service = [prefix: string, serve: Serve]

/** The largest body that is taken. Pages send less than a tenth of that. */
const largestBody = 4 * 2 ** 20
/** The largest body, in bytes, of a request without a login. Signing in needs no more. */
const smallBody = 64 * 2 ** 10

export async function startBackend(options: BackendOptions): Promise<Backend> {
  /** `returnTo`: addresses that a reset link may lead to. `trustedProxies`: the addresses of our proxies. */
  const { engine, keys, host = '127.0.0.1', port = 0, publicUrl, mailDir, returnTo = [], trustedProxies } = options
  /** The services. They are added below, once the port is open, because the edge functions need its address. */
  const services: Service[] = []
  /** Wraps a service: as long as the database is away, its requests are answered with an error that says so. */
  const whileDatabaseAnswers = guardOutage(engine.pool)
  const serve: RequestListener = (request, response) =>
    void answer(request, services, keys, trustedProxies)
      .then(reply => compressed(reply, String(request.headers['accept-encoding'] ?? '')))
      .then(reply => send(request, response, reply))
  const { address: ownUrl, close } = await listen(serve, host, port)
  const url = publicUrl?.replace(/\/+$/, '') ?? ownUrl
  services.push(
    ['/rest/v1', whileDatabaseAnswers(await restService({ pool: engine.pool, keys }))],
    ['/auth/v1', whileDatabaseAnswers(authService({ pool: engine.pool, keys, url, mailDir, returnTo }))],
    ['/functions/v1', whileDatabaseAnswers(functionService({ keys, url: ownUrl }))],
  )
  return { url, serve, close }
}

async function answer(request: IncomingMessage, services: Service[], keys: Keys, trusted?: BlockList): Promise<Answer> {
  if (request.method === 'OPTIONS') return { status: 204 }
  const [path, query] = splitAt(request.url ?? '/', '?')
  const service = services.find(([prefix]) => path === prefix || path.startsWith(prefix + '/'))
  if (!service) return json(404, { code: 'not_found', message: 'There is nothing at this address.' })
  try {
    const headers = request.headers as Record<string, string | undefined>
    const caller = callerOf(headers, keys)
    const body = await bodyOf(request, caller)
    if (!body && !caller) return json(401, { code: 'PGRST301', message: 'This session is not valid or has ended.' })
    if (!body) return json(413, { code: 'too_large', message: 'The request is too large.' }, { connection: 'close' })
    return await service[1]({
      method: request.method ?? 'GET',
      path: path.slice(service[0].length) || '/',
      query,
      body,
      headers,
      from: senderOf(request, trusted),
      isLeft: () => request.socket.destroyed,
    })
  } catch (error) {
    if (hasLeft(error)) return { status: 499 }
    console.error(`${request.method} ${path}`, error)
    return json(500, { code: 'unexpected', message: 'The service met an error of its own. Nothing was changed.' })
  }
}

/**
 * The address of the request's sender. Each proxy adds the address that it was asked from, so the last one that is no proxy of ours is the sender's.
 */
function senderOf({ headers, socket }: IncomingMessage, trusted?: BlockList): string {
  const forwardedFor = String(headers['x-forwarded-for'] ?? '')
    .split(',')
    // Some proxies add the port, too: `203.0.113.9:5000` or `[2001:db8::9]:5000`.
    .map(one => one.trim().replace(/^(?:([\d.]+)|\[(.+)\])(?::\d+)?$/, '$1$2'))
    .filter(one => isIP(one))
  const addresses = [...forwardedFor, socket.remoteAddress ?? '']
  return networkOf(
    addresses.findLast((address, i) => i === 0 || !trusted?.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4'))!,
  )
}

/** Counts all IPv6 addresses with the same first half as one, because whoever has one of them has all. */
function networkOf(address: string): string {
  if (isIP(address) !== 6 || address.includes('.')) return address
  const [head, tail] = address.split('::').map(part => (part ? part.split(':') : []))
  /** The eight groups of the address. */
  const groups = tail ? [...head!, ...Array<string>(8 - head!.length - tail.length).fill('0'), ...tail] : head!
  return groups.slice(0, 4).join(':')
}

function splitAt(text: string, at: string): [string, string] {
  const i = text.indexOf(at)
  return i < 0 ? [text, ''] : [text.slice(0, i), text.slice(i + 1)]
}

/** How many requests with large bodies a login may send at a time: as many as a browser sends. */
const largeAtOnce = 6
/** The requests whose large bodies are still arriving, by login. */
const largeRequests = new Map<string, Set<IncomingMessage>>()

/** Reads a body. It stays in memory until its end comes, which a sender can hold back: so only logins may send large ones, a few at a time. */
async function bodyOf(request: IncomingMessage, caller: Claims | null): Promise<Buffer | null> {
  const { 'content-length': length = '0', 'transfer-encoding': chunked } = request.headers
  if (!caller || caller.role === 'anon') return readUpTo(request, smallBody)
  if (!caller.sub || (!chunked && Number(length) <= smallBody)) return readUpTo(request, largestBody)
  /** The requests in `largeRequests` that this login has sent. */
  const ofLogin = largeRequests.get(caller.sub) ?? new Set()
  largeRequests.set(caller.sub, ofLogin.add(request))
  // If a login sends too many at a time, the oldest request is dropped: its connection may be dead, and the same work may be arriving again just now.
  if (ofLogin.size > largeAtOnce) [...ofLogin][0]!.destroy()
  try {
    return await readUpTo(request, largestBody)
  } finally {
    ofLogin.delete(request)
    if (!ofLogin.size) largeRequests.delete(caller.sub)
  }
}

/**
 * The whole body, or null when it is larger than `most`. Such a body is still read to its end, within limits, because browsers ignore an answer that
 * comes before that.
 */
async function readUpTo(request: IncomingMessage, most: number): Promise<Buffer | null> {
  let parts: Buffer[] = []
  let size = 0
  for await (const part of request as AsyncIterable<Buffer>) {
    size += part.length
    if (size > largestBody) return null
    if (size > most) parts = []
    else parts.push(part)
  }
  return size > most ? null : Buffer.concat(parts)
}

function send(request: IncomingMessage, response: ServerResponse, { status, headers, body }: Answer): void {
  response.writeHead(status, {
    'access-control-allow-origin': request.headers.origin ?? '*',
    'access-control-allow-methods': 'GET, HEAD, POST, PATCH, PUT, DELETE, OPTIONS',
    'access-control-allow-headers': request.headers['access-control-request-headers'] ?? '*',
    'access-control-expose-headers':
      'content-range, content-location, content-profile, date, location, preference-applied',
    'access-control-max-age': '86400',
    vary: 'origin, access-control-request-headers, accept-encoding',
    // Without this, browsers would keep answers on the disk after somebody has signed out, bank accounts among them.
    'cache-control': 'no-store',
    ...headers,
    ...(body === undefined ? {} : { 'content-length': String(Buffer.byteLength(body)) }),
  })
  response.end(request.method === 'HEAD' ? undefined : body)
}
