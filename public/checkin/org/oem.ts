// The card of OEM slips of all territories, with a row for each territory that has ever had any.
import { scopeWords } from '../../page/index.ts'
import { $, counted, draw, html, type Markup } from '../../theme/index.ts'
import { totalCells } from '../cells.ts'
import { money, qtyTxt, totOf } from '../figures.ts'
import { oemHeadings, valueHint } from '../oem/card.ts'
import { oemRows } from '../oem/rows.ts'
import { compare } from '../period/order.ts'
import { noneWords } from '../period/reading.ts'
import { page, whenChanged, type OrgEntry } from '../state.ts'
import { terrLink, totalsLabel } from './cells.ts'

/** The sums of a territory's OEM slips. `names`: the stores that got them; `blind`: how many lines have no price. */
function slipsOf(entry: OrgEntry) {
  const { rows, qty, val, inc, blind, isHidden } = oemRows(entry.d, page.ACCTS)
  const names = [...new Set(rows.map(({ acct }) => acct))].sort(compare)
  const known = { qty, inc, val: isHidden ? 0 : val, blind: blind.length, isHidden }
  return { entry, names, accounts: names.length, slips: rows.length, ...known }
}

const countCell = (n: number) => html`<td class="n${!n && ' muted'}">${n}</td>`

const rowHtml = ({ entry, names, accounts, slips, qty, val, inc }: ReturnType<typeof slipsOf>) => html`<tr>
  <td>${terrLink(entry)}</td>
  ${countCell(accounts)}
  ${countCell(slips)}
  <td class="n">${qty ? qtyTxt(qty) : '—'}</td>
  <td class="n">${val ? money(val) : '—'}</td>
  <td class="n">${!!inc && money(inc)}</td>
  <td>${names.length ? names.join(', ') : html`<span class="muted">${noneWords(page.UNREAD, ['allInv'], 'none this period')}</span>`}</td>
</tr>`

function tableHtml(entries: OrgEntry[]): Markup {
  const slipRows = entries.map(slipsOf)
  // How many lines of the OEM slips have no price.
  const blind = totOf(slipRows, 'blind')
  return html`<div class="scroll"><table id="orgOem">
      <thead><tr><th>Territory</th><th class="n">Accounts</th><th class="n">Slips</th>${oemHeadings}<th>Which</th></tr></thead>
      <tbody>${slipRows.map(rowHtml)}</tbody>
      <tfoot><tr>
        <td>${totalsLabel()}</td>
        <td class="n">${totOf(slipRows, 'accounts')}</td>
        <td class="n">${totOf(slipRows, 'slips')}</td>
        <td class="n">${qtyTxt(totOf(slipRows, 'qty'))}</td>
        ${totalCells(slipRows, 'val', 'inc')}
        <td></td>
      </tr></tfoot>
    </table></div>
    <p class="muted">${valueHint}${
      blind > 0 &&
      html` <span class="gold">${counted(blind, 'line')} could not be priced and
      ${blind === 1 ? 'is' : 'are'} not in it.</span>`
    }${
      slipRows.some(({ isHidden }) => isHidden) &&
      html` <span class="gold">A dash means that the value is not known here. It is not in the total.</span>`
    }</p>`
}

function orgOemCard(entries: OrgEntry[]): Markup {
  const oemEntries = entries.filter(({ doesOem }) => doesOem)
  // How many territories with stores have never had an OEM slip.
  const unlisted = page.UNREAD.includes('oemEver')
    ? 0
    : entries.filter(({ ids, doesOem }) => ids.size && !doesOem).length
  return html`<h2>OEM check-in — ${scopeWords(page)}</h2>
    <p class="sub">Accounts we wrote delivery invoices for.${
      oemEntries.length > 0 &&
      unlisted > 0 &&
      ` ${counted(unlisted, 'territory writes', 'territories write')} no OEM at all and ${unlisted === 1 ? 'is' : 'are'} not listed.`
    }</p>
    ${
      oemEntries.length
        ? tableHtml(oemEntries)
        : html`<p class="muted">${noneWords(page.UNREAD, ['oemEver'], 'No territory has written an OEM delivery invoice yet.')}</p>`
    }`
}

export const wireOrgOem = (): void =>
  whenChanged(['org'], () => draw($('oemCard'), html`${page.ORGDATA && orgOemCard(page.ORGDATA)}`))
