// Serves the built application, and the backend at the same address: browsers send a preflight before each request to another address.
import { createReadStream } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http'
import { extname, join, normalize, sep } from 'node:path'
import { listen } from './listen.ts'

/** The content type of a file, by the ending of its name. */
const contentTypes: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.map': 'application/json',
  '.json': 'application/json',
  '.webmanifest': 'application/manifest+json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.ico': 'image/x-icon',
  '.apk': 'application/vnd.android.package-archive',
  '.woff2': 'font/woff2',
}

interface FileServer {
  url: string
  close: () => Promise<void>
}

/** What the pages are told of the backend. */
interface PageSettings {
  /** Where the pages find the backend, when that is not their own address. */
  url?: string | undefined
  /** The publishable key (`Keys`), which the pages send with their requests. */
  key: string
}

/** The addresses that belong to the backend. All others are files. */
const backendPath = /^\/(rest|auth|functions)\/v1(\/|\?|$)/

/** Paths in a version's folder. What is there never changes, because each version has a folder of its own. */
const versionedPath = /^[\da-f]{12}[/\\]/

/**
 * Serves the built application in the folder `dir`. `settings` tells the pages where the backend is and which key to send; it is served as
 * `settings.js`.
 */
export async function serveFiles({
  dir,
  settings,
  backend,
  host = '127.0.0.1',
  port = 0,
}: {
  dir: string
  settings: PageSettings
  /** Answers the requests to the backend, if it is served at the same address. */
  backend?: RequestListener
  host?: string
  port?: number
}): Promise<FileServer> {
  const answer: RequestListener = (request, response) => {
    if (backend && backendPath.test(request.url ?? '')) return backend(request, response)
    if (request.method !== 'GET' && request.method !== 'HEAD')
      return void response.writeHead(405, { allow: 'GET, HEAD' }).end()
    const path = fileOf(request.url ?? '/')
    if (path === 'settings.js') return sendText(response, settingsScript(settings), contentTypes['.js']!)
    void sendFile(dir, path, request, response)
  }
  const { address, close } = await listen(answer, host, port)
  return { url: `${address.replace('127.0.0.1', 'localhost')}/`, close }
}

/** `keepsMails`: this backend writes mails to files, so pages don't promise anybody one in their inbox. */
const settingsScript = ({ url, key }: PageSettings) =>
  `window.RN_BACKEND = { url: ${url ? JSON.stringify(url) : 'location.origin'}, key: ${JSON.stringify(key)}, keepsMails: true }\n`

/** The file that an address names below the served folder; null when it would lead out of it. */
function fileOf(address: string): string | null {
  let path: string
  try {
    path = decodeURIComponent(address.split('?')[0]!)
  } catch {
    return null
  }
  const file = normalize(path).replace(/^[/\\]+/, '')
  if (file.includes('\0') || file.split(sep).some(part => part === '..' || part.startsWith('.'))) return null
  return file === '' || file.endsWith(sep) ? file + 'index.html' : file
}

/** Answers with a file of the folder `dir`, packed if the browser can unpack it. `path` is null if the address leads out of the folder. */
async function sendFile(
  dir: string,
  path: string | null,
  { method, headers: { 'if-none-match': known, 'accept-encoding': acceptedEncodings = '' } }: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const file = path === null ? '' : join(dir, path)
  /** What the disk says of the file itself, and below of its packed copy; null if there is none. */
  const plain = await stat(file).catch(() => null)
  if (!plain?.isFile()) return sendText(response, await notFoundText(dir, path), contentTypes['.html']!, 404)
  const packed = /\bbr\b/.test(acceptedEncodings) ? await stat(`${file}.br`).catch(() => null) : null
  /** The file that is sent: the packed copy if there is one. */
  const found = packed ?? plain
  /** Tells the browser whether the copy that it has is still the same. */
  const tag = `"${found.size.toString(36)}-${found.mtimeMs.toString(36)}"`
  const headers = {
    'content-type': contentTypes[extname(file)] ?? 'application/octet-stream',
    'cache-control': versionedPath.test(path!) ? 'public, max-age=31536000, immutable' : 'no-cache',
    // Only our own pages may show a page in a frame. Otherwise another site could do that, and trick people into pressing our buttons.
    'content-security-policy': "frame-ancestors 'self'",
    vary: 'accept-encoding',
    ...(packed && { 'content-encoding': 'br' }),
    etag: tag,
  }
  if (known === tag) return void response.writeHead(304, headers).end()
  response.writeHead(200, { ...headers, 'content-length': found.size })
  if (method === 'HEAD') return void response.end()
  createReadStream(packed ? `${file}.br` : file)
    .on('error', () => response.destroy())
    .pipe(response)
}

/** The text for an address that doesn't exist. For a page it is the file `404.html`, which static hosts show in this case, too. */
const notFoundText = (dir: string, path: string | null) =>
  path?.endsWith('.html')
    ? readFile(join(dir, '404.html'), 'utf8').catch(() => 'There is no such page.')
    : 'There is no such file.'

function sendText(response: ServerResponse, body: string, type: string, status = 200): void {
  response
    .writeHead(status, { 'content-type': type, 'cache-control': 'no-cache', 'content-length': Buffer.byteLength(body) })
    .end(body)
}
