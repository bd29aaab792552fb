// The one maker of the backend client, and the one point that every query passes.
import { createClient, type Session, type SupabaseClientOptions } from '@supabase/supabase-js'
import { device, parsed, tab } from '../theme/index.ts'
import { RN_OPTIONAL_READS } from './cacheable.ts'
import type { Database } from './database.ts'
import { rnFallback, rnKeyFor, rnReads, type CachedAnswer } from './device.ts'
import { RN_DATA } from './ledger.ts'
import { NO_SIGNAL } from './paged.ts'
import {
  rnExpectLogin,
  rnFailsAlone,
  rnIsLoginStuck,
  rnLeashedFetch,
  rnLoginOrNull,
  rnProbe,
  rnProbeSoon,
  rnReadEnded,
  rnRetryLater,
  rnSayOffline,
  rnSayOnline,
  rnTrustStoredLogin,
} from './signal.ts'
import { tooLargeMessage } from './too-large.ts'
import type { Client } from './types.ts'
import { rnNoteWrite } from './wrote.ts'

/** Replaces what browsers say when the signal is lost ("TypeError: Failed to fetch"), because pages show people why a request failed. */
const fetchWithPlainErrors: typeof fetch = (input, init) =>
  rnLeashedFetch(input, init).catch((cause: unknown) => {
    throw Object.assign(new Error('nothing answered', { cause }), { name: NO_SIGNAL })
  })

/** The client that this page made last; held work is sent with it. */
export let RN_SB: Client | null = null

/** Makes the client for the backend at `url`. Its queries go through `rnGo`, which uses the device's copies. `key`: the service's public key. */
export function rnClient(url: string, key: string, options: SupabaseClientOptions<'public'> = {}): Client {
  /** The library's own client. */
  const real: Client = createClient<Database>(url, key, {
    ...options,
    // `detectSessionInUrl` is off, or the library would take a login out of the page's address, and a link could sign people in as its sender.
    auth: { storage: loginStorage, detectSessionInUrl: false, ...options.auth },
    global: { fetch: fetchWithPlainErrors, ...options.global },
  })
  patchGetSession(real)
  RN_SB = new Proxy(real, {
    get(target, member) {
      if (member === 'from') return (table: string) => rnWrapBuilder(target.from(table as never), table)
      if (member === 'rpc')
        return (...call: Parameters<Client['rpc']>) => rnWrapBuilder(target.rpc(...call), `rpc:${call[0]}`)
      const value: unknown = Reflect.get(target, member, target)
      return typeof value === 'function' ? value.bind(target) : value
    },
  })
  return RN_SB
}

/** A query of the client library, which is sent when it is awaited. `retry` turns the library's own repeats on or off. */
type Builder = PromiseLike<Result> & { url?: URL; method?: string; body?: unknown; retry?: (on: boolean) => unknown }
/**
 * The answer to a query. `count`: how many rows there are in all, if the query asked for that. `status`: the HTTP status, 0 when nothing answered.
 */
interface Result {
  data: unknown
  error: { message: string; code?: string } | null
  count?: number | null
  status: number
  /** `cached` when the answer is the device's copy. */
  statusText: string
}

const isBuilder = (value: unknown): value is Builder => typeof value === 'object' && value !== null && 'then' in value

/**
 * Prepares a value for a list filter (`in`). The client library puts quotes around whatever holds a comma or a bracket, but leaves quotes and
 * backslashes as they are: a part number like `1/2", (brass)` would end the list early. Of a value without quotes the service drops the blanks at
 * both ends, and it takes an empty one for no value at all.
 */
function quotedForList(value: unknown): unknown {
  if (typeof value !== 'string' || /^[\w-]+$/.test(value)) return value
  const plain = value.replace(/["\\]/g, '\\$&')
  return /[,()]/.test(value) ? plain : `"${plain}"`
}

/**
 * Wraps a query together with every filter that is added to it, so that `rnGo` sends it when it is awaited. `what`: the table, or `rpc:` and the name
 * of the function.
 */
export function rnWrapBuilder<T>(builder: T, what: string): T {
  if (typeof builder !== 'object' || builder === null) return builder
  const wrapped: T = new Proxy(builder, {
    get(target, member) {
      if (member === 'then')
        return (...go: Parameters<Promise<unknown>['then']>) => rnGo(target as unknown as Builder, what).then(...go)
      const value: unknown = Reflect.get(target, member, target)
      if (typeof value !== 'function') return value
      return (...args: unknown[]) => {
        if (member === 'in' || member === 'notIn') args[1] = (args[1] as unknown[]).map(quotedForList)
        const next: unknown = value.apply(target, args)
        if (next === target) return wrapped
        return isBuilder(next) ? rnWrapBuilder(next, what) : next
      }
    },
  })
  return wrapped
}

/** The device's copy of an answer, or null. `RN_DATA` notes that the page has used a copy. */
async function fromCopy(key: string | null): Promise<CachedAnswer | null> {
  const copy = await rnFallback(key)
  if (copy) {
    RN_DATA.fromCache += 1
    RN_DATA.staleAt = Math.min(RN_DATA.staleAt ?? Infinity, copy.cachedAt)
  }
  return copy
}

/** Renews a login that the server has refused. A device whose clock is behind takes an expired one for valid. Answers whether it worked. */
async function renewLogin(): Promise<boolean> {
  const currentToken = async () => (await RN_SB?.auth.getSession())?.data.session?.access_token
  const refusedToken = await currentToken()
  if (!refusedToken) {
    window.dispatchEvent(new Event('rn-login-gone'))
    return false
  }
  const { error } = await RN_SB!.auth.refreshSession()
  const newToken = await currentToken()
  if (newToken && newToken !== refusedToken) return true
  // The auth client keeps a login that hasn't expired by this device's clock. If the server refuses to renew it, too, nobody is signed in any more.
  if (error?.name === 'AuthApiError' && [400, 401, 403].includes(error.status ?? 0))
    await RN_SB!.auth.signOut({ scope: 'local' })
  return false
}

/** Postgres's error codes for two transactions that have locked each other out, and for a number that is too large for its column. */
const DEADLOCK = '40P01'
const OVERFLOW = '22003'

/**
 * Sends a query. If nothing answers, the device's copy of an earlier answer is used, where there is one. `what`: the table, or `rpc:` and the name of
 * the function.
 */
export async function rnGo(builder: Builder, what: string): Promise<Result> {
  const start = performance.now()
  const key = rnKeyFor(builder, what)
  /** How many milliseconds the request has taken so far. */
  const took = () => performance.now() - start
  // No retries by the library: its pauses, which grow, would keep a rep waiting for what the device's copy can answer at once.
  builder.retry?.(false)
  const isWrite = builder.method !== 'GET' && builder.method !== 'HEAD'
  if (isWrite) rnNoteWrite()
  const standInsBefore = standIns
  let result: Result | undefined
  try {
    result = await builder
    if (result?.status === 401 && standIns > standInsBefore) {
      // The stored login that stood in for a fresh one has expired. The server has just answered, so it can be asked for a fresh one.
      rnExpectLogin()
      result = await builder
    }
    if (result?.status === 401 && (await renewLogin())) result = await builder
    // Two writes have locked each other out, and the database has undone this one completely. The other one is done now, so this one is sent again.
    if (result?.error?.code === DEADLOCK) result = await builder
  } catch (error) {
    RN_DATA.note(what, took(), 'threw')
    const copy = await fromCopy(key)
    if (copy) return copy
    throw error
  }
  const address = String(builder.url ?? '')
  if (builder.method === 'GET') rnReadEnded(address, result?.status ?? 0, async () => (await builder).status)
  if (!result?.status) {
    RN_DATA.note(what, took(), 'offline')
    if (result?.error) result.error.message = NO_SIGNAL
    if (rnFailsAlone(address)) {
      rnRetryLater()
      void rnProbe()
      return (await fromCopy(key)) ?? result
    }
    const wasOffline = RN_DATA.wasOffline
    RN_DATA.wasOffline = true
    rnProbeSoon(address)
    // A write that fails takes nothing off the screen, so what the status bar says about the screen stays.
    if (isWrite && wasOffline) return result
    const copy = await fromCopy(key)
    const isServed = isWrite || !!copy || RN_OPTIONAL_READS.includes(what)
    rnSayOffline({ what, served: isServed, at: copy ? RN_DATA.staleAt : null })
    return copy ?? result
  }
  RN_DATA.note(what, took(), result.error ? 'error' : 'ok')
  // A refusal without a message, such as that of a HEAD request, gets one: a page that keeps only the message would take it for no error.
  if (result.error) result.error.message ||= 'the server refused'
  // The database's own message for a number that is too large doesn't say in which box it stands, so another one takes its place.
  if (result.error?.code === OVERFLOW) result.error.message = tooLargeMessage(builder.body)
  // The database says that a store is "outside your reach" when somebody else works it. People understand "one of yours" at once.
  if (result.error)
    result.error.message = result.error.message.replace(/ is outside your reach\.$/, " isn't one of yours.")
  if (result.error && builder.method === 'GET') rnRetryLater()
  if (key && !result.error) {
    void rnReads.put(key, { data: result.data, count: result.count ?? null })
    if (RN_DATA.calls % 50 === 0) void rnReads.prune()
  }
  rnSayOnline()
  return result
}

/** Logins that only this page knows, in a browser that stores nothing. They are under the client library's own keys. */
const pageLogins = new Map<string, string>()

/** Keeps the login on the device, or in the tab when the device is full, so that people can work all the same. */
const loginStorage = {
  getItem: (key: string) => device.read(key) ?? tab.read(key) ?? pageLogins.get(key) ?? null,
  setItem(key: string, login: string) {
    // A full device first deletes the old login, which may be what leaves no room for the new one.
    if (!device.write(key, login)) device.remove(key)
    if (device.write(key, login)) tab.remove(key)
    else if (!tab.write(key, login)) pageLogins.set(key, login)
  },
  removeItem(key: string) {
    device.remove(key)
    tab.remove(key)
    pageLogins.delete(key)
  },
}

const isConnectionError = (error: { name?: string; status?: number; message?: string } | null) =>
  !!error &&
  (error.name === 'AuthRetryableFetchError' ||
    error.status === 0 ||
    /fetch|network|load failed|abort/i.test(error.message ?? ''))

/** The login that is stored on the device; null if nobody is signed in. */
function storedLogin({ auth }: Client): Session | null {
  const session = parsed<Session>(loginStorage.getItem(auth['storageKey']))
  return session?.access_token && session.refresh_token && session.user ? session : null
}

/** Whether nobody is signed in. On a page without a client nobody can tell, and the answer is false. */
export const rnIsSignedOut = (): boolean => !!RN_SB && !storedLogin(RN_SB)

/** How often the login stored on the device stood in for a fresh one. */
let standIns = 0

/**
 * Has `getSession` answer the login that is stored on the device when the auth client gets no fresh one, as without signal: otherwise a rep would
 * look signed out. A login that the server refuses still comes back as none. The library's own requests ask `getSession`, too.
 */
function patchGetSession(client: Client): void {
  const { auth } = client
  const realGetSession = auth.getSession.bind(auth)
  const answerStoredLogin = () => {
    standIns += 1
    return { data: { session: storedLogin(client) }, error: null } as Awaited<ReturnType<typeof realGetSession>>
  }
  auth.getSession = async () => {
    const loginBefore = storedLogin(client)
    if (!loginBefore) return realGetSession()
    if (rnIsLoginStuck()) return answerStoredLogin()
    // For a minute, the auth client would repeat its last failure instead of asking again. `rnIsLoginStuck` makes a pause of its own, so the failure
    // is cleared here. There is no public way to do it; in brackets the compiler checks the name.
    auth['lastRefreshFailure'] = null
    const askedSession = realGetSession()
    const answer = await rnLoginOrNull(askedSession)
    // When another tab renews the login at the same moment, the library drops its own copy and would send requests without a login. So the login is
    // asked for again.
    if (
      answer &&
      !answer.data.session &&
      (storedLogin(client)?.refresh_token ?? loginBefore.refresh_token) !== loginBefore.refresh_token
    )
      return auth.getSession()
    if (answer && (answer.data.session || !isConnectionError(answer.error))) return answer
    rnTrustStoredLogin()
    if (!answer)
      askedSession.then(
        ({ data }) => {
          if (data.session) rnExpectLogin()
        },
        () => {},
      )
    return answerStoredLogin()
  }
}
