// Keeps a copy of the application's own files, so that it opens without signal. Network first: while the server answers,
// nobody sees an older page. Data is not this worker's business: it never touches a request to the backend.
import { worker, type FileRequest } from './scope.ts'
import { RN_SHELL } from './shell.ts'

/** A new version starts a new copy and drops the old one. */
const RN_CACHE = 'runsheet-shell-v2'

/** Files come from the copy because their server does not answer; null until the first file tells. */
let RN_STALE: boolean | null = null

const state = () => ({ type: RN_STALE ? 'rn-sw-stale' : 'rn-sw-fresh' })

worker.addEventListener('install', event => {
  void worker.skipWaiting()
  event.waitUntil(copyShell())
})

worker.addEventListener('activate', event => event.waitUntil(takeOver()))

worker.addEventListener('message', event => {
  if (event.data?.type === 'rn-sw-status') event.source?.postMessage(state())
})

/** A backend behind the same address as the files: its answers belong to one person and must not be kept. */
const backendPath = /^\/(rest|auth|functions)\/v1\//

worker.addEventListener('fetch', event => {
  const { method, url } = event.request
  const { origin, pathname } = new URL(url)
  if (method !== 'GET' || origin !== location.origin || backendPath.test(pathname)) return
  event.respondWith(file(event))
})

/** Each file by itself: one that is missing must not leave the device without any. */
async function copyShell(): Promise<void> {
  const copy = await caches.open(RN_CACHE)
  await Promise.all(RN_SHELL.map(address => copy.add(new Request(address, { cache: 'reload' })).catch(() => {})))
}

async function takeOver(): Promise<void> {
  const others = (await caches.keys()).filter(name => name !== RN_CACHE)
  await Promise.all(others.map(name => caches.delete(name)))
  await worker.clients.claim()
}

/** How long the server may keep a page waiting for a file that the device has. One long wait a page is enough. */
const patience = () => (RN_STALE ? 1000 : 5000)

async function file(event: FileRequest): Promise<Response> {
  const { request } = event
  const answer = fromServer(event)
  const late = new Promise<null>(done => setTimeout(done, patience(), null))
  try {
    const response = await Promise.race([answer, late])
    if (response) return response
  } catch (error) {
    // Somebody who leaves a page calls its files off: that says nothing about the server.
    if (request.signal.aborted) throw error
  }
  const kept = await copyOf(request)
  if (!kept) {
    return answer.catch(async (error: unknown) => {
      const start = request.mode === 'navigate' && (await home())
      if (start) return start
      throw error
    })
  }
  event.waitUntil(tell(true))
  return kept
}

/** What answers late still makes the newer copy, and says that the server is there. */
function fromServer(event: FileRequest): Promise<Response> {
  const { request } = event
  const answer = fetch(request).then(response => {
    // Files have no errors of their own: something in front of their server says that it is out.
    if (response.status >= 500) throw new Error(`No file, but ${response.status}.`)
    if (response.ok) event.waitUntil(keep(request, response.clone()))
    event.waitUntil(tell(false))
    return response
  })
  event.waitUntil(answer.catch(() => {}))
  return answer
}

async function keep(request: Request, response: Response): Promise<void> {
  try {
    await (await caches.open(RN_CACHE)).put(request, response)
  } catch {
    // A full device goes without the newer copy.
  }
}

/** The copy of a file; a page is also found without its query. */
async function copyOf(request: Request): Promise<Response | undefined> {
  const copy = await caches.open(RN_CACHE)
  const { origin, pathname } = new URL(request.url)
  return (await copy.match(request)) ?? (await copy.match(origin + pathname))
}

/** Where somebody lands whose page was never kept: a page that explains itself. */
async function home(): Promise<Response | undefined> {
  const copy = await caches.open(RN_CACHE)
  return (await copy.match('app.html')) ?? (await copy.match('./'))
}

/** One message a change, not one a file. */
async function tell(stale: boolean): Promise<void> {
  if (stale === RN_STALE) return
  RN_STALE = stale
  for (const page of await worker.clients.matchAll({ type: 'window' })) page.postMessage(state())
}
