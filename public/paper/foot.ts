// Draws what is below the lines of a document: its totals, and what was paid.
import { html, type Markup } from '../theme/index.ts'
import type { PaperDocument, PaperLine } from './document.ts'
import type { SheetKind } from './sheet-kinds.ts'
import { figure, rnpMoney, rnpPayWord } from './words.ts'

const row = (label: string, amount: number) =>
  html`<tr><td class="lbl">${label}:</td><td class="num">${rnpMoney(amount)}</td></tr>`

/** The words beside the totals before tax and after it. */
const totalLabels = { invoice: ['Net Invoice', 'Invoice Total'], credit: ['Net Credit', 'Credit Total'] } as const

/** The totals of a document; false where no prices are printed. */
export function moneyFoot(inv: PaperDocument, lines: PaperLine[], { name, isPriced, sign }: SheetKind): Markup | false {
  // A machine that comes back is not billed.
  if (!isPriced || name === 'return') return false
  /** The sum of all lines, before tax. */
  const net = lines.reduce((sum, { amount }) => sum + figure(amount), 0) * sign
  return html`<table class="foot"><tbody>${
    name === 'invoice' || name === 'credit' ? billTotals(inv, net, name) : row('Total value of equipment', net)
  }</tbody></table>`
}

function billTotals(inv: PaperDocument, net: number, name: keyof typeof totalLabels): Markup {
  const tax = figure(inv.tax_amount)
  /** The words beside the total before tax, and beside the one after it. */
  const [before, after] = totalLabels[name]
  return html`${row(before, net)}${row('Sales Tax', tax)}${row(after, net + tax)}${name === 'invoice' && rnpPaidRows(inv, net + tax)}`
}

/** What was paid, and the balance that is due. Nothing shows if payments weren't read, or if a store on terms hasn't paid. */
function rnpPaidRows({ payments, pay_method }: PaperDocument, total: number): Markup | false {
  if (!payments || (!payments.length && (!pay_method || pay_method === 'net30'))) return false
  const paid = payments.reduce((sum, { amount }) => sum + figure(amount), 0)
  return html`${
    payments.length
      ? payments.map(({ method, reference, amount }) =>
          row(`Paid by ${rnpPayWord(method, reference)}`, -figure(amount)),
        )
      : row(`Paid by ${rnpPayWord(pay_method!)}`, 0)
  }
    <tr class="due"><td class="lbl">Balance Due:</td><td class="num"><b>${rnpMoney(total - paid)}</b></td></tr>`
}
