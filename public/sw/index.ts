// Keeps the application on the device, so that it opens without signal. Whenever a page opens, the server is asked which
// version it has; the files themselves come from the device. Data is not this worker's business: it never touches a
// request to the backend.
import { worker, type FileRequest } from './scope.ts'
import { copyOf, fromServer, installVersion, latestVersion, opening, type Version } from './versions.ts'

/** Whether the server gave no answer when a page last opened; null until that is known. */
let RN_STALE: boolean | null = null

/** The request for the server's version, and the download of that version, while they are under way. Pages that open at the same time share them. */
let askingVersion: Promise<Version> | null = null
let downloading: Promise<void> | null = null

/** Whether the device has no room for the version that the server has. */
let isFull = false

/** The message by which pages learn whether the server answers. */
const stateMessage = () => ({ type: RN_STALE ? 'rn-sw-stale' : 'rn-sw-fresh' })

worker.addEventListener('install', event => {
  void worker.skipWaiting()
  // If a file of the version can't be fetched, this worker isn't installed: the next page tries again, and the old worker goes on.
  event.waitUntil(latestVersion().then(installVersion))
})

worker.addEventListener('activate', event => event.waitUntil(worker.clients.claim()))

worker.addEventListener('message', event => {
  const type = event.data?.type
  if (type === 'rn-sw-status') event.source?.postMessage(stateMessage())
  if (type !== 'rn-sw-online') return
  // An earlier request for the version may still hang on the lost connection, so it no longer counts, and a new one is sent.
  askingVersion = null
  event.waitUntil(askVersion().then(downloadVersion))
})

/** The paths of a backend that has the same address as the files. Its answers belong to one person, and must not be kept. */
const backendPath = /^\/(rest|auth|functions)\/v1\//

/** Pages that only lead on to another one. For them, the server isn't asked for its version: that is done when the other page opens. */
const leadsOn = /^\/(index\.html|tracker\.html)?$/

worker.addEventListener('fetch', event => {
  const { method, mode, url } = event.request
  const { origin, pathname } = new URL(url)
  opening.delete(event.clientId)
  if (method !== 'GET' || origin !== location.origin || backendPath.test(pathname)) return
  event.respondWith(mode === 'navigate' && !leadsOn.test(pathname) ? servePage(event) : serveFile(event.request))
})

/** The version that the server has; null when it does not answer. */
async function askVersion(): Promise<Version | null> {
  try {
    const version = await (askingVersion ??= latestVersion())
    await tellPages(false)
    return version
  } catch {
    return null
  } finally {
    askingVersion = null
  }
}

/** Downloads a version of the application. If a download is under way already, this only waits for its end. */
async function downloadVersion(version: Version | null): Promise<void> {
  if (!version) return
  try {
    await (downloading ??= installVersion(version))
    isFull = false
  } catch (error) {
    // While the device is full, pages come from the server. After any other failure they open from the older files on the device.
    isFull = (error as Error).name === 'QuotaExceededError'
  } finally {
    downloading = null
  }
}

/** How long a page waits for the server if the device has a copy of the page. If the server gave no answer the last time, the wait is shorter. */
const serverWait = () => (RN_STALE ? 1000 : 3000)

/**
 * How long a page waits until a newer version is downloaded. With a good signal that is enough; with a bad one the page opens in the version that the
 * device has.
 */
const downloadWait = 2000

/** What `doing` answers, or null if that takes longer than `ms` milliseconds. */
const orNullAfter = <T>(ms: number, doing: Promise<T>): Promise<T | null> =>
  Promise.race([doing, new Promise<null>(done => setTimeout(done, ms, null))])

/** Answers a page in the newest version that can be had soon: from the device if possible, otherwise from the server. */
async function servePage(event: FileRequest): Promise<Response> {
  const { request, resultingClientId } = event
  opening.add(resultingClientId)
  /** Whether the download had already begun for another page. This page then doesn't wait for it. */
  const isUnderWay = !!downloading
  const versionAnswer = askVersion()
  const finishedDownload = versionAnswer.then(downloadVersion)
  event.waitUntil(finishedDownload)
  const serverVersion = await orNullAfter(serverWait(), versionAnswer)
  if (!serverVersion) await tellPages(true)
  else if (!isUnderWay) await orNullAfter(downloadWait, finishedDownload)
  // If the device has no room for the newer version, the page comes from the server.
  const copy = isFull && serverVersion ? undefined : await copyOf(request.url)
  if (copy) return copy
  try {
    return await fromServer(request)
  } catch (error) {
    // In place of a page that the device doesn't have, the home page opens. Its status bar says what is wrong.
    const other = (await copyOf(request.url)) ?? (await copyOf('app.html'))
    if (other) return other
    throw error
  }
}

const serveFile = async (request: Request): Promise<Response> => (await copyOf(request.url)) ?? fromServer(request)

/** Tells all pages whether the server answers, but only when that has changed. */
async function tellPages(stale: boolean): Promise<void> {
  if (stale === RN_STALE) return
  RN_STALE = stale
  for (const page of await worker.clients.matchAll({ type: 'window' })) page.postMessage(stateMessage())
}
