// The link from a dealer to the page of its account. There is none for people of a store, nor for a dealer that was matched with no account.
import { html, type Markup } from '../theme/index.ts'
import { hereUrl } from './address.ts'
import { page, type Dealer } from './state.ts'

export function accountUrl(dealer: Dealer | undefined): string | null {
  if (!dealer?.account_id || page.VIEW === 'store' || page.VIEW === 'stores') return null
  const query = new URLSearchParams({ t: dealer.territory_id ?? '', a: dealer.account_id, from: hereUrl() })
  return `accounts.html?${query.toString()}`
}

export function accountLink(dealer: Dealer | undefined): Markup | null {
  const url = accountUrl(dealer)
  return url
    ? html` <a class="out" href="${url}" title="Open this account's own page"><span>account</span> ↗</a>`
    : null
}
