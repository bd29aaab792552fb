// Does the backend answer? Only answers tell: shop wifi takes a connection and leads nowhere, and no request is ever refused.
import { RN_DATA } from './ledger.ts'

export const RN_FIRST_MS = 5000
export const RN_AUTH_MS = 8000
export const RN_LOGIN_WAIT = 6000
export const RN_OFFLINE_MS = 4000
export const RN_WRITE_MS = 15_000
export const RN_OFFLINE_HOLD = 20_000
export const RN_PROBE_EVERY = 5000
const probeLimit = 3000

/** Something on this page has had an answer. */
let rnAnswered = false
let rnFirstTimer: number | null = null
/** Reads that wait for the page's first answer. */
const rnInflight = new Set<AbortController>()
/** When a read was last cut off, 0 for never. */
let rnCutOffAt = 0
/** Until then the login stored on the device stands in for a fresh one. */
export let rnAuthStuckUntil = 0
/** Attempts to renew the login, in a row, that nothing answered. */
let rnUnrenewed = 0
/** Who waits for a fresh login, to be told that there is none to be had. */
const rnLoginWaits = new Set<() => void>()
let rnProbeBase = ''
let rnProbeTimer: number | null = null
let rnProbing = false

export const rnTrustStoredLogin = (): void => { rnAuthStuckUntil = Date.now() + RN_OFFLINE_HOLD }

/** From here on a fresh login is worth waiting for again. */
export function rnExpectLogin(): void {
  rnAuthStuckUntil = 0
  rnUnrenewed = 0
}

/** The answer, or null when there is none in time, or none to be had: one lost attempt may be bad luck, a second is no signal. */
export async function rnLoginOrNull<T>(asking: Promise<T>): Promise<T | null> {
  if (rnUnrenewed > 1) return null
  let giveUp = () => {}
  const none = new Promise<null>(done => { giveUp = () => done(null) })
  const timer = setTimeout(giveUp, RN_LOGIN_WAIT)
  rnLoginWaits.add(giveUp)
  try {
    return await Promise.race([asking, none])
  } finally {
    clearTimeout(timer)
    rnLoginWaits.delete(giveUp)
  }
}

export interface OfflineDetail { what: string, served: boolean, at: number | null }

export function rnSayOffline(detail: OfflineDetail): void {
  RN_DATA.wasOffline = true
  window.dispatchEvent(new CustomEvent('rn-data-offline', { detail }))
  // The signal may have come back while the copy was looked through: without a probe nobody would notice.
  rnProbeSoon('')
}

export function rnSayOnline(): void {
  if (!RN_DATA.wasOffline) return
  RN_DATA.wasOffline = false
  window.dispatchEvent(new Event('rn-data-online'))
}

const originOf = (address: string) => (/^https?:\/\//i.test(address) ? new URL(address).origin : '')

/** Follows the caller's own signal, and can be cut off besides. */
function leash(signal: AbortSignal | null | undefined): AbortController {
  const cut = new AbortController()
  if (signal?.aborted) cut.abort(signal.reason)
  signal?.addEventListener('abort', () => cut.abort(signal.reason), { once: true, signal: cut.signal })
  return cut
}

/** Sends a request and cuts it off when nothing answered in time. */
async function within(ms: number, input: RequestInfo | URL, init: RequestInit, whenCut?: () => void): Promise<Response> {
  const cut = leash(init.signal)
  const timer = window.setTimeout(() => {
    whenCut?.()
    cut.abort()
  }, ms)
  try {
    return await fetch(input, { ...init, signal: cut.signal })
  } finally {
    clearTimeout(timer)
  }
}

/** What the client library sends every request through. */
export async function rnLeashedFetch(input: RequestInfo | URL, { ...init }: RequestInit = {}): Promise<Response> {
  if (input instanceof Request) init.signal ??= input.signal
  const address = input instanceof Request ? input.url : String(input)
  rnProbeBase ||= originOf(address)
  if (address.includes('/auth/v1/token') && address.includes('refresh_token')) return rnHeard(await renewLogin(input, init))
  if (address.includes('/auth/v1/') || address.includes('/functions/v1/')) return rnHeard(await fetch(input, init))
  const method = (init.method ?? (input instanceof Request ? input.method : 'GET')).toUpperCase()
  const reads = method === 'GET' || method === 'HEAD'
  if (RN_DATA.wasOffline) return whileOffline(address, input, init, reads)
  if (rnAnswered) return fetch(input, init)
  rnFirstTimer ??= window.setTimeout(rnNoAnswerYet, RN_FIRST_MS)
  if (!reads) return rnHeard(await fetch(input, init))
  const cut = leash(init.signal)
  rnInflight.add(cut)
  try {
    return rnHeard(await fetch(input, { ...init, signal: cut.signal }))
  } finally {
    rnInflight.delete(cut)
  }
}

/**
 * The auth client's pauses between its attempts grow long, and until it succeeds the database refuses everybody. So a failure
 * without signal is handed on only when something answers again, or when the time is over.
 */
async function renewLogin(input: RequestInfo | URL, init: RequestInit): Promise<Response> {
  const end = Date.now() + RN_AUTH_MS
  try {
    const response = await within(RN_AUTH_MS, input, init)
    rnUnrenewed = 0
    return response
  } catch (error) {
    rnUnrenewed += 1
    if (rnUnrenewed > 1) for (const giveUp of rnLoginWaits) giveUp()
    if (RN_DATA.wasOffline) {
      await new Promise(done => {
        window.addEventListener('rn-data-online', done, { once: true })
        setTimeout(done, end - Date.now())
      })
    }
    throw error
  }
}

async function whileOffline(address: string, input: RequestInfo | URL, init: RequestInit, reads: boolean): Promise<Response> {
  rnProbeSoon(address)
  // One wait is enough: the reads after it go to the copy at once. A write is never turned away.
  if (reads && Date.now() - rnCutOffAt < RN_OFFLINE_HOLD) throw new DOMException('Nothing answers just now.', 'AbortError')
  const cutOff = () => { if (reads) rnCutOffAt = Date.now() }
  let response: Response
  try {
    response = await within(reads ? RN_OFFLINE_MS : RN_WRITE_MS, input, init, cutOff)
  } catch (error) {
    cutOff()
    throw error
  }
  rnBackOnline()
  return response
}

export function rnHeard(response: Response): Response {
  rnAnswered = true
  disarm()
  return response
}

function disarm(): void {
  if (rnFirstTimer !== null) clearTimeout(rnFirstTimer)
  rnFirstTimer = null
}

/** The page's first requests have waited long enough. */
export function rnNoAnswerYet(): void {
  disarm()
  if (rnAnswered || RN_DATA.wasOffline) return
  rnCutOffAt = Date.now()
  rnSayOffline({ what: `nothing answered in ${RN_FIRST_MS / 1000} s`, served: false, at: null })
  for (const read of rnInflight) read.abort()
  rnInflight.clear()
}

export function rnBackOnline(): void {
  rnCutOffAt = 0
  rnExpectLogin()
  rnAnswered = true
  unschedule()
  rnSayOnline()
}

function unschedule(): void {
  if (rnProbeTimer !== null) clearTimeout(rnProbeTimer)
  rnProbeTimer = null
}

export function rnProbeSoon(address: string): void {
  rnProbeBase = originOf(address) || rnProbeBase
  if (!rnProbeBase || rnProbeTimer !== null || rnProbing) return
  rnProbeTimer = window.setTimeout(() => void rnProbe(), RN_PROBE_EVERY)
}

export async function rnProbe(): Promise<void> {
  rnProbeTimer = null
  if (!RN_DATA.wasOffline || !rnProbeBase || rnProbing) return
  rnProbing = true
  try {
    // Any answer counts, also one that the browser would not let a page read.
    await within(probeLimit, `${rnProbeBase}/auth/v1/health`, { cache: 'no-store', mode: 'no-cors', credentials: 'omit' })
    rnProbing = false
    rnBackOnline()
  } catch {
    rnProbing = false
    if (RN_DATA.wasOffline) rnProbeSoon('')
  }
}

function probeNow(): void {
  if (!RN_DATA.wasOffline) return
  unschedule()
  void rnProbe()
}

export function setUpSignal(): void {
  window.addEventListener('online', probeNow)
  document.addEventListener('visibilitychange', () => { if (document.visibilityState === 'visible') probeNow() })
}
