// Takes over the history from the old runsheets: first what dealers bought, and after the first drawing what they sold, which is much more to read.
import { grouped } from '../theme/index.ts'
import { mergeLive } from './live.ts'
import { dealerKey, purchaseRows, salesRows, type Buyer, type DealerSales } from './rows.ts'
import { page, type Dealer } from './state.ts'

/** The code that a territory has on the old runsheets, by the territory's id: most dealers with that code belong to the territory now. */
let codes = new Map<string, string>()

function takeCodes(buyers: Buyer[]): void {
  codes = new Map()
  const bySize = (a: unknown[], b: unknown[]) => a.length - b.length
  for (const [code, own] of [...grouped(buyers, ([terr]) => terr)].sort((a, b) => bySize(a[1], b[1]))) {
    /** The id of the territory to which most dealers that have `code` on the old runsheets belong now. */
    const [owner] = [...grouped(own, ([, territory_id]) => territory_id)].sort((a, b) => bySize(b[1], a[1]))[0]!
    if (code && owner) codes.set(owner, code)
  }
}

/** The code of the territory that looks after a store now. On the old runsheets the store may have been in another one. */
const codeOf = (code: string | null, territory_id: string | null): string | null =>
  codes.get(territory_id ?? '') ?? page.TERRS.find(({ id }) => id === territory_id)?.name ?? code

function addDealer(dealer: Dealer): Dealer {
  if (page.REACHES && !page.REACHES(dealer)) dealer.isFar = true
  page.DEALERS.set(dealer.key, dealer)
  return dealer
}

/** Takes over what dealers bought, in place of what was read before. */
export function takePurchases(buyers: Buyer[]): void {
  takeCodes(buyers)
  page.DEALERS = new Map()
  page.PURCHASES = buyers.flatMap(buyer => {
    /**
     * `name`: as the old runsheets have it. `called`: the present name of the dealer's store. `months`: such as 202608. `visits`, `cost`: how often
     * somebody called in each of them, and what was bought.
     */
    const [code, territory_id, name, account_id, segment, manufacturer, dealer_group, months, visits, cost, called] =
      buyer
    /** The last year that the old runsheets have for the dealer. */
    const sheetsTo = Math.floor(Math.max(...months) / 100)
    const facts = { territory_id, account_id, segment, manufacturer, dealer_group, sheetsTo }
    const terr = codeOf(code, territory_id)
    return purchaseRows(addDealer({ key: dealerKey(code, name), name: called || name, terr, ...facts }), [
      months,
      visits,
      cost,
    ])
  })
}

/**
 * Takes over what dealers sold. Some dealers are only known from their sales, and a store's documents may belong to one of them. So the documents are
 * added to the history again.
 */
export function takeSales(sellers: DealerSales[], reportAs: Map<string, string>): void {
  mergeLive([])
  for (const [code, territory_id, name, account_id, , called] of sellers) {
    const key = dealerKey(code, name)
    const facts = { territory_id, account_id, segment: null, manufacturer: null, dealer_group: null }
    if (!page.DEALERS.has(key)) addDealer({ key, name: called || name, terr: codeOf(code, territory_id), ...facts })
  }
  page.SALES = salesRows(sellers, reportAs, page.DEALERS)
  mergeLive(page.LIVE.stores)
}
