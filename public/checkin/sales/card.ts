// The check-in sheet's card of sales, call by call, and the list of documents to print with the sheet.
import { counted, html, type Markup } from '../../theme/index.ts'
import { wireSheetCard } from '../cards.ts'
import { paidCell, soldTotals } from '../cells.ts'
import { money, sum, usDate } from '../figures.ts'
import { oemRows } from '../oem/rows.ts'
import { noneWords, type PeriodReading, type Unread } from '../period/reading.ts'
import { page } from '../state.ts'
import { pWord } from '../words.ts'
import { salesRows, type Sales } from './rows.ts'
import { salesRowsHtml } from './table.ts'

/** If one of these could not be read in full, a call may seem to have sold nothing. */
const rowSources: Unread[] = ['allInv', 'lines', 'visits', 'spiff']

/** The ids of all documents to print: those of the sales in their order, then the OEM slips in theirs. */
const packOf = (data: PeriodReading, { rows }: Sales): string[] =>
  [...rows.flatMap(({ docs }) => docs), ...oemRows(data, page.ACCTS).rows].map(({ id }) => id)

/** Says what was written off on throw-away accounts, and so is no sale. */
function thrownAwayHtml({ docs, calls, amt, net, by }: Sales['internal']): Markup | false {
  if (!docs && !calls) return false
  const is = docs === 1 ? 'is' : 'are'
  const entries = [...by].map(([name, own]) => `${name} ${money(own.amt)} (${money(own.net)} V&O)`).join(', ')
  return html` <span class="gold">${counted(docs, 'document')} (${money(amt)} invoiced, ${money(net)} V&amp;O) on the territory's own throw-away
    account${by.size !== 1 && 's'} — ${entries} — ${is} not sales and ${is} left out of every figure here.</span>`
}

const footHtml = ({ rows, paidShown, paidOemShown }: Sales) => html`<tfoot><tr>
  <td colspan="3">Totals</td>${soldTotals(rows)}${paidCell(paidShown, paidOemShown)}<td class="below"></td>
</tr></tfoot>`

/** Says how much incentive was paid to people of stores that have no row on the sales card. */
function unplacedHtml({ orphanPaid }: Sales, span: string): Markup | false {
  const names = orphanPaid.map(([account]) => page.ACCTS.get(account) ?? '(unknown)')
  return (
    names.length > 0 &&
    html`<p class="gold">${money(sum(orphanPaid.map(([, amount]) => amount)))} of spiff was paid to ${names.join(', ')},
    which ${names.length === 1 ? 'has' : 'have'} no call on this ${span} — not counted above.</p>`
  )
}

/** What the sales card says when it has no rows. */
function noneOf({ called }: Sales, week: string): string {
  const calls = called > 0 ? ` — ${called === 1 ? '1 call was' : `${called} calls were`} made` : ''
  return `Nothing invoiced and no incentive paid for the week ending ${usDate(week)}${calls}.`
}

/** The table of sales, with a sentence below it. `isWhole`: whether all that its rows are made from could be read. */
function listHtml(sales: Sales, span: string, isWhole: boolean): Markup {
  // `called`: how many calls there were. `quiet`: how many of them have no row.
  const { rows, called, quiet } = sales
  const accounts = new Set(rows.map(({ account_id }) => account_id)).size
  const others = `, out of ${counted(called, 'call')} made — the other ${quiet} had nothing billed and no incentive paid`
  return html`<div class="scroll"><table id="salesTbl" class="stacks" data-nosort>${salesRowsHtml(sales, page.TERR!.id)}${footHtml(sales)}</table></div>
    <p class="muted">${counted(accounts, 'account')} with invoiced or incentive activity${isWhole && quiet > 0 && others}. A dash means the incentive was
      paid but nothing was invoiced on this ${span}.</p>`
}

function salesCard(data: PeriodReading, week: string): Markup {
  const sales = salesRows(data, page.ACCTS, page.INTERNAL)
  // `notCounted`: how many documents are neither completed nor void. `internal`: the sums of the throw-away accounts.
  const { rows, notCounted, internal } = sales
  // “week” or “period”.
  const span = pWord(page.PER!)
  const isWhole = !rowSources.some(what => data.unread.includes(what))
  const isSingle = notCounted === 1
  // On a turned-in sheet the sentence is in the past tense: the documents that it has left out may be signed by now.
  const [is, are] = data.isKept ? ['was', 'were'] : ['is', 'are']
  page.PACK = packOf(data, sales)
  return html`<h2>Sales this ${span}</h2>
    <p class="sub">Only completed invoices — signed and submitted.${
      notCounted > 0 &&
      html` <span class="gold">${counted(notCounted, 'other document')} on
      this ${span} ${isSingle ? is : are} not signed and submitted, so ${isSingle ? 'it is' : 'they are'} not counted here.</span>`
    }${thrownAwayHtml(internal)}</p>
    ${
      page.PACK.length > 0 &&
      html`<a id="packPrint" href="print-pack.html" target="_blank" hidden
      title="Every document in this list, one per page, as a single print job">Print all invoices</a>`
    }
    ${rows.length ? listHtml(sales, span, isWhole) : html`<p class="muted">${noneWords(data.unread, rowSources, noneOf(sales, week))}</p>`}
    ${isWhole && unplacedHtml(sales, span)}`
}

export const wireSales = (): void => wireSheetCard('salesCard', salesCard)
