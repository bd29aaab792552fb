// What this page has asked of the backend, how long that took, and how old the data on the screen may be.
import { RN_CACHEABLE } from './cacheable.ts'
import { rnReads } from './device.ts'

/** How a request ended. `offline`: nothing answered. `threw`: the client library threw an error. */
type Outcome = 'ok' | 'error' | 'offline' | 'threw'

/** What this page has asked of the backend since it was opened. */
export const RN_DATA = {
  /** How many requests were sent, how many of them failed, and how long all of them took. */
  calls: 0,
  failed: 0,
  ms: 0,
  /** How many answers came from the device's copies. */
  fromCache: 0,
  /** When the oldest of the device's copies that this page has used was stored, in milliseconds. */
  staleAt: null as number | null,
  /** Whether nothing answers just now. */
  wasOffline: false,
  /** The request that took longest: its table or function, and how many milliseconds it took. */
  slowest: { what: null as string | null, ms: 0 },
  /** For each table or function: how many requests there were (`n`), how long they took together, and how many failed. */
  byTable: {} as Record<string, { n: number; ms: number; failed: number }>,

  /** Counts a request that has ended. `what`: its table or function. `ms`: how long it took. */
  note(what: string, ms: number, outcome: Outcome): void {
    const failed = outcome === 'ok' ? 0 : 1
    RN_DATA.calls += 1
    RN_DATA.ms += ms
    RN_DATA.failed += failed
    if (ms > RN_DATA.slowest.ms) RN_DATA.slowest = { what, ms: Math.round(ms) }
    const row = (RN_DATA.byTable[what] ??= { n: 0, ms: 0, failed: 0 })
    row.n += 1
    row.ms += ms
    row.failed += failed
  },

  /** `stats` and `cache` are for a developer at the browser's console: no page calls them. */
  stats() {
    return {
      requests: RN_DATA.calls,
      failed: RN_DATA.failed,
      total_ms: Math.round(RN_DATA.ms),
      from_cache: RN_DATA.fromCache,
      showing_data_as_old_as: RN_DATA.staleAt === null ? null : new Date(RN_DATA.staleAt).toISOString(),
      slowest: RN_DATA.slowest,
      by_table: Object.entries(RN_DATA.byTable)
        .map(([what, { n, ms, failed }]) => ({
          what,
          calls: n,
          total_ms: Math.round(ms),
          avg_ms: Math.round(ms / n),
          failed,
        }))
        .sort((a, b) => b.total_ms - a.total_ms),
    }
  },
  cache: async () => ({ rows: await rnReads.size(), cacheable_tables: RN_CACHEABLE }),
  /** Deletes the device's copies. */
  forget: () => rnReads.clear(),
}

export type Ledger = typeof RN_DATA
