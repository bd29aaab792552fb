// Reads for which stores incentives were paid out in which week. The calls at these stores in that week show a "$".
import { client } from '../../page/index.ts'
import { readPayoutLines } from '../../session/index.ts'
import { storeDayKey } from '../series/dates.ts'
import { page, render } from '../state.ts'
import { weekEndsInView } from './days.ts'

const nothingNew = Promise.resolve(false)
/** The last read of incentives. Resolves to whether it has brought anything new to draw. */
let lastRead = nothingNew

async function readPaidWeeks(stores: string[], weeks: string[], key: string): Promise<boolean> {
  const { data, error } = await readPayoutLines(client, { list: weeks }, stores)
  // Somebody has moved on to other weeks meanwhile, and the incentives of those are being read.
  if (page.SPIFFWEEKS !== key) return false
  lastRead = nothingNew
  page.SPIFFW = new Map()
  for (const { account_id, paid, rn_spiff_runs: run } of error ? [] : data) {
    const place = storeDayKey(account_id, run.week_ending)
    page.SPIFFW.set(place, (page.SPIFFW.get(place) ?? 0) + (Number(paid) || 0))
  }
  return true
}

/** Reads the incentives of the weeks on the screen, unless they are known. Answers whether the page has to be drawn again. */
export function loadSpiffs(stores = page.ACCTS.map(({ id }) => id)): Promise<boolean> {
  /** The ends of the payout weeks in the view. */
  const weeks = weekEndsInView(page)
  /** The weeks as one text, which tells whether others are shown than before. */
  const key = weeks.join()
  // Until the stores are known, nothing is read here. `loadAll` calls this function again as soon as it has read them.
  if (stores.length && key !== page.SPIFFWEEKS) {
    page.SPIFFWEEKS = key
    lastRead = readPaidWeeks(stores, weeks, key)
  }
  return lastRead
}

/** Draws at once, and again when the incentives of newly shown weeks were read. */
export async function renderWithSpiffs(): Promise<void> {
  await render()
  if (!page.ORG && (await loadSpiffs())) await render()
}
