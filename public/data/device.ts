// The device's own database: `reads` is a copy that may be lost, `outbox` is a rep's work that may not.
import { device } from '../theme/index.ts'
import { RN_CACHEABLE } from './cacheable.ts'
import { rnTrueNow } from './clock.ts'
import { deviceStore } from './device-store.ts'

const bound = 800

interface CachedRead {
  k: string
  at: number
  v: { data: unknown; count: number | null }
}

const runsheet = deviceStore<'reads' | 'outbox'>('runsheet', 2, db => {
  // The system may have cleared the copies and left the marks that speak of them.
  device.remove(RN_READY_KEY)
  for (const [name, keyPath] of [
    ['reads', 'k'],
    ['outbox', 'id'],
  ] as const) {
    if (!db.objectStoreNames.contains(name)) db.createObjectStore(name, { keyPath }).createIndex('at', 'at')
  }
})
export const rnDb = runsheet.open

const UNKEPT_KEY = 'rn.unkept'

/** Browsers empty what a site keeps when a device runs out of room, unless it has asked them not to. Some refuse that. */
export function rnKeepStorage(): void {
  const storage = navigator.storage as StorageManager | undefined
  storage?.persist().then(
    isKept => {
      if (device.read(UNKEPT_KEY) === 'seen') return
      if (isKept) device.remove(UNKEPT_KEY)
      else device.write(UNKEPT_KEY, 'refused')
    },
    () => {},
  )
}

/** Whether the device has refused to keep its storage, until somebody has read that once. */
export const rnUnkept = {
  isNew: (): boolean => device.read(UNKEPT_KEY) === 'refused',
  seen: () => device.write(UNKEPT_KEY, 'seen'),
}

export const rnTx = <T>(
  store: 'reads' | 'outbox',
  mode: IDBTransactionMode,
  work: (store: IDBObjectStore) => IDBRequest<T> | T,
): Promise<T | undefined> =>
  // A rep's work counts as taken only once it would survive a dead battery.
  runsheet.tx(store, mode, work, store === 'outbox' ? 'strict' : 'relaxed')

let keepsReads = true

/**
 * Where the Visits page notes which stores it has made ready: that holds no longer than the copies. The number changes whenever more is
 * made ready, so that every device does it once more.
 */
export const RN_READY_KEY = 'rn.warmed.8'

export const rnReads = {
  get: (key: string) => rnTx<CachedRead | undefined>('reads', 'readonly', store => store.get(key)),
  async put(key: string, { data, count }: CachedRead['v']): Promise<void> {
    if (!keepsReads) return
    await rnTx('reads', 'readwrite', store => store.put({ k: key, at: rnTrueNow(), v: { data, count } }))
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

/** Changes what this device has to answer to a request, for a page that is left before it could ask anew. `none`: what it has where nobody asked yet. */
export async function rnAmendCopy<R>(
  request: PromiseLike<{ data: R[] | null }>,
  table: string,
  amend: (rows: R[]) => R[],
  none?: R[],
) {
  const key = rnKeyFor(request, table)
  const kept = key === null ? undefined : await rnReads.get(key)
  const known = (kept?.v.data as R[] | undefined) ?? none
  if (key && known) await rnReads.put(key, { data: amend(known), count: kept?.v.count ?? null })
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
