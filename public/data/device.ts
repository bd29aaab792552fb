// The device's own database: `reads` is a copy that may be lost, `outbox` is a rep's work that may not.
import { device } from '../theme/index.ts'

const bound = 800
/** How long another page may hold up the opening before this one goes on without a database. */
const openWait = 3000

/** Tables whose reads may be answered from an older copy. */
export const RN_CACHEABLE = [
  'accounts',
  'profiles',
  'territories',
  'rn_territory_settings',
  'rn_distributor_settings',
  'rn_account_settings',
  'rn_products',
  'rn_account_products',
  'rn_account_pricing',
  'rn_visits',
  'rn_visit_lines',
  'rn_stock_locations',
  'rn_stock_on_hand',
  'distributors',
]

export interface CachedRead {
  k: string
  at: number
  v: { data: unknown; count: number | null }
}

let opening: Promise<IDBDatabase | undefined> | undefined

export const rnDb = (): Promise<IDBDatabase | undefined> =>
  (opening ??= new Promise(done => {
    const none = () => done(undefined)
    try {
      const request = indexedDB.open('runsheet', 2)
      request.onupgradeneeded = () => {
        for (const [name, keyPath] of [
          ['reads', 'k'],
          ['outbox', 'id'],
        ] as const) {
          if (!request.result.objectStoreNames.contains(name))
            request.result.createObjectStore(name, { keyPath }).createIndex('at', 'at')
        }
      }
      request.onsuccess = () => {
        // A later version of the application must not wait for this page.
        request.result.onversionchange = () => request.result.close()
        // Tablets take the connection from a page that was long in the background; the next use makes a new one.
        request.result.onclose = () => {
          opening = undefined
        }
        // One that comes late, after the device slept over it perhaps, still serves from here on.
        opening = Promise.resolve(request.result)
        done(request.result)
      }
      request.onerror = none
      setTimeout(none, openWait)
    } catch {
      none()
    }
  }))

/** Browsers empty what a site keeps when a device runs out of room, unless it has asked them not to. */
export function rnKeepStorage(): void {
  const storage = navigator.storage as StorageManager | undefined
  storage?.persist().catch(() => {})
}

async function begin(...asked: Parameters<IDBDatabase['transaction']>): Promise<IDBTransaction | undefined> {
  const db = await rnDb()
  try {
    return db?.transaction(...asked)
  } catch {
    // The browser has closed this connection, and may say so only later.
    opening = undefined
    return (await rnDb())?.transaction(...asked)
  }
}

/** One transaction. Answers what the request that `work` returned holds, else what `work` returned; nothing when it failed. */
export async function rnTx<T>(
  store: 'reads' | 'outbox',
  mode: IDBTransactionMode,
  work: (store: IDBObjectStore) => IDBRequest<T> | T,
): Promise<T | undefined> {
  try {
    // A rep's work counts as taken only once it would survive a dead battery.
    const transaction = await begin(store, mode, { durability: store === 'outbox' ? 'strict' : 'relaxed' })
    if (!transaction) return undefined
    const result = work(transaction.objectStore(store))
    return await new Promise(done => {
      transaction.oncomplete = () => done(result instanceof IDBRequest ? result.result : result)
      transaction.onabort = () => done(undefined)
    })
  } catch {
    return undefined
  }
}

let keepsReads = true

/**
 * Where the Visits page notes which stores it has made ready: that holds no longer than the copies. The number changes whenever more is
 * made ready, so that every device does it once more.
 */
export const RN_READY_KEY = 'rn.warmed.6'

export const rnReads = {
  get: (key: string) => rnTx<CachedRead | undefined>('reads', 'readonly', store => store.get(key)),
  async put(key: string, { data, count }: CachedRead['v']): Promise<void> {
    if (!keepsReads) return
    await rnTx('reads', 'readwrite', store => store.put({ k: key, at: Date.now(), v: { data, count } }))
  },
  /** Deletes what was stored longest ago until 800 remain; answers how many were over. */
  async prune(): Promise<number> {
    const over = (await rnReads.size()) - bound
    if (over <= 0) return 0
    await rnTx('reads', 'readwrite', store => {
      let left = over
      const walk = store.index('at').openCursor()
      walk.onsuccess = () => {
        if (!walk.result || left-- <= 0) return
        walk.result.delete()
        walk.result.continue()
      }
      return walk
    })
    return over
  },
  /** Whether a hundred more would leave everything that was stored since then. */
  async hasRoomAfter(since: number): Promise<boolean> {
    const recent =
      (await rnTx('reads', 'readonly', store => store.index('at').count(IDBKeyRange.lowerBound(since)))) ?? 0
    return recent <= bound - 100
  },
  async clear(forGood = false): Promise<true> {
    keepsReads &&= !forGood
    device.remove(RN_READY_KEY)
    await rnTx('reads', 'readwrite', store => store.clear())
    return true
  },
  size: async () => (await rnTx('reads', 'readonly', store => store.count())) ?? 0,
}

interface RawBuilder {
  method: string
  url: URL
  headers: Headers
  isMaybeSingle: boolean
}

/** Under which key a request's answer is kept, wherever the backend may move; null for what is never kept. */
export function rnKeyFor(builder: unknown, what: string): string | null {
  const { method, url, headers, isMaybeSingle } = builder as RawBuilder
  if ((method !== 'GET' && method !== 'HEAD') || !RN_CACHEABLE.includes(what)) return null
  // These two shape the answer without standing in the address.
  const one = headers.get('accept')?.includes('pgrst.object') ? 'one' : isMaybeSingle ? 'at most one' : ''
  const count = /count=\w+/.exec(headers.get('prefer') ?? '')?.[0] ?? ''
  return [method, url.pathname + url.search, one, count].filter(Boolean).join(' ')
}

/** Changes what this device has to answer to a request, for a page that is left before it could ask anew. */
export async function rnAmendCopy<R>(
  request: PromiseLike<{ data: R[] | null }>,
  table: string,
  amend: (rows: R[]) => R[],
) {
  const key = rnKeyFor(request, table)
  const kept = key === null ? undefined : await rnReads.get(key)
  if (key && kept) await rnReads.put(key, { data: amend(kept.v.data as R[]), count: kept.v.count })
}

export interface CachedAnswer {
  data: unknown
  error: null
  count: number | null
  status: 200
  statusText: 'cached'
  cachedAt: number
}

export async function rnFallback(key: string | null): Promise<CachedAnswer | null> {
  const kept = key === null ? undefined : await rnReads.get(key)
  return kept
    ? { data: kept.v.data, error: null, count: kept.v.count, status: 200, statusText: 'cached', cachedAt: kept.at }
    : null
}
