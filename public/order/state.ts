// What the stock order's page knows: what every territory lacks, and the quantities that somebody has typed.
import { padding } from '../page/index.ts'
import type { Profile } from '../session/index.ts'
import type { OrderLine, SpecialOrder } from './lines.ts'
import { weeks } from './weeks.ts'

export const page = {
  /** The person who is signed in. */
  ME: null as Partial<Profile> | null,
  /** All territories that the order is for. */
  TERRS: [] as { id: string; name: string }[],
  /** The warehouse; null if none is set up. */
  WH: null as { id: string; name: string } | null,
  /** The three weeks that the order has to cover. */
  WEEKS: weeks(),

  /** The lines of the stock order, sorted by part number. */
  LINES: [] as OrderLine[],
  /** The special orders that were read with the lines, less those that were ordered since. */
  SOS: [] as SpecialOrder[],
  /** How generously the lines were computed, as the slider names it: Lean or Padded, for instance. */
  STOP: '',
  /** What the warehouse holds could not be read. */
  isShelfUnread: false,
  /** Whether everything that the lines are computed from could be read; null before the first reading. */
  isWhole: null as boolean | null,
  /** The order is being sent, so it can't be placed a second time. */
  isPlacing: false,
  /** The orders that were last copied and last placed on this page, as texts to compare (`orderText`); blank if there is none. */
  COPIED: '',
  PLACED: '',
  /** The ids of the stock orders that are known to be on their way; null before they could be read. */
  WAITING: null as string[] | null,
}

/** Whether this login works in the warehouse. It then has no Home page, and no requests to approve. */
export const worksInWarehouse = (): boolean => ['warehouse_manager', 'driver'].includes(page.ME?.role ?? '')

/**
 * The slider that makes the order leaner or more generous. `pctNow`: where it stands. `paintPct` draws it. `wirePadding` takes what to do when it is
 * moved.
 */
export const { pctNow, paintPct, wirePadding } = padding('oPct', 'rnOrderPct')
