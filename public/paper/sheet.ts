// Draws every kind of document but the receipt, from top to bottom.
import { rnToday } from '../session/index.ts'
import { html, type Markup } from '../theme/index.ts'
import type { PaperDocument, PaperLine, PaperOptions } from './document.ts'
import { isEquipment, sheetKindOf, type SheetKind } from './sheet-kinds.ts'
import { moneyFoot } from './foot.ts'
import { cityLine, framed, mono, party, type Head, type Letterhead } from './letterhead.ts'
import { linesTable } from './lines.ts'
import { signBlock } from './sign.ts'
import { terms } from './terms.ts'
import { rnpDate } from './words.ts'

export function sheet(inv: PaperDocument, lines: PaperLine[], dist: Letterhead, opts: PaperOptions): Markup {
  const kind = sheetKindOf(inv, opts)
  const smallPrint = terms(inv, kind, dist, opts)
  const sign = kind.name !== 'order' && signBlock(inv, kind, dist)
  /** How the document is named at the top of its further sheets. */
  const name = [inv.document_no || rnpDate(rnPaperDate(inv)), inv.bill_to_name, 'continued'].filter(Boolean)
  return framed(
    {
      title: kind.title,
      supplier:
        inv.kind === 'oem' && !!dist.supplier_no && html`<div class="supplier">SUPPLIER # ${dist.supplier_no}</div>`,
      fields: fieldsOf(inv, kind, opts),
      parties: partiesOf(inv, kind),
    },
    dist,
    html`
    ${linesTable(lines, kind, html`<b>${kind.title}</b> ${name.join(' · ')}`)}
    ${moneyFoot(inv, lines, kind)}
    ${inv.notes && kind.name !== 'order' && html`<div class="notes"><b>Notes:</b> ${inv.notes}</div>`}
    ${isEquipment(kind) ? [smallPrint, sign] : [sign, smallPrint]}`,
  )
}

/** The date on the paper. For a delivery that isn't handed over yet it is today, because the handover will write its own day onto the document. */
export const rnPaperDate = ({ status, delivered_at, voided_at, doc_date }: PaperDocument): string =>
  status === 'ordered' && !delivered_at && !voided_at ? rnToday() : (doc_date ?? '')

function fieldsOf(inv: PaperDocument, { name }: SheetKind, { order }: PaperOptions): Head['fields'] {
  const day = rnpDate(rnPaperDate(inv))
  const customer = mono(inv.customer_no, 'not recorded')
  switch (name) {
    case 'agreement':
      return [
        ['Agreement Date', day],
        ['Account No', customer],
      ]
    case 'return':
      return [
        ['Collected', day],
        ['Account No', customer],
      ]
    case 'order':
      return [
        ['Ordered', day],
        ['Customer No', customer],
        ['Salesperson', order?.rep || inv.salesperson],
      ]
    default:
      return [
        ['Document No', mono(inv.document_no, 'not yet assigned')],
        ['Document Date', day],
        ['Customer No', customer],
        ['Customer PO No', inv.customer_po],
        ['Salesperson', inv.salesperson],
      ]
  }
}

/** The blocks with names and addresses: who pays, and who gets the goods. */
function partiesOf(inv: PaperDocument, kind: SheetKind): Markup[] {
  /** The name and address of the store that is billed, line by line. */
  const payer = [
    inv.bill_to_name,
    inv.bill_to_address,
    cityLine(inv.bill_to_city, inv.bill_to_state, inv.bill_to_postal_code),
  ]
  // An agreement or return names one party only: the store that signs for the machines.
  if (isEquipment(kind)) return [party(kind.name === 'agreement' ? 'Equipment placed with' : 'Collected from', payer)]
  const store = [
    inv.ship_to_name,
    inv.ship_to_address,
    inv.ship_to_ref,
    cityLine(inv.ship_to_city, inv.ship_to_state, inv.ship_to_postal_code),
  ]
  return [party('Sold To', payer), party('Ship To', store)]
}
