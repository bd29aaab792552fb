// Continues what the old runsheets say of a store's purchases: after the store's last call there, this system's own documents count.
import { sum } from '../session/index.ts'
import { dealerKey, figure, segmentOf } from './rows.ts'
import { page, type Dealer, type PurchaseRow, type Segment } from './state.ts'

/**
 * What a store bought on this system's own documents, as a list: its territory's id, its own id and its name; for each year, on how many calls of each
 * month it bought something and what that cost; and whether it is a dealership or independent, if known.
 */
export type LiveStore = [string, string, string | null, [number, number[], (number | string)[]][], (Segment | null)?]

/** Tells for each territory whether most of its dealers are dealerships or independents. A new account there is taken for the same kind. */
function segmentsOf(dealers: Iterable<Dealer>): Map<string | null, Segment> {
  /** For each territory, by how many dealers the independents outnumber the dealerships. */
  const balance = new Map<string | null, number>()
  for (const dealer of dealers) {
    const step = segmentOf(dealer) === 'independent' ? 1 : -1
    balance.set(dealer.territory_id, (balance.get(dealer.territory_id) ?? 0) + step)
  }
  return new Map([...balance].map(([territory, more]) => [territory, more > 0 ? 'independent' : 'dealership']))
}

/** Adds what stores bought on this system's own documents to the page's rows, in place of what was added before. */
export function mergeLive(stores: LiveStore[]): void {
  for (const [key, dealer] of page.DEALERS) if (dealer.isLiveOnly) page.DEALERS.delete(key)

  /** The dealers by the ids of their accounts. */
  const byAccount = new Map<string, Dealer>()
  /** The codes of territories on the old runsheets, by the territories' ids. */
  const codes = new Map<string, string>()
  for (const dealer of page.DEALERS.values()) {
    const { account_id, territory_id, terr } = dealer
    if (account_id && !byAccount.has(account_id)) byAccount.set(account_id, dealer)
    if (territory_id && terr && !codes.has(territory_id)) codes.set(territory_id, terr)
  }
  /** Whether most dealers of a territory are dealerships or independents, by the territory's id. */
  const segments = segmentsOf(page.DEALERS.values())

  /** The dealer that a store was matched with. If there is none, a new dealer is made for the store. */
  function dealerOf([territory_id, account_id, account_name, , segment]: LiveStore): Dealer {
    const matchedDealer = byAccount.get(account_id)
    if (matchedDealer) return matchedDealer
    const terr = codes.get(territory_id) ?? page.TERRS.find(({ id }) => id === territory_id)?.name ?? ''
    const name = account_name || '(account)'
    // If the old runsheets have another store with the same name, this dealer's key has the account's id in place of the name.
    const isTaken = !!page.DEALERS.get(dealerKey(terr, name))?.account_id
    const key = dealerKey(terr, isTaken ? account_id : name)
    const dealer: Dealer = page.DEALERS.get(key) ?? {
      key,
      name,
      terr,
      territory_id,
      account_id,
      segment: segment ?? segments.get(territory_id) ?? 'dealership',
      manufacturer: null,
      dealer_group: null,
      isLiveOnly: true,
    }
    page.DEALERS.set(key, dealer)
    byAccount.set(account_id, dealer)
    return dealer
  }

  const liveRows = stores.flatMap(store => {
    const { key, terr } = dealerOf(store)
    return store[3].map(([year, visits, cost]): PurchaseRow => {
      return { dealer: key, territory_code: terr, year, months: cost.map(figure), visits, isLive: true }
    })
  })
  page.PURCHASES = [...page.PURCHASES.filter(row => !row.isLive), ...liveRows]
  page.LIVE.calls = sum(liveRows.flatMap(({ visits }) => visits))
}
