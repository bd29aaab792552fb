// Draws one account's page, all of it from the same reading of its figures.
import { $, draw, html } from '../../theme/index.ts'
import { showNewest } from '../cards/sales.ts'
import { statsHtml } from '../figures.ts'
import type { Account } from '../state.ts'
import { documentsCard, machinesCard, monthsCard } from './papers.ts'
import type { Figures } from './read.ts'
import { salesCard } from './sales.ts'
import { soldCard } from './sold-card.ts'
import { accountStats } from './tiles.ts'
import { soldParts } from './sold.ts'

export function drawAccount(account: Account, found: Figures): void {
  const parts = soldParts(found.lines, found.prices)
  draw($('tiles'), statsHtml(accountStats(found, parts)))
  draw(
    $('account'),
    html`${salesCard(found)}${soldCard(found, parts)}${documentsCard(account, found)}${monthsCard(found)}${machinesCard(found)}`,
  )
  showNewest($('account'))
  pointToHistory(found)
}

/** Links to the account's history. The old runsheets may have the account under several names or territories: the link leads to the latest. */
function pointToHistory({ months }: Figures): void {
  /** The latest month that the old runsheets have for the account. */
  const last = months.toSorted((a, b) => b.year - a.year || b.month - a.month)[0]
  $('toHistory').hidden = !last
  if (!last) return
  const code = last.territory_code ?? ''
  const query = new URLSearchParams({ c: code, d: `${code}|${last.dealer_name}` })
  $<HTMLAnchorElement>('toHistory').href = `history.html?${query}`
}
