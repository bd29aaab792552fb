// The old sheets: what dealers bought by them comes first, and what they sold, many times as much to read, once that is drawn.
import { mergeLive } from './live.ts'
import { dealerKey, purchaseRows, salesRows, type Buyer, type Seller } from './rows.ts'
import { page, type Dealer } from './state.ts'

function addDealer(dealer: Dealer): Dealer {
  if (page.REACHES && !page.REACHES(dealer)) dealer.isFar = true
  page.DEALERS.set(dealer.key, dealer)
  return dealer
}

/** What dealers bought, in the order of the history. */
export function takePurchases(buyers: Buyer[]): void {
  page.DEALERS = new Map()
  page.PURCHASES = buyers.flatMap(buyer => {
    const [terr, territory_id, name, account_id, segment, manufacturer, dealer_group, ...months] = buyer
    const key = dealerKey(terr, name)
    const sheetsTo = Math.floor(Math.max(...months[0]) / 100)
    const facts = { terr, territory_id, account_id, segment, manufacturer, dealer_group, sheetsTo }
    return purchaseRows(addDealer({ key, name, ...facts }), months)
  })
}

/** What dealers sold. Those who only did that are known from now on, and a store's documents may belong to one of them. */
export function takeSales(sellers: Seller[], reportAs: Map<string, string>): void {
  page.SALES = salesRows(sellers, reportAs)
  mergeLive([])
  for (const [terr, territory_id, name, account_id] of sellers) {
    const key = dealerKey(terr, name)
    const facts = { terr, territory_id, account_id, segment: null, manufacturer: null, dealer_group: null }
    if (!page.DEALERS.has(key)) addDealer({ key, name, ...facts })
  }
  mergeLive(page.LIVE.stores)
}
