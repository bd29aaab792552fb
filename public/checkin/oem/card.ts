// The check-in sheet's card of OEM slips: documents for parts that the manufacturer bills. They are listed apart from the sales.
import { counted, html, type Markup } from '../../theme/index.ts'
import { wireSheetCard } from '../cards.ts'
import { dateCell, docLink } from '../cells.ts'
import { money, qtyTxt, usDate } from '../figures.ts'
import { noneWords, type PeriodReading } from '../period/reading.ts'
import { page } from '../state.ts'
import { nameOnSheet, pWord } from '../words.ts'
import { oemRows, type OemRow, type Slips } from './rows.ts'

export const valueHint = html`<b>Value is priced from the catalogue</b> — an OEM slip carries no prices, because the manufacturer bills these parts.
  It is not part of the sales total above.`

/** How many parts of a slip have no price. `blind`: these parts. */
const unpricedHtml = (blind: string[]) =>
  blind.length > 0 && html` <span class="gold nowrap" title="${blind.join(', ')}">${blind.length} unpriced</span>`

const rowHtml = (row: OemRow) => html`<tr>
  <td>${dateCell(row)}</td>
  <td>${row.acct}</td>
  <td class="below">${docLink(row, page.TERR!.id)}${unpricedHtml(row.blind)}</td>
  <td class="n">${row.qty ? qtyTxt(row.qty) : '—'}</td>
  <td class="n">${row.val ? money(row.val) : '—'}</td>
  <td class="n below" data-label="Spiff collected">${!!row.inc && money(row.inc)}</td>
</tr>`

export const oemHeadings = html`<th class="n">Units</th><th class="n">Value</th><th class="n below">Spiff collected</th>`

function slipsHtml({ rows, qty, val, inc, blind, isHidden }: Slips): Markup {
  const accountCount = new Set(rows.map(({ account_id }) => account_id)).size
  return html`<div class="scroll"><table id="oemTbl" class="stacks" data-nosort>
      <thead><tr><th>Date</th><th>Account</th><th class="below">Document</th>${oemHeadings}</tr></thead>
      <tbody>${rows.map(rowHtml)}</tbody>
      <tfoot><tr>
        <td colspan="3">OEM total</td><td class="n">${qtyTxt(qty)}</td><td class="n">${isHidden ? '—' : money(val)}</td><td class="n below" data-label="Spiff collected">${money(inc)}</td>
      </tr></tfoot>
    </table></div>
    <p class="muted">${counted(rows.length, 'slip')} to ${counted(accountCount, 'account')}. ${valueHint}</p>
    ${
      isHidden &&
      html`<p class="gold">Their value is not known here: your territory does not carry the price list of every account. The office sees it.</p>`
    }
    ${
      blind.length > 0 &&
      html`<p class="gold">${counted(blind.length, 'line')} could not be priced and ${blind.length === 1 ? 'is' : 'are'}
      not in that total: ${[...new Set(blind)].join(', ')} — the part is not on the account's price list.</p>`
    }`
}

function oemCard(data: PeriodReading, week: string): Markup {
  const slips = oemRows(data, page.ACCTS)
  // “week” or “period”.
  const span = pWord(page.PER!)
  return html`<h2>OEM check-in</h2>
    <p class="sub">${nameOnSheet(page)} · Route ${page.TERR!.name} · ${span} ending ${usDate(week)} · delivery invoices for parts the
      manufacturer bills.</p>
    <span data-print1="The OEM check-in on its own" hidden></span>
    ${
      slips.rows.length
        ? slipsHtml(slips)
        : html`<p class="muted">${noneWords(data.unread, ['allInv'], `No OEM delivery invoices completed this ${span}.`)}</p>`
    }`
}

export const wireOem = (): void => wireSheetCard('oemCard', oemCard)
