// The system's own documents carry each account on after its last old call: as months like all others.
import { dealerKey, segmentOf } from './rows.ts'
import { page, type Dealer, type MonthRow, type Segment } from './state.ts'

/** Year, month, documents, cost without the incentive and with it. */
type LiveMonth = [number, number, number, number | string, number | string]

/** A store's months, after its territory, its id and its name. */
export type LiveStore = [string, string, string | null, LiveMonth[]]

/** The half of the business that most dealers of a territory belong to: what a new account there is taken for. */
function segmentsOf(dealers: Iterable<Dealer>): Map<string | null, Segment> {
  const balance = new Map<string | null, number>()
  for (const dealer of dealers) {
    const step = segmentOf(dealer) === 'independent' ? 1 : -1
    balance.set(dealer.territory_id, (balance.get(dealer.territory_id) ?? 0) + step)
  }
  return new Map([...balance].map(([territory, more]) => [territory, more > 0 ? 'independent' : 'dealership']))
}

/** Puts these months in place of those that were merged before. */
export function mergeLive(stores: LiveStore[]): void {
  for (const [key, dealer] of page.DEALERS) if (dealer.isLiveOnly) page.DEALERS.delete(key)

  const byAccount = new Map<string, Dealer>()
  const codes = new Map<string, string>()
  for (const dealer of page.DEALERS.values()) {
    const { account_id, territory_id, terr } = dealer
    if (account_id && !byAccount.has(account_id)) byAccount.set(account_id, dealer)
    if (territory_id && terr && !codes.has(territory_id)) codes.set(territory_id, terr)
  }
  const segments = segmentsOf(page.DEALERS.values())

  function dealerOf([territory_id, account_id, account_name]: LiveStore): Dealer {
    const matched = byAccount.get(account_id)
    if (matched) return matched
    const terr = codes.get(territory_id) ?? page.TERRS.find(({ id }) => id === territory_id)?.name ?? ''
    const name = account_name || '(account)'
    const key = dealerKey(terr, name)
    const dealer: Dealer = page.DEALERS.get(key) ?? {
      key,
      name,
      terr,
      territory_id,
      account_id,
      segment: segments.get(territory_id) ?? 'dealership',
      manufacturer: null,
      dealer_group: null,
      isLiveOnly: true,
    }
    page.DEALERS.set(key, dealer)
    byAccount.set(account_id, dealer)
    return dealer
  }

  const merged = stores.flatMap((store): MonthRow[] => {
    const [territory_id, account_id, , months] = store
    const dealer = dealerOf(store)
    return months.map(([year, month, docs, cost, cost_incentive]) => ({
      dealer: dealer.key,
      territory_code: dealer.terr,
      territory_id,
      dealer_name: dealer.name,
      account_id,
      year,
      month,
      visits: docs,
      units: 0,
      cost: Number(cost) || 0,
      cost_incentive: Number(cost_incentive) || 0,
      segment: dealer.segment,
      manufacturer: null,
      dealer_group: null,
      isLive: true,
    }))
  })
  page.MONTHS = [...page.MONTHS.filter(row => !row.isLive), ...merged]
  page.LIVE.documents = merged.reduce((total, { visits }) => total + visits, 0)
}
