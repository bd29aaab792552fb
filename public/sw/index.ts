// Keeps the application on the device, so that it opens without signal. The server is asked which version it has whenever
// a page opens; the files themselves come from the device. Data is not this worker's business: it never touches a request
// to the backend.
import { worker, type FileRequest } from './scope.ts'
import { bring, copyOf, fromServer, latest, type Version } from './versions.ts'

/** The server did not answer when a page last opened; null until one does. */
let RN_STALE: boolean | null = null

/** The question on its way, and the version on its way: pages that open meanwhile start neither anew. */
let asking: Promise<Version> | null = null
let coming: Promise<void> | null = null

/** The device has no room for the version that the server has. */
let isFull = false

const state = () => ({ type: RN_STALE ? 'rn-sw-stale' : 'rn-sw-fresh' })

worker.addEventListener('install', event => {
  void worker.skipWaiting()
  // Without a whole copy it is not installed: the next page tries again, and a worker that was there before goes on.
  event.waitUntil(latest().then(bring))
})

worker.addEventListener('activate', event => event.waitUntil(worker.clients.claim()))

worker.addEventListener('message', event => {
  const type = event.data?.type
  if (type === 'rn-sw-status') event.source?.postMessage(state())
  if (type !== 'rn-sw-online') return
  // What was asked before may hang on the line that was lost.
  asking = null
  event.waitUntil(update().settled)
})

/** A backend behind the same address as the files: its answers belong to one person and must not be kept. */
const backendPath = /^\/(rest|auth|functions)\/v1\//

worker.addEventListener('fetch', event => {
  const { method, mode, url } = event.request
  const { origin, pathname } = new URL(url)
  if (method !== 'GET' || origin !== location.origin || backendPath.test(pathname)) return
  event.respondWith(mode === 'navigate' ? page(event, pathname) : file(event.request))
})

/** Asks the server for its version and brings it. `answers` tells whether it did, `settled` when all is done that can be. */
function update(): { answers: Promise<boolean>; settled: Promise<void> } {
  const asked = (asking ??= latest().finally(() => {
    asking = null
  }))
  const brought = asked.then(
    version =>
      (coming ??= bring(version).finally(() => {
        coming = null
      })),
  )
  return {
    answers: asked.then(
      () => tell(false).then(() => true),
      () => false,
    ),
    settled: brought.then(
      () => {
        isFull = false
      },
      (error: Error) => {
        isFull = error.name === 'QuotaExceededError'
      },
    ),
  }
}

/** How long the server may keep a page waiting that the device has. One long wait is enough. */
const patience = () => (RN_STALE ? 1000 : 3000)

/** On a good line a newer version is there by then; on a bad one the page opens as it was. */
const moment = 2000

const within = <T>(ms: number, doing: Promise<T>): Promise<T | null> =>
  Promise.race([doing, new Promise<null>(done => setTimeout(done, ms, null))])

/** These only lead on, to a page that waits itself. */
const leadsOn = /^\/(index\.html|tracker\.html)?$/

async function page(event: FileRequest, path: string): Promise<Response> {
  const { request } = event
  const isUnderWay = !!coming
  const { answers, settled } = update()
  event.waitUntil(settled)
  let isThere: boolean | null = false
  if (!leadsOn.test(path)) {
    isThere = await within(patience(), answers)
    if (!isThere) await tell(true)
    else if (!isUnderWay) await within(moment, settled)
  }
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
