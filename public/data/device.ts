// The device's own database: `reads` has copies of answers, which may be lost, and `outbox` a rep's work, which must not be.
import { device } from '../theme/index.ts'
import { RN_CACHEABLE } from './cacheable.ts'
import { rnTrueNow } from './clock.ts'
import { deviceStore } from './device-store.ts'

/** How many answers the device keeps at most. */
const maxCopies = 800

/** An answer that the device keeps. */
interface CachedRead {
  /** The key of the request (`rnKeyFor`). */
  k: string
  /** When the device stored the answer, in milliseconds. */
  at: number
  /** The answer. `count`: how many rows there are in all, if the request asked for that. */
  v: { data: unknown; count: number | null }
}

const deviceDatabase = deviceStore<'reads' | 'outbox'>('runsheet', 2, db => {
  // If the database is new, the device may have deleted the old one with its copies. So the note of which stores have copies is deleted, too.
  device.remove(RN_READY_KEY)
  for (const [name, keyPath] of [
    ['reads', 'k'],
    ['outbox', 'id'],
  ] as const) {
    if (!db.objectStoreNames.contains(name)) db.createObjectStore(name, { keyPath }).createIndex('at', 'at')
  }
})
/** Opens the device's database. Answers undefined where there is none. */
export const rnDb = deviceDatabase.open

/** Under this key stands `refused` after the browser has refused to keep this site's data, and `seen` once somebody has read that. */
const UNKEPT_KEY = 'rn.unkept'

/** Asks the browser to keep this site's data even when the device runs out of room. Some browsers refuse. */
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

/** Whether the browser has refused to keep this site's data, and nobody has read that yet. */
export const rnUnkept = {
  isNew: (): boolean => device.read(UNKEPT_KEY) === 'refused',
  seen: () => device.write(UNKEPT_KEY, 'seen'),
}

/** Runs `work` as one transaction of the device's database. Answers undefined when the transaction failed. */
export const rnTx = <T>(
  store: 'reads' | 'outbox',
  mode: IDBTransactionMode,
  work: (store: IDBObjectStore) => IDBRequest<T> | T,
): Promise<T | undefined> =>
  // A rep's work counts as stored only once it would survive an empty battery.
  deviceDatabase.tx(store, mode, work, store === 'outbox' ? 'strict' : 'relaxed')

/** Whether this page stores new copies. It stops once somebody else has signed in. */
let keepsReads = true
/** The id of the person whose answers this page reads; null until that is known. */
let reader: string | null = null

/**
 * Under this key the Visits page notes which stores it has copied for work without signal. The note is deleted with the copies. The key ends with a
 * fingerprint of the page's requests, because the copies of an earlier version don't answer a request that has changed since: under a new key, every
 * device copies all stores once more. After such a change, a test fails and names the new key.
 */
export const RN_READY_KEY = 'rn.warmed.10498674'

/** The name of the Dashboard's own database on the device, which holds copies of what dealers bought and sold. */
export const RN_HISTORY_DB = 'rn-history'

/** The device's copies of answers. */
export const rnReads = {
  get: (key: string) => rnTx<CachedRead | undefined>('reads', 'readonly', store => store.get(key)),
  async put(key: string, { data, count }: CachedRead['v']): Promise<void> {
    if (!rnReads.areKept()) return
    await rnTx('reads', 'readwrite', store => store.put({ k: key, at: rnTrueNow(), v: { data, count } }))
  },
  /** Deletes the oldest copies until 800 remain. Answers how many there were beyond these. */
  async prune(): Promise<number> {
    const surplus = (await rnReads.size()) - maxCopies
    if (surplus <= 0) return 0
    await rnTx('reads', 'readwrite', store => {
      let left = surplus
      const walk = store.index('at').openCursor()
      walk.onsuccess = () => {
        if (!walk.result || left-- <= 0) return
        walk.result.delete()
        walk.result.continue()
      }
      return walk
    })
    return surplus
  },
  /** Whether there is room for a hundred more copies without deleting any that was stored after `since`. */
  async hasRoomAfter(since: number): Promise<boolean> {
    const recent =
      (await rnTx('reads', 'readonly', store => store.index('at').count(IDBKeyRange.lowerBound(since)))) ?? 0
    return recent <= maxCopies - 100
  },
  /**
   * Whether this page still stores copies. A tab that wakes may get an answer from before it slept, and hear only afterwards that somebody else has
   * signed in. So the device's note of the last login counts, too.
   */
  areKept: (): boolean => keepsReads && (!reader || (device.read('rn.lastUid') ?? reader) === reader),
  /** From now on, this page stores copies only while this person is the last one who has signed in on the device. */
  keepFor(person: string): void {
    reader = person
  },
  /** From now on, this page stores no new copies. */
  stopKeeping(): void {
    keepsReads = false
  },
  /** Deletes all copies, the Dashboard's as well. */
  async clear(): Promise<true> {
    device.remove(RN_READY_KEY)
    await rnTx('reads', 'readwrite', store => store.clear())
    try {
      indexedDB.deleteDatabase(RN_HISTORY_DB)
    } catch {
      // A browser that allows no databases has no copies.
    }
    return true
  },
  size: async () => (await rnTx('reads', 'readonly', store => store.count())) ?? 0,
}

/** What a query of the client library holds. The library's own types don't tell. */
interface RawBuilder {
  method: string
  url: URL
  headers: Headers
  /** Whether the query may find one row or none, and no more. */
  isMaybeSingle: boolean
}

/** The key under which a request's answer is kept; null if it never is. It names no host, so that it still fits when the backend moves. */
export function rnKeyFor(builder: unknown, what: string): string | null {
  const { method, url, headers, isMaybeSingle } = builder as RawBuilder
  if ((method !== 'GET' && method !== 'HEAD') || !RN_CACHEABLE.includes(what)) return null
  // The answer also depends on two options that are no part of the address: whether a single row is wanted, and whether all rows are counted.
  const one = headers.get('accept')?.includes('pgrst.object') ? 'one' : isMaybeSingle ? 'at most one' : ''
  const count = /count=\w+/.exec(headers.get('prefer') ?? '')?.[0] ?? ''
  return [method, url.pathname + url.search, one, count].filter(Boolean).join(' ')
}

/**
 * Changes the device's copy of an answer without asking the backend again: the page may be left before an answer comes. `none`: the rows to start
 * from if there is no copy. Without a copy and without `none`, nothing is stored.
 */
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

/** The device's copy of an answer, in the form in which the backend answers. `cachedAt`: when the device stored it. */
export interface CachedAnswer {
  data: unknown
  error: null
  count: number | null
  status: 200
  statusText: 'cached'
  cachedAt: number
}

/** The device's copy of an answer, in the form in which the backend answers; null without a copy. */
export async function rnFallback(key: string | null): Promise<CachedAnswer | null> {
  const kept = key === null ? undefined : await rnReads.get(key)
  return kept
    ? { data: kept.v.data, error: null, count: kept.v.count, status: 200, statusText: 'cached', cachedAt: kept.at }
    : null
}
