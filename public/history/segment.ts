// Whether the report is about dealerships, independents or both.
import { rnParam } from '../session/index.ts'
import { assign, device } from '../theme/index.ts'
import { replaceRung } from './address.ts'
import { changed } from './changed.ts'
import { isSegment, sumTo } from './figures.ts'
import { segmentOf } from './rows.ts'
import { chosen, page, type Dealer, type Segment } from './state.ts'

/** Under this key the device keeps what was chosen last: dealerships, independents or both. */
const segmentKey = 'rn.histSeg'

/**
 * Whether the report begins with dealerships, independents or both. The address decides, or else the last choice on this device. Without either, the
 * report begins with the kind that most accounts of the person's own territory are; without such accounts, with the kind that has bought more.
 */
export function defaultSegment(): Segment | 'all' {
  const chosenBefore = [rnParam('sg'), device.read(segmentKey)].find(isSegment)
  if (chosenBefore) return chosenBefore
  const dealers = [...page.DEALERS.values()]
  const home = page.ME?.territory_id
  const own = home ? dealers.filter(({ territory_id }) => territory_id === home) : []
  if (own.length) return prevailing(own.map(dealer => [dealer, 1]))
  const year = page.YEARS[0]
  const rows = page.PURCHASES.filter(row => row.year === year)
  return prevailing(rows.map(({ dealer, months }) => [page.DEALERS.get(dealer)!, sumTo(months)]))
}

/** Which kind has the higher sum, dealerships or independents. `shares`: each dealer with the number that it adds to its kind's sum. */
function prevailing(shares: [Dealer, number][]): Segment {
  const balance = shares.reduce((sum, [dealer, n]) => (segmentOf(dealer) === 'independent' ? sum + n : sum - n), 0)
  return balance > 0 ? 'independent' : 'dealership'
}

export async function setSegment(segment: Segment | 'all'): Promise<void> {
  assign(chosen, { segment, direction: null, more: 50 })
  device.write(segmentKey, segment)
  replaceRung()
  await changed('report')
}
