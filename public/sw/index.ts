// Keeps the application on the device, so that it opens without signal. Whenever a page opens, the server is asked which
// version it has; the files themselves come from the device. Data is not this worker's business: it never touches a
// request to the backend.
import { worker, type FileRequest } from './scope.ts'
import { bring, copyOf, fromServer, latest, opening, type Version } from './versions.ts'

/** The server did not answer when a page last opened; null until it is known. */
let RN_STALE: boolean | null = null

/** The question which version the server has, and the download of it, while they are under way: pages that open meanwhile share them. */
let asking: Promise<Version> | null = null
let coming: Promise<void> | null = null

/** The device has no room for the version that the server has. */
let isFull = false

const state = () => ({ type: RN_STALE ? 'rn-sw-stale' : 'rn-sw-fresh' })

worker.addEventListener('install', event => {
  void worker.skipWaiting()
  // Without a whole version it is not installed: the next page tries again, and the worker that was there goes on.
  event.waitUntil(latest().then(bring))
})

worker.addEventListener('activate', event => event.waitUntil(worker.clients.claim()))

worker.addEventListener('message', event => {
  const type = event.data?.type
  if (type === 'rn-sw-status') event.source?.postMessage(state())
  if (type !== 'rn-sw-online') return
  // What was asked before may hang on the line that was lost.
  asking = null
  event.waitUntil(ask().then(take))
})

/** A backend behind the same address as the files: its answers belong to one person and must not be kept. */
const backendPath = /^\/(rest|auth|functions)\/v1\//

/** These only lead on to a page, which asks the server itself. */
const leadsOn = /^\/(index\.html|tracker\.html)?$/

worker.addEventListener('fetch', event => {
  const { method, mode, url } = event.request
  const { origin, pathname } = new URL(url)
  opening.delete(event.clientId)
  if (method !== 'GET' || origin !== location.origin || backendPath.test(pathname)) return
  event.respondWith(mode === 'navigate' && !leadsOn.test(pathname) ? page(event) : file(event.request))
})

/** The version that the server has; null when it does not answer. */
async function ask(): Promise<Version | null> {
  try {
    const version = await (asking ??= latest())
    await tell(false)
    return version
  } catch {
    return null
  } finally {
    asking = null
  }
}

/** Brings a version, one at a time. */
async function take(version: Version | null): Promise<void> {
  if (!version) return
  try {
    await (coming ??= bring(version))
    isFull = false
  } catch (error) {
    // What else went wrong is done with the next page.
    isFull = (error as Error).name === 'QuotaExceededError'
  } finally {
    coming = null
  }
}

/** How long the server may keep a page waiting that the device has. One long wait is enough. */
const patience = () => (RN_STALE ? 1000 : 3000)

/** On a good line a newer version is there by then; on a bad one the page opens as it was. */
const moment = 2000

const within = <T>(ms: number, doing: Promise<T>): Promise<T | null> =>
  Promise.race([doing, new Promise<null>(done => setTimeout(done, ms, null))])

async function page(event: FileRequest): Promise<Response> {
  const { request, resultingClientId } = event
  opening.add(resultingClientId)
  const isUnderWay = !!coming
  const asked = ask()
  const taken = asked.then(take)
  event.waitUntil(taken)
  const isThere = await within(patience(), asked)
  if (!isThere) await tell(true)
  else if (!isUnderWay) await within(moment, taken)
  // Without room for it, the newer version is only the server's to give.
  const copy = isFull && isThere ? undefined : await copyOf(request.url)
  if (copy) return copy
  try {
    return await fromServer(request)
  } catch (error) {
    // Whoever opens a page that was never kept lands on one that explains itself.
    const other = (await copyOf(request.url)) ?? (await copyOf('app.html'))
    if (other) return other
    throw error
  }
}

const file = async (request: Request): Promise<Response> => (await copyOf(request.url)) ?? fromServer(request)

/** One message a change, not one a file. */
async function tell(stale: boolean): Promise<void> {
  if (stale === RN_STALE) return
  RN_STALE = stale
  for (const page of await worker.clients.matchAll({ type: 'window' })) page.postMessage(state())
}
