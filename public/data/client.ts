// The one maker of the backend client, and the one point that every query passes.
import { createClient, type Session, type SupabaseClientOptions } from '@supabase/supabase-js'
import { device, parsed, tab } from '../theme/index.ts'
import { RN_STAYS } from './cacheable.ts'
import type { Database } from './database.ts'
import { rnFallback, rnKeyFor, rnReads, type CachedAnswer } from './device.ts'
import { RN_DATA } from './ledger.ts'
import { NO_SIGNAL } from './paged.ts'
import {
  rnAskLater,
  rnExpectLogin,
  rnFailsAlone,
  rnIsLoginStuck,
  rnLeashedFetch,
  rnLoginOrNull,
  rnProbe,
  rnProbeSoon,
  rnReadEnded,
  rnSayOffline,
  rnSayOnline,
  rnTrustStoredLogin,
} from './signal.ts'
import { tooLarge } from './too-large.ts'
import type { Client } from './types.ts'
import { rnNoteWrite } from './wrote.ts'

/** Pages show why a request failed, and a browser's own words for a lost signal ("TypeError: Failed to fetch") tell nobody anything. */
const inWords: typeof fetch = (input, init) =>
  rnLeashedFetch(input, init).catch((cause: unknown) => {
    throw Object.assign(new Error('nothing answered', { cause }), { name: NO_SIGNAL })
  })

/** The client that this page made last; held work is sent with it. */
export let RN_SB: Client | null = null

export function rnClient(url: string, key: string, options: SupabaseClientOptions<'public'> = {}): Client {
  const real: Client = createClient<Database>(url, key, {
    ...options,
    // By itself the library takes whatever login an address brings: a link would sign people in as whoever sent it.
    auth: { storage: loginStorage, detectSessionInUrl: false, ...options.auth },
    global: { fetch: inWords, ...options.global },
  })
  askForLogin(real)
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

type Builder = PromiseLike<Result> & { url?: URL; method?: string; body?: unknown; retry?: (on: boolean) => unknown }
interface Result {
  data: unknown
  error: { message: string; code?: string } | null
  count?: number | null
  status: number
  statusText: string
}

const isBuilder = (value: unknown): value is Builder => typeof value === 'object' && value !== null && 'then' in value

/**
 * A value as the client library takes it for a list. It puts quotes around whatever holds a comma or a bracket, but leaves quotes
 * and backslashes as they are: a part number like `1/2", (brass)` would end the list early. The service reads a value without
 * quotes as it likes: it drops blanks at its ends, and takes an empty one for no value at all.
 */
function listed(value: unknown): unknown {
  if (typeof value !== 'string' || /^[\w-]+$/.test(value)) return value
  const plain = value.replace(/["\\]/g, '\\$&')
  return /[,()]/.test(value) ? plain : `"${plain}"`
}

/** Keeps a chain of filters inside the seam; only its awaited end sends anything. */
export function rnWrapBuilder<T>(builder: T, what: string): T {
  if (typeof builder !== 'object' || builder === null) return builder
  const wrapped: T = new Proxy(builder, {
    get(target, member) {
      if (member === 'then')
        return (...go: Parameters<Promise<unknown>['then']>) => rnGo(target as unknown as Builder, what).then(...go)
      const value: unknown = Reflect.get(target, member, target)
      if (typeof value !== 'function') return value
      return (...args: unknown[]) => {
        if (member === 'in' || member === 'notIn') args[1] = (args[1] as unknown[]).map(listed)
        const next: unknown = value.apply(target, args)
        if (next === target) return wrapped
        return isBuilder(next) ? rnWrapBuilder(next, what) : next
      }
    },
  })
  return wrapped
}

async function fromCopy(key: string | null): Promise<CachedAnswer | null> {
  const copy = await rnFallback(key)
  if (copy) {
    RN_DATA.fromCache += 1
    RN_DATA.staleAt = Math.min(RN_DATA.staleAt ?? Infinity, copy.cachedAt)
  }
  return copy
}

/** A device whose clock is behind takes a login that has run out for a fresh one. Answers whether it has another one now. */
async function renewLogin(): Promise<boolean> {
  const token = async () => (await RN_SB?.auth.getSession())?.data.session?.access_token
  const refused = await token()
  if (!refused) return false
  const { error } = await RN_SB!.auth.refreshSession()
  const fresh = await token()
  if (fresh && fresh !== refused) return true
  // The auth client holds on to a login whose time is not up. Where the server refuses to renew it as well, nobody is signed in.
  if (error?.name === 'AuthApiError' && [400, 401, 403].includes(error.status ?? 0))
    await RN_SB!.auth.signOut({ scope: 'local' })
  return false
}

const DEADLOCK = '40P01'
const OVERFLOW = '22003'

export async function rnGo(builder: Builder, what: string): Promise<Result> {
  const start = performance.now()
  const key = rnKeyFor(builder, what)
  const took = () => performance.now() - start
  // The library's own growing pauses would keep a rep waiting for what the copy can answer at once.
  builder.retry?.(false)
  if (builder.method !== 'GET' && builder.method !== 'HEAD') rnNoteWrite()
  const before = standIns
  let result: Result | undefined
  try {
    result = await builder
    if (result?.status === 401 && standIns > before) {
      // The login that stood in has run out. Whoever says so can be asked for a fresh one.
      rnExpectLogin()
      result = await builder
    }
    if (result?.status === 401 && (await renewLogin())) result = await builder
    // Two writes stood in each other's way, and the database has undone this one whole. The other is through by now.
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
      rnAskLater()
      void rnProbe()
      return (await fromCopy(key)) ?? result
    }
    RN_DATA.wasOffline = true
    rnProbeSoon(address)
    const copy = await fromCopy(key)
    rnSayOffline({ what, served: !!copy || RN_STAYS.includes(what), at: copy ? RN_DATA.staleAt : null })
    return copy ?? result
  }
  RN_DATA.note(what, took(), result.error ? 'error' : 'ok')
  // In the database's own words nobody finds the box.
  if (result.error?.code === OVERFLOW) result.error.message = tooLarge(builder.body)
  if (result.error && builder.method === 'GET') rnAskLater()
  if (key && !result.error) {
    void rnReads.put(key, { data: result.data, count: result.count ?? null })
    if (RN_DATA.calls % 50 === 0) void rnReads.prune()
  }
  rnSayOnline()
  return result
}

/** Logins that a browser without any storage leaves to this page alone. */
const unkept = new Map<string, string>()

/** Keeps the login on the device; a full one leaves it to the tab, so that its person can work all the same. */
const loginStorage = {
  getItem: (key: string) => device.read(key) ?? tab.read(key) ?? unkept.get(key) ?? null,
  setItem(key: string, login: string) {
    // The old login may be what leaves no room for the new one.
    if (!device.write(key, login)) device.remove(key)
    if (device.write(key, login)) tab.remove(key)
    else if (!tab.write(key, login)) unkept.set(key, login)
  },
  removeItem(key: string) {
    device.remove(key)
    tab.remove(key)
    unkept.delete(key)
  },
}

const unreachable = (error: { name?: string; status?: number; message?: string } | null) =>
  !!error &&
  (error.name === 'AuthRetryableFetchError' ||
    error.status === 0 ||
    /fetch|network|load failed|abort/i.test(error.message ?? ''))

/** How often the login stored on the device stood in for a fresh one. */
let standIns = 0

/**
 * Without signal the auth client finds no fresh login, and a rep would look signed out. The one stored on the device
 * stands in; a login that the server refuses still comes back as none. The library's own requests ask here too.
 */
function askForLogin({ auth }: Client): void {
  const ask = auth.getSession.bind(auth)
  const stored = (): Session | null => {
    const session = parsed<Session>(loginStorage.getItem(auth['storageKey']))
    return session?.access_token && session.refresh_token && session.user ? session : null
  }
  const standIn = () => {
    standIns += 1
    return { data: { session: stored() }, error: null } as Awaited<ReturnType<typeof ask>>
  }
  auth.getSession = async () => {
    const before = stored()
    if (!before) return ask()
    if (rnIsLoginStuck()) return standIn()
    // The auth client would repeat a failure for a minute, though the pause above is enough, and has no public way to be told. In brackets the
    // compiler checks the name.
    auth['lastRefreshFailure'] = null
    const asking = ask()
    const answer = await rnLoginOrNull(asking)
    // Where another tab has renewed the login in the same moment, the library drops its own, and would ask as nobody.
    if (answer && !answer.data.session && (stored()?.refresh_token ?? before.refresh_token) !== before.refresh_token)
      return auth.getSession()
    if (answer && (answer.data.session || !unreachable(answer.error))) return answer
    rnTrustStoredLogin()
    if (!answer)
      asking.then(
        ({ data }) => {
          if (data.session) rnExpectLogin()
        },
        () => {},
      )
    return standIn()
  }
}
