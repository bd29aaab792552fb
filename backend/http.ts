// The requests and answers that pass between the backend's server and its services: REST, sign-in and edge functions.
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'

/** A request to REST, sign-in or an edge function. */
export interface Call {
  method: string
  /** The path below the service's own address, without the query. */
  path: string
  /** The query as it was sent, without the question mark. */
  query: string
  headers: Record<string, string | undefined>
  body: Buffer
  /** The network address that the request came from. Limits, such as that for wrong passwords, are counted by it. */
  from: string
  /** Whether the sender has closed the connection, so that nobody would get the answer. */
  isLeft?: () => boolean
}

export interface Answer {
  status: number
  headers?: Record<string, string>
  body?: string | Buffer
}

/** Answers the requests to one service, such as REST. */
export type Serve = (call: Call) => Promise<Answer>

export const json = (status: number, value: unknown, headers: Record<string, string> = {}): Answer => ({
  status,
  headers: { 'content-type': 'application/json; charset=utf-8', ...headers },
  body: JSON.stringify(value),
})

const gzipped = promisify(gzip)

/** Packs an answer that takes more than one packet, if the browser can unpack it: with a weak signal, sending takes longer than packing. */
export async function compressed(answer: Answer, accepted = ''): Promise<Answer> {
  if (!answer.body || Buffer.byteLength(answer.body) < 1400 || !/\bgzip\b/.test(accepted)) return answer
  const body = await gzipped(answer.body, { level: 3 })
  return { ...answer, headers: { ...answer.headers, 'content-encoding': 'gzip' }, body }
}

/** The address at which this machine reaches a server that listens on `host`. */
export function addressOf(host: string, port: number): string {
  const name = { '0.0.0.0': '127.0.0.1', '::': '::1' }[host] ?? host
  return `http://${name.includes(':') ? `[${name}]` : name}:${port}`
}
