// Finds out whether the backend answers. Only an answer can tell: on a store's wifi that leads nowhere, no request ever fails.
import { tab } from '../theme/index.ts'
import { hearClock } from './clock.ts'
import { RN_DATA } from './ledger.ts'
import { withDeviceMark, withoutExpiry } from './login.ts'

/** How long a request may go without an answer until the page doubts that anything answers at all. */
const RN_FIRST_MS = 5000
/** How long a request may go without an answer although others get one: after that it counts as lost. */
const RN_LONGEST_MS = 30_000
/** How long the renewal of a login may take. On a slow line it may take as long as any other request. */
const RN_AUTH_MS = 8000
/** How long a request waits for a fresh login, until it goes with the one on the device. */
const RN_LOGIN_WAIT = 6000
/** How long a read may take while the page is offline: the device has a copy. */
const RN_OFFLINE_MS = 4000
/** How long a write may take while the page is offline. That is longer than for a read, because the device has no copy to use instead. */
const RN_WRITE_MS = 15_000
/**
 * For how long, after something got no answer, reads are answered from the device's copies, and requests go with the login that is stored on the
 * device.
 */
const RN_OFFLINE_HOLD = 20_000
/** How often an offline page asks whether anything answers again, because signal may last for seconds, and how long it waits for the answer. */
const RN_PROBE_EVERY = 3000
const probeLimit = 8000
/** How soon a read that failed is asked for again. */
const RN_AGAIN_MS = 5000

/** For so long after an answer, all requests are sent. Later, while nothing answers, only two are, and `holdBack` keeps the others waiting. */
const RN_FRESH_MS = 2000

/**
 * What this page knows of its line to the backend, which is
 * - up;
 * - dead (`RN_DATA.wasOffline`): nothing answers, and reads come from the device's copy until a test request (probe) is answered;
 * - or slow (`isSlow`, too): answers come too late for a page to wait for them. It goes on with its copies, and held work leaves all the same.
 */
const line = {
  isSlow: false,
  /** When anything last answered, 0 for never. */
  heardAt: 0,
  /** When a read was last cut off, 0 for never. */
  cutOffAt: 0,
  /**
   * How many requests were sent to a backend at another address than the page's since anything last answered. Those that were given up count, too,
   * and those of earlier pages in this tab.
   */
  unheard: Number(tab.read('rn.unheard')),

  /** The backend's origin, known from the first request on. */
  backend: '',
  /**
   * For test requests (probes): the timer of the next one, how many wait for an answer, and whether one with a longer limit does (`rnProbeSlowly`).
   */
  probeTimer: null as number | null,
  probes: 0,
  isProbedSlowly: false,

  /** Until this time the login stored on the device stands in for a fresh one. */
  loginStuckUntil: 0,
  /** How many attempts in a row to renew the login have had no answer. */
  unrenewed: 0,
}

/** Whether nothing answers, not even late. */
const isDead = (): boolean => RN_DATA.wasOffline && !line.isSlow

function noteAnswer(): void {
  line.heardAt = Date.now()
}

/** For each read that waits for an answer, what cuts it off. */
const rnInflight = new Set<AbortController>()
/** Functions that end a wait for a fresh login, when there is none to be had. */
const rnLoginWaits = new Set<() => void>()

/** Whether requests go with the login stored on the device, because no fresh one could be had. */
export const rnIsLoginStuck = (): boolean => Date.now() < line.loginStuckUntil

/** Call it when no fresh login could be had: for a while, requests then go with the one stored on the device. */
export function rnTrustStoredLogin(): void {
  line.loginStuckUntil = Date.now() + RN_OFFLINE_HOLD
}

/** Call it when something answers again: requests then wait for a fresh login, and no longer go with the stored one. */
export function rnExpectLogin(): void {
  line.loginStuckUntil = 0
  line.unrenewed = 0
}

/** Waits for a fresh login. Null when it takes too long, or after two tries without an answer: one may be bad luck, two mean no signal. */
export async function rnLoginOrNull<T>(asking: Promise<T>): Promise<T | null> {
  if (line.unrenewed > 1) return null
  let giveUp = () => {}
  /** Resolves to null when the wait is given up. */
  const none = new Promise<null>(done => {
    giveUp = () => done(null)
  })
  const timer = setTimeout(giveUp, RN_LOGIN_WAIT)
  rnLoginWaits.add(giveUp)
  try {
    return await Promise.race([asking, none])
  } finally {
    clearTimeout(timer)
    rnLoginWaits.delete(giveUp)
  }
}

/** What the event `rn-data-offline` tells when a request got no answer. */
export interface OfflineDetail {
  /** The table or function that was asked for, or what went wrong, in words. */
  what: string
  /** Whether the screen can be filled all the same, for instance from the device's copy. */
  served: boolean
  /** When the oldest of the device's copies on the screen was stored; null if there is none. */
  at: number | null
}

/** Notes that nothing answers, tells the page, and plans the next probe. */
export function rnSayOffline(detail: OfflineDetail): void {
  RN_DATA.wasOffline = true
  window.dispatchEvent(new CustomEvent('rn-data-offline', { detail }))
  // The signal may have come back since the request failed, while its answer was looked up in the device's copies. Without a probe nobody would
  // notice.
  rnProbeSoon('')
}

/** Ends an outage, if there is one, and tells the page. */
export function rnSayOnline(): void {
  if (!RN_DATA.wasOffline || line.isSlow) return
  RN_DATA.wasOffline = false
  window.dispatchEvent(new Event('rn-data-online'))
  // A failed read that got no answer is tried again first, to be sure of the signal. One that was refused did get an answer, so pages may read again
  // at once.
  if ([...failedReads.values()].some(({ status }) => !status)) void retryFailedReads()
  else announceReadsAgain()
}

/** Tells the page to read again what it could not read. */
const announceReadsAgain = () => window.dispatchEvent(new Event('rn-data-again'))

/** A read that got no answer or an error. */
interface FailedRead {
  address: string
  /** What the backend said, or 0 when nothing answered. */
  status: number
  /** Since when the read has failed with this status. */
  at: number
  /** Sends the read again, and answers its status. */
  ask: () => Promise<number>
}

/** The address without its query: it names the table. */
const pathOf = (address: string) => address.split('?')[0]!

/**
 * The last failed read of each table. Pages read again when one of these gets another answer than before. They can't go by other requests: those may
 * be answered all the time, and pages would read again without a pause.
 */
const failedReads = new Map<string, FailedRead>()
/** Runs until the failed reads are tried again. */
let retryTimer: number | null = null
/** How long until the failed reads are tried again. It grows each time, because some fail for good. */
let retryDelay = RN_AGAIN_MS

/** Notes how a read ended. */
export function rnReadEnded(address: string, status: number, ask: FailedRead['ask']): void {
  const path = pathOf(address)
  const before = failedReads.get(path)
  if (!status || status >= 400)
    failedReads.set(path, { address, status, at: before?.status === status ? before.at : Date.now(), ask })
  else if (before?.address === address) failedReads.delete(path)
}

/** Whether only this read fails: it got no answer before, while others did. Then its failure is no sign of an outage. */
export function rnFailsAlone(address: string): boolean {
  const known = failedReads.get(pathOf(address))
  return !RN_DATA.wasOffline && !!known && !known.status && known.at < line.heardAt
}

/** Plans another try of the reads that have failed. Only failures without an outage need it: after an outage, they are tried again anyway. */
export function rnRetryLater(): void {
  retryTimer ??= window.setTimeout(() => {
    retryDelay = Math.min(2 * retryDelay, 60_000)
    void retryFailedReads()
  }, retryDelay)
}

/** Tries the failed reads again. As soon as one gets another answer than before, pages read again what they lack. */
async function retryFailedReads(): Promise<void> {
  if (retryTimer !== null) clearTimeout(retryTimer)
  retryTimer = null
  for (const { status, ask } of failedReads.values()) {
    const newStatus = await ask()
    if (!newStatus || newStatus === status) continue
    failedReads.clear()
    retryDelay = RN_AGAIN_MS
    break
  }
  if (failedReads.size) rnRetryLater()
  else announceReadsAgain()
}

/** The options of a probe, a request that only asks whether anything answers at all. */
const PROBE: RequestInit = { cache: 'no-store', credentials: 'omit' }

/**
 * Whether the page was opened by Back or Forward, or with a tab that the browser has opened again. Browsers then answer requests from their own cache,
 * and the page would take old answers for new ones. Our own backend keeps its answers out of that cache, but the hosted service doesn't. For other
 * pages the cache stays on: without it, a browser asks for permission before each request to another address.
 */
const isOpenedAgain =
  (performance.getEntriesByType('navigation')[0] as PerformanceNavigationTiming | undefined)?.type === 'back_forward'

const originOf = (address: string) => (/^https?:\/\//i.test(address) ? new URL(address).origin : '')

/** With these status codes, a proxy, a network or the hosted service says that the server behind it is out. */
const isServerOut = (status: number) => [502, 503, 504, 540, 544].includes(status) || (status >= 520 && status < 530)

/**
 * Whether an answer is the backend's own: in JSON, or empty where there is nothing to say. Any other comes from something in front of it, such as a
 * wifi's login page.
 */
const isFromBackend = ({ status, headers, ok }: Response) =>
  !isServerOut(status) && (headers.get('content-type')?.includes('json') ?? ok)

/** For each request that waits until anything answers, the function that lets it go. */
const heldRequests = new Set<() => void>()

/** Notes how many requests were sent since anything last answered (`line.unheard`), also for the pages that follow in this tab. */
function noteUnheard(n: number): void {
  if (line.unheard !== n) tab.write('rn.unheard', String(n))
  line.unheard = n
}

/** Lets the requests go that `holdBack` has kept back. */
function releaseRequests(): void {
  noteUnheard(0)
  for (const go of heldRequests) go()
  heldRequests.clear()
}

/**
 * Holds back requests to a backend at another address while nothing answers. The browser sends a preflight before each, and goes on with it when the
 * page has given up: without signal six of these block everything else for minutes. Two go ahead; the rest wait until anything answers, such as a
 * probe, which needs no preflight.
 */
async function holdBack(signal: AbortSignal): Promise<void> {
  while (!signal.aborted && !line.isSlow && line.unheard > 1 && Date.now() - line.heardAt > RN_FRESH_MS) {
    if (!line.probes) void rnProbe()
    await new Promise<void>(go => {
      heldRequests.add(go)
      signal.addEventListener('abort', () => go(), { once: true })
    })
  }
  noteUnheard(line.unheard + 1)
}

/** Reads an answer to its end, because the signal can also be lost in the middle of it. `onPiece` is called for each piece. */
async function fetchWhole(
  input: RequestInfo | URL,
  init: RequestInit,
  cut: AbortSignal,
  onPiece = () => {},
): Promise<Response> {
  const signal = init.signal ? AbortSignal.any([init.signal, cut]) : cut
  if (init !== PROBE && line.backend !== location.origin) await holdBack(signal)
  const sentAt = Date.now()
  let response: Response
  try {
    response = await fetch(input, { ...init, signal, ...(isOpenedAgain && { cache: 'no-store' }) })
    releaseRequests()
    if (isFromBackend(response)) noteAnswer()
  } catch (error) {
    // A connection that was refused blocks nothing, so the requests that were held back may go. On a page that is being left, every request fails
    // like this, too, but there the timeout never fires.
    if (!signal.aborted) setTimeout(releaseRequests)
    throw error
  }
  if (!isFromBackend(response))
    throw new Error(`Not the backend, but what stands before it answered: ${response.status}.`)
  hearClock(response, sentAt)
  onPiece()
  const pieces: Uint8Array<ArrayBuffer>[] = []
  const reader = response.body?.getReader()
  for (let read = await reader?.read(); read && !read.done; read = await reader!.read()) {
    pieces.push(read.value)
    onPiece()
  }
  return new Response(pieces.length > 1 ? joinPieces(pieces) : pieces[0], response)
}

/**
 * Joins an answer's pieces into one array. A blob would do that, too, but browsers keep blobs outside of the page. That costs some milliseconds for
 * each request, and a page sends dozens.
 */
function joinPieces(pieces: Uint8Array<ArrayBuffer>[]): Uint8Array<ArrayBuffer> {
  const all = new Uint8Array(pieces.reduce((sum, { length }) => sum + length, 0))
  let at = 0
  for (const piece of pieces) {
    all.set(piece, at)
    at += piece.length
  }
  return all
}

/** Sends a request and cuts it off when nothing answered in time. */
const fetchWithin = (ms: number, input: RequestInfo | URL, init: RequestInit) =>
  fetchWhole(input, init, AbortSignal.timeout(ms))

/** Sends a request that may take its time, as long as anything answers: a slow line is worth waiting for, a dead one is not. */
async function fetchPatiently(input: RequestInfo | URL, init: RequestInit, isRead: boolean): Promise<Response> {
  const cut = new AbortController()
  /** For how many milliseconds no piece of the answer has come. */
  let waited = 0
  /** Called every five seconds without an answer. Cuts the request off at its limit, or finds out whether anything answers at all. */
  const checkLine = () => {
    waited += RN_FIRST_MS
    if (waited >= (isDead() ? RN_WRITE_MS : RN_LONGEST_MS)) cut.abort()
    else if (isRead && !line.heardAt) rnNoAnswerYet()
    else if (!RN_DATA.wasOffline) void rnProbe()
  }
  let lineTimer = setInterval(checkLine, RN_FIRST_MS)
  // A page that hasn't had any answer yet sends a probe early. Even a busy backend answers a probe, and the page then knows that the backend is
  // there.
  const earlyProbe = setTimeout(() => {
    if (!line.heardAt && !RN_DATA.wasOffline) void rnProbe()
  }, RN_FIRST_MS / 2)
  // A large answer can take minutes to arrive, so the wait starts again with every piece of it.
  const onPiece = () => {
    noteAnswer()
    waited = 0
    clearInterval(lineTimer)
    lineTimer = setInterval(checkLine, RN_FIRST_MS)
  }
  if (isRead) rnInflight.add(cut)
  try {
    const response = await fetchWhole(input, init, cut.signal, onPiece)
    noteAnswer()
    return response
  } finally {
    clearTimeout(earlyProbe)
    clearInterval(lineTimer)
    rnInflight.delete(cut)
  }
}

/** The client library's `fetch`: it sends every request, and waits for none without a limit. */
export async function rnLeashedFetch(input: RequestInfo | URL, { ...init }: RequestInit = {}): Promise<Response> {
  if (input instanceof Request) init.signal ??= input.signal
  const address = input instanceof Request ? input.url : String(input)
  line.backend ||= originOf(address)
  if (address.includes('/auth/v1/token')) {
    const markedInit = withDeviceMark(init)
    return withoutExpiry(
      await (address.includes('refresh_token')
        ? renewLogin(input, markedInit)
        : fetchPatiently(input, markedInit, false)),
    )
  }
  if (address.includes('/auth/v1/') || address.includes('/functions/v1/')) return fetchPatiently(input, init, false)
  const method = (init.method ?? (input instanceof Request ? input.method : 'GET')).toUpperCase()
  const isRead = method === 'GET' || method === 'HEAD'
  return RN_DATA.wasOffline ? whileOffline(address, input, init, isRead) : fetchPatiently(input, init, isRead)
}

/**
 * Renews the login. After a failure the auth client pauses, longer each time, and until it succeeds the database refuses every request. So without
 * signal a failure is passed on only when something answers again, or when the time is up.
 */
async function renewLogin(input: RequestInfo | URL, init: RequestInit): Promise<Response> {
  const limit = line.isSlow ? RN_LONGEST_MS : RN_AUTH_MS
  /** Until when a failure may be kept from the auth client. */
  const end = Date.now() + limit
  try {
    const response = await fetchWithin(limit, input, init)
    line.unrenewed = 0
    noteAnswer()
    return response
  } catch (error) {
    line.unrenewed += 1
    if (line.unrenewed > 1) for (const giveUp of rnLoginWaits) giveUp()
    if (RN_DATA.wasOffline) {
      await new Promise(done => {
        window.addEventListener('rn-data-online', done, { once: true })
        setTimeout(done, end - Date.now())
      })
    }
    throw error
  }
}

/** Sends a request although nothing has answered lately. If it gets an answer, the outage is over. */
async function whileOffline(
  address: string,
  input: RequestInfo | URL,
  init: RequestInit,
  isRead: boolean,
): Promise<Response> {
  rnProbeSoon(address)
  // After one read has waited in vain, the next ones fail at once, and the device's copies are used. A write is always tried.
  if (isRead && Date.now() - line.cutOffAt < RN_OFFLINE_HOLD)
    throw new DOMException('Nothing answers just now.', 'AbortError')
  let response: Response
  try {
    response = await (isRead ? fetchWithin(RN_OFFLINE_MS, input, init) : fetchPatiently(input, init, false))
  } catch (error) {
    if (isRead) line.cutOffAt = Date.now()
    throw error
  }
  rnBackOnline()
  return response
}

/** Gives up waiting: the page is offline from now on, and reads come from the device's copy. A write that is under way may still get its answer. */
function rnNoAnswerYet(): void {
  if (RN_DATA.wasOffline) return
  line.cutOffAt = Date.now()
  rnSayOffline({ what: `nothing answered in ${RN_FIRST_MS / 1000} s`, served: !rnInflight.size, at: null })
  for (const read of rnInflight) read.abort()
}

/** Call it when something has answered. Ends the outage, unless the line is only slow. */
export function rnBackOnline(): void {
  noteAnswer()
  if (line.isSlow) return
  line.cutOffAt = 0
  rnExpectLogin()
  cancelProbe()
  rnSayOnline()
}

function cancelProbe(): void {
  if (line.probeTimer !== null) clearTimeout(line.probeTimer)
  line.probeTimer = null
}

/** Plans the next probe, if none is planned. `address`: that of a request to the backend, or '' if the backend's address is known. */
export function rnProbeSoon(address: string): void {
  line.backend = originOf(address) || line.backend
  if (!line.backend || line.probeTimer !== null) return
  line.probeTimer = window.setTimeout(probeNow, RN_PROBE_EVERY)
}

/** Sends a probe, and notes from its answer whether the line is up or slow. Throws if no answer comes within `ms` milliseconds. */
async function probeLine(ms: number): Promise<void> {
  const sentAt = Date.now()
  // The answer's status doesn't matter: a refusal, too, shows that the backend answers.
  await fetchWithin(ms, `${line.backend}/auth/v1/health`, PROBE)
  line.isSlow = RN_DATA.wasOffline && Date.now() - sentAt > probeLimit
  if (line.isSlow) window.dispatchEvent(new Event('rn-data-slow'))
  else rnBackOnline()
}

/** Resolves when the latest probe has had its answer, or none in time. */
let probing = Promise.resolve()

/** Sends a test request (probe) to find out whether anything answers at all, and tells the page if it has gone offline or is back. */
export function rnProbe(): Promise<void> {
  // One probe at a time, except without signal: there a probe may never be answered, even once the signal is back, so the next one doesn't wait.
  if (line.backend && (!line.probes || isDead())) probing = probe()
  return probing
}

async function probe(): Promise<void> {
  line.probes += 1
  // By `heardAt`, the page sees whether anything else was answered during the probe. Comparing it with the time would go wrong when the device's
  // clock is set back.
  const { heardAt } = line
  try {
    await probeLine(probeLimit)
  } catch {
    // If something else was answered during the probe, the page isn't offline: the probe may only have queued behind other requests.
    if (line.heardAt === heardAt) rnNoAnswerYet()
    if (RN_DATA.wasOffline) rnProbeSoon('')
  } finally {
    line.probes -= 1
  }
}

/** Whether anything answers. While the page is offline, a probe finds out. */
export async function rnAnswers(): Promise<boolean> {
  if (isDead()) await rnProbe()
  return !isDead()
}

/** A probe with a longer limit. Nobody waits in front of the screen for held work, so it can be sent even when an answer takes half a minute. */
async function rnProbeSlowly(): Promise<void> {
  if (line.isProbedSlowly) return
  line.isProbedSlowly = true
  await probeLine(RN_LONGEST_MS).catch(() => {
    line.isSlow = false
  })
  line.isProbedSlowly = false
}

/** Sends a probe at once if the page is offline: the signal may just have come back. */
function probeNow(): void {
  cancelProbe()
  if (!RN_DATA.wasOffline) return
  rnProbeSoon('')
  void rnProbe()
  void rnProbeSlowly()
}

export function setUpSignal(): void {
  window.addEventListener('online', probeNow)
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') probeNow()
  })
}
