// Runs the edge functions behind `/functions/v1` as the hosted service does.
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { compileFunction } from 'node:vm'
import { json, type Answer, type Call } from './http.ts'
import type { Keys } from './keys.ts'

/** Answers a request to an edge function. */
type Handler = (request: Request) => Response | Promise<Response>

declare global {
  /**
   * The parts of the hosted service's runtime that our edge functions use. Only these functions get a `Deno` here; the rest of this process has none.
   */
  const Deno: {
    env: { get(name: string): string | undefined }
    serve(handler: Handler): void
  }
}

const functionsDir = join(import.meta.dirname, '../supabase/functions')

export function functionService({
  keys,
  url,
  dir = functionsDir,
}: {
  keys: Keys
  url: string
  dir?: string
}): (call: Call) => Promise<Answer> {
  /** The names of the edge functions. Each has a folder with an `index.ts`. */
  const names = readdirSync(dir).filter(name => existsSync(join(dir, name, 'index.ts')))
  /** The environment variables that the hosted service gives to edge functions. */
  const env = new Map([
    ['SUPABASE_URL', url],
    ['SUPABASE_PUBLISHABLE_KEYS', JSON.stringify({ default: keys.publishable })],
    ['SUPABASE_SECRET_KEYS', JSON.stringify({ default: keys.secret })],
  ])
  /** The edge functions by name. Each is loaded when it is called for the first time. */
  const handlers = new Map<string, Promise<Handler>>()

  return async call => {
    const name = names.find(name => call.path === `/${name}` || call.path.startsWith(`/${name}/`))
    if (!name) return json(404, { code: 'not_found', message: 'There is no such function.' })
    try {
      if (!handlers.has(name)) handlers.set(name, load(join(dir, name, 'index.ts'), env))
      const handler = await handlers.get(name)!
      return await answerOf(await handler(requestOf(call, url)))
    } catch (error) {
      console.error(`The function ${name} failed`, error)
      return json(500, { code: 'function_failed', message: 'The function met an error of its own.' })
    }
  }
}

/** Bundles an edge function with all that it imports, and runs it. `Deno`, and what else this process lacks, is passed in as arguments. */
async function load(entry: string, env: Map<string, string>): Promise<Handler> {
  const { build } = await import('vite')
  const built = await build({
    configFile: false,
    publicDir: false,
    logLevel: 'warn',
    build: { write: false, minify: false, target: 'node20', lib: { entry, formats: ['iife'], name: 'edge' } },
  })
  const [bundle] = [built].flat()
  if (!bundle || !('output' in bundle)) throw new Error(`${entry} could not be built`)
  /** What the edge function has passed to `Deno.serve`. */
  let handler: Handler | undefined
  /** What the edge function gets as `Deno`. */
  const runtime: typeof Deno = {
    env: { get: name => env.get(name) },
    serve: given => {
      handler = given
    },
  }
  compileFunction(bundle.output[0].code, ['Deno', 'WebSocket'], { filename: entry })(
    runtime,
    globalThis.WebSocket ?? class {},
  )
  if (!handler) throw new Error(`${entry} serves nothing`)
  return handler
}

function requestOf({ method, path, query, headers, body }: Call, url: string): Request {
  const sentHeaders = Object.entries(headers).filter(
    (header): header is [string, string] => typeof header[1] === 'string',
  )
  const hasNoBody = method === 'GET' || method === 'HEAD'
  return new Request(`${url}/functions/v1${path}?${query}`, {
    method,
    headers: sentHeaders,
    body: hasNoBody ? null : Uint8Array.from(body),
  })
}

const answerOf = async (response: Response): Promise<Answer> => ({
  status: response.status,
  headers: Object.fromEntries(response.headers),
  body: Buffer.from(await response.arrayBuffer()),
})
