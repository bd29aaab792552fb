// The versions of the application on this device. Each is one set of files, and comes into use once all of them are here. A file is kept under a hash
// of its content, so one that a new version hasn't changed is there already.
import { worker } from './scope.ts'

export interface Version {
  /** The version's name, made from its content. It stands in every page, and in the addresses of the files that pages load. */
  mark: string
  /** Addresses of files, each with a hash of the file's content. */
  files: Record<string, string>
}

interface StoredVersion extends Version {
  /** The ids of windows that were open when this version came into use. They go on with the version that they were opened on. */
  before: string[]
}

/** The name of the browser's cache that has the files of all versions. */
const RN_CACHE = 'runsheet-shell-v3'

/**
 * How many milliseconds a download may bring nothing before it is broken off. It holds one of the six connections that a browser has, and saves need
 * those, too.
 */
const longestSilence = 15_000

const openCache = () => caches.open(RN_CACHE)

/** The versions of the application on this device; the one in use comes first. */
const versions = async (): Promise<StoredVersion[]> => (await (await openCache()).match('versions'))?.json() ?? []

const storeVersions = async (kept: StoredVersion[]) =>
  (await openCache()).put('versions', new Response(JSON.stringify(kept)))

/** The ids of windows that have asked for a page, and for none of its files yet. A slow device doesn't list them among its windows so soon. */
export const opening = new Set<string>()

/** The ids of all open windows. */
const windows = async () => [
  ...(await worker.clients.matchAll({ type: 'window', includeUncontrolled: true })).map(({ id }) => id),
  ...opening,
]

/** Fetches a file from the server. A slow download may take its time; one that has come to a stop is broken off. */
export async function fromServer(file: RequestInfo, options?: RequestInit): Promise<Response> {
  const download = new AbortController()
  let silenceTimer: ReturnType<typeof setTimeout> | undefined
  const restartSilence = () => {
    clearTimeout(silenceTimer)
    silenceTimer = setTimeout(() => download.abort(), longestSilence)
  }
  restartSilence()
  const headers = new Headers(file instanceof Request ? file.headers : undefined)
  // If Safari has shown a page before, its request only asks whether the page has changed. The server could then answer without the page.
  headers.delete('if-none-match')
  headers.delete('if-modified-since')
  const answer = await fetch(file, { ...options, headers, signal: download.signal })
  // A status of 500 or above comes from something in front of the server, which says that the server is down.
  if (answer.status >= 500) throw new Error(`No file, but ${answer.status}.`)
  // The browser follows a redirect by itself. In Safari a redirect has a body, too, but no `Response` can be made of it.
  if (answer.type === 'opaqueredirect') return answer
  const watchedBody = answer.body?.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform(part, stream) {
        restartSilence()
        stream.enqueue(part)
      },
      flush: () => clearTimeout(silenceTimer),
    }),
  )
  return watchedBody ? new Response(watchedBody, answer) : answer
}

/**
 * Fetches a file to its end, and throws if something else came in its place: a wifi's login page answers to any name. `mark`: the name of the
 * version, which a page has to contain.
 */
async function fetchWhole(name: string, mark = ''): Promise<Response> {
  const answer = await fromServer(name, { cache: 'no-cache' })
  const content = await answer.blob()
  const isRight = name.endsWith('.html')
    ? (await content.text()).includes(`<!-- ${mark} -->`)
    : !content.type.startsWith('text/html')
  if (!answer.ok || !isRight) throw new Error(`Something else came in place of ${name}.`)
  return new Response(content, answer)
}

/** The version that the server has now. The settings belong to no version; they are fetched along, so that no page waits for them. */
export async function latestVersion(): Promise<Version> {
  const [version, settings] = await Promise.all([fetchWhole('version.json'), fetchWhole('settings.js')])
  const { mark, files } = (await version.json()) as Version
  // A full device goes on with the settings that it has.
  await (await openCache()).put('settings.js', settings).catch(() => {})
  return { mark, files }
}

/** Downloads a version of the application and takes it into use. Files that an earlier try has fetched are on the device already. */
export async function installVersion(version: Version): Promise<void> {
  /** The cache with the files of all versions, and the versions that are on this device. */
  const [files, kept] = [await openCache(), await versions()]
  if (kept[0]?.mark === version.mark) return tidy(kept)
  /** The files that are still to be fetched, each with its address and the hash of its content. */
  const filesLeft = Object.entries(version.files)
  /** Downloads one file after the other until none is left. */
  const fetchSome = async () => {
    for (let next; (next = filesLeft.pop());) {
      const [name, content] = next
      if (!(await files.match(content))) await files.put(content, await fetchWhole(name, version.mark))
    }
  }
  try {
    // A few at a time, because the page that is open also reads and saves.
    await Promise.all([fetchSome(), fetchSome(), fetchSome()])
  } finally {
    filesLeft.length = 0
  }
  await storeVersions([{ ...version, before: await windows() }, ...kept.filter(({ mark }) => mark !== version.mark)])
}

/** Deletes the files that only older versions need, once no window is open that may show such a version. */
async function tidy([inUse, ...older]: StoredVersion[]): Promise<void> {
  /** Caches of older workers, which kept their files in another way. */
  const others = (await caches.keys()).filter(name => name !== RN_CACHE)
  if (!older.length && !others.length) return
  const open = await windows()
  if (inUse!.before.some(id => open.includes(id))) return
  await storeVersions([inUse!])
  const files = await openCache()
  const needed = new Set(['versions', 'settings.js', ...Object.values(inUse!.files)])
  for (const file of await files.keys()) if (!needed.has(new URL(file.url).pathname.slice(1))) await files.delete(file)
  await Promise.all(others.map(name => caches.delete(name)))
}

/**
 * Puts the name of the version in use (`mark`) into a page. A page that hasn't changed since an older version still has the addresses of that
 * version's files.
 */
async function namingFilesOf({ mark }: Version, page: Response): Promise<Response> {
  const text = await page.text()
  /** The name of the version in which the page last changed. It stands at the end of the page. */
  const before = /<!-- (\w+) -->\s*$/.exec(text)![1]!
  return new Response(text.replaceAll(before, mark), page)
}

/** The device's copy of a file. A page comes from the version in use; the address of any other file names its own version. */
export async function copyOf(address: string): Promise<Response | undefined> {
  const name = new URL(address, location.href).pathname.slice(1) || 'index.html'
  const version = (await versions()).find(({ files }) => files[name])
  const copy = await (await openCache()).match(version?.files[name] ?? name)
  return copy && version && name.endsWith('.html') ? namingFilesOf(version, copy) : copy
}
