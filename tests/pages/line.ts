// The connection between a device and a server. Tests cut it, hold it up, and lose answers on it.
import {
  Agent,
  createServer,
  request as send,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type Server,
  type ServerResponse,
} from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { setTimeout } from 'node:timers/promises'

export interface Call {
  method: string
  path: string
  headers: IncomingHttpHeaders
  body: Buffer
  /** Whether nobody waits for the answer any more. */
  isGone: () => boolean
}
export interface Reply {
  status: number
  headers: IncomingHttpHeaders
  body: Buffer
}

/** What happens to a request on the connection. `pass` takes it to the server. Without a reply, the connection breaks. */
export type Way = (call: Call, pass: () => Promise<Reply>) => Promise<Reply | undefined>

export interface Line {
  port: number
  /** From now on nothing answers, and connections are refused, until `mend` is called. */
  cut(): Promise<void>
  mend(): Promise<void>
  /** The way that every request takes from now on. Without one, requests go straight through. */
  by(way?: Way): void
  /** From now on, requests go to another server. */
  to(target: string): void
  close(): Promise<void>
}

/** The most milliseconds that an answer is delayed. Each answer gets a delay of its own, so they arrive in another order. */
const jitter = Number(process.env.JITTER ?? 0)

export async function lineTo(target: string, host = '127.0.0.1'): Promise<Line> {
  let there = new URL(target).port
  // Servers close a quiet connection after five seconds. A request that is on its way just then would be lost.
  const agent = new Agent({ keepAlive: true, timeout: 2000 })
  let way: Way | undefined
  let server: Server | undefined
  let port = 0

  const pass = ({ method, path, headers, body }: Call) =>
    new Promise<Reply>((done, failed) => {
      const onward = send({ host, port: there, agent, method, path, headers }, answer => {
        buffer(answer).then(
          content => done({ status: answer.statusCode ?? 0, headers: answer.headers, body: content }),
          failed,
        )
      })
      onward.on('error', failed).end(body)
    })

  async function take(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      const call = {
        method: request.method ?? 'GET',
        path: request.url ?? '/',
        headers: request.headers,
        body: await buffer(request),
        isGone: () => request.socket.destroyed,
      }
      const reply = await (way ? way(call, () => pass(call)) : pass(call))
      if (jitter) await setTimeout(Math.random() * jitter)
      if (!reply) return void request.socket.destroy()
      response.writeHead(reply.status, reply.headers).end(reply.body)
    } catch {
      request.socket.destroy()
    }
  }

  const line: Line = {
    get port() {
      return port
    },
    async cut() {
      const closing = server
      server = undefined
      if (!closing) return
      closing.closeAllConnections()
      await new Promise(done => closing.close(done))
    },
    async mend() {
      if (server) return
      const opening = (server = createServer(
        { maxHeaderSize: 64 * 1024, keepAliveTimeout: 60_000 },
        (request, response) => void take(request, response),
      ))
      await new Promise<void>((ready, failed) => opening.once('error', failed).listen(port, host, ready))
      port = (opening.address() as AddressInfo).port
    },
    by(next) {
      way = next
    },
    to(next) {
      there = new URL(next).port
    },
    async close() {
      await line.cut()
      agent.destroy()
    },
  }
  await line.mend()
  return line
}

/** The path that a request asks for. The save of a form names its table in the body, and gets that table's path here. */
export function pathOf({ path, body }: Call): string {
  if (!path.includes('/rpc/rn_rows_save') || !body.length) return path
  return `/rest/v1/${(JSON.parse(String(body)) as { p_table: string }).p_table}`
}

/** Whether a request writes to this table. */
export const writes = (call: Call, table: string): boolean =>
  !['GET', 'HEAD', 'OPTIONS'].includes(call.method) && pathOf(call).split('?')[0] === `/rest/v1/${table}`

/**
 * A way on which the database refuses requests for `table`. Pages take a status of 500 for a failure of the server; a status of 400 says that the
 * request itself was wrong.
 */
export const refusing =
  (table: string, method = 'GET', status = 500): Way =>
  async (call, pass) => {
    if (call.method !== method || pathOf(call).split('?')[0] !== `/rest/v1/${table}`) return pass()
    const headers = { 'content-type': 'application/json', 'access-control-allow-origin': '*' }
    return { status, headers, body: Buffer.from('{"message":"out of order","code":"XX000"}') }
  }

/** A way on which requests arrive and their answers are lost. Browsers may send such a request once more by themselves. */
export const losing =
  (what: string, method = 'POST'): Way =>
  async (call, pass) => {
    const reply = await pass()
    return call.method === method && pathOf(call).includes(`/v1/${what}`) ? undefined : reply
  }

export interface Gate {
  open: () => void
  opened: Promise<void>
}

/** Something to wait at until a test opens it. */
export function gate(): Gate {
  let open = () => {}
  const opened = new Promise<void>(done => {
    open = done
  })
  return { open, opened }
}

/** A way on which writes wait at a gate. */
export const holding =
  ({ opened }: Gate): Way =>
  async ({ method }, pass) => {
    if (method !== 'GET' && method !== 'OPTIONS') await opened
    return pass()
  }

/** Holds back the next answer to a read of `what`, until `land` is called. By then it shows an older state than the answers that came since. */
export function late(line: Line, what: string): { asked: Promise<void>; land: () => void } {
  const [asked, answer] = [gate(), gate()]
  line.by(async (call, pass) => {
    if (call.method !== 'GET' || !call.path.includes(what)) return pass()
    line.by()
    const reply = await pass()
    asked.open()
    await answer.opened
    return reply
  })
  return { asked: asked.opened, land: answer.open }
}
