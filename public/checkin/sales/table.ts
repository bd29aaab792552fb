// The rows of what was sold, for a territory's sheet and for the list of all territories.
import { html, type Markup } from '../../theme/index.ts'
import { dateCell, docLink, paidCell, soldCells, soldHeadings, soldTotals } from '../cells.ts'
import type { Sales, SalesRow } from './rows.ts'

/** The head and the body of a table of sales. */
export function salesRowsHtml({ rows, paidBy, paidOem }: Sales, territory: string | null): Markup {
  // The ids of the stores that have a row already.
  const alreadyShown = new Set<string>()
  const rowHtml = (row: SalesRow) => {
    const { account_id, acct, docs, pay } = row
    // Incentive is paid to a store's people, and not for a single call, so only the store's first row shows it.
    const isFirst = !alreadyShown.has(account_id)
    alreadyShown.add(account_id)
    return html`<tr>
      <td>${dateCell(row)}</td>
      <td>${acct}</td>
      <td class="below">${docs.map((doc, i) => html`${i > 0 && ', '}${docLink(doc, territory)}`)}</td>
      ${docs.length ? soldTotals([row]) : soldCells(row)}
      ${isFirst ? paidCell(paidBy.get(account_id), paidOem.get(account_id)) : paidCell()}
      <td class="below">${pay}</td>
    </tr>`
  }
  return html`<thead><tr><th>Date</th><th>Account</th><th class="below">Document</th>${soldHeadings}<th class="below">Payment</th></tr></thead>
    <tbody>${rows.map(rowHtml)}</tbody>`
}
