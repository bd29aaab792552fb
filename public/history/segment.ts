// Which half of the business the report is about.
import { rnParam } from '../session/index.ts'
import { assign, device } from '../theme/index.ts'
import { replaceRung } from './address.ts'
import { changed } from './changed.ts'
import { isSegment, sumTo } from './figures.ts'
import { segmentOf } from './rows.ts'
import { chosen, page, type Dealer, type Segment } from './state.ts'

const segmentKey = 'rn.histSeg'

/** As the address says, else as this device was last told, else the half that most of one's own accounts belong to. */
export function defaultSegment(): Segment | 'all' {
  const told = [rnParam('sg'), device.read(segmentKey)].find(isSegment)
  if (told) return told
  const dealers = [...page.DEALERS.values()]
  const home = page.ME?.territory_id
  const own = home ? dealers.filter(({ territory_id }) => territory_id === home) : []
  if (own.length) return larger(own.map(dealer => [dealer, 1]))
  const year = page.YEARS[0]
  const rows = page.PURCHASES.filter(row => row.year === year)
  return larger(rows.map(({ dealer, months }) => [page.DEALERS.get(dealer)!, sumTo(months)]))
}

function larger(shares: [Dealer, number][]): Segment {
  const balance = shares.reduce((sum, [dealer, n]) => (segmentOf(dealer) === 'independent' ? sum + n : sum - n), 0)
  return balance > 0 ? 'independent' : 'dealership'
}

export async function setSegment(segment: Segment | 'all'): Promise<void> {
  assign(chosen, { segment, direction: null, more: 50 })
  device.write(segmentKey, segment)
  replaceRung()
  await changed('report')
}
