// Emails the warehouse the order that it has to pull: everything of the call that goes out on one trip, without prices.
import { client, withButtonOff } from '../../page/index.ts'
import { rnPaperHtml, rnPaperPdf, rnPdfName } from '../../paper/index.ts'
import {
  addressesIn,
  mailText,
  noWarehouseMail,
  orderInText,
  ownName,
  rnDocTitle,
  rnMailDialog,
  rnToday,
  type OrderPage,
  usDate,
} from '../../session/index.ts'
import { $, capital, counted } from '../../theme/index.ts'
import { CHANGED } from '../doc/clear.ts'
import { readAgain, say } from '../doc/open.ts'
import { loadLetterhead } from '../letterhead.ts'
import { page, type Doc, type Line } from '../state.ts'
import { storeOf, thanks } from './words.ts'

/** Reads the documents of the call that are still to be delivered: the warehouse pulls them for one trip. */
function readTrip({ id, visit_id }: Doc) {
  const docs = client
    .from('rn_invoices')
    .select('*')
    .eq('status', 'ordered')
    .is('delivered_at', null)
    .neq('kind', 'credit')
    .order('created_at')
  return visit_id ? docs.eq('visit_id', visit_id) : docs.eq('id', id)
}

const collator = new Intl.Collator(undefined, { sensitivity: 'base' })

/** Each document as a page of the order, its lines sorted by part number. */
const orderPages = (docs: Doc[], lines: Line[]): OrderPage[] =>
  docs.map(doc => ({
    heading: rnDocTitle(doc),
    lines: lines
      .filter(({ invoice_id }) => invoice_id === doc.id)
      .sort((a, b) => collator.compare(a.part_no, b.part_no)),
  }))

async function emailWarehouse(doc: Doc): Promise<void> {
  /** The answer with all documents of the call that go out together with `doc`. */
  const trip = await readTrip(doc)
  if (trip.data && !trip.data.some(({ id }) => id === doc.id)) {
    await readAgain(doc)
    return say(CHANGED)
  }
  /** The documents that the mail is about: only `doc` if the others could not be read. */
  const docs = trip.data ?? [doc]
  const { data: lines, error } = await client
    .from('rn_invoice_lines')
    .select('*')
    .in(
      'invoice_id',
      docs.map(({ id }) => id),
    )
    .order('sort')
  if (error) return say(`Could not read the lines: ${error.message}`)
  // The settings are read again, because the warehouse's e-mail address may have been entered since the page was loaded.
  if (!page.DIST.warehouse_email) await loadLetterhead(page.ME!.distributor_id!)
  /** The store's name. */
  const store = storeOf(doc)
  /** For example "territory 12"; empty if its name isn't known. */
  const territory = page.TERR?.name ? `territory ${page.TERR.name}` : ''
  /** The numbers of the documents that the mail is about. */
  const numbers = docs.flatMap(({ document_no }) => document_no ?? [])
  /** The lines that the warehouse has to pull: those with a quantity above 0. */
  const linesToPull = lines.filter(({ qty }) => Number(qty) > 0)
  /** How much the warehouse has to pull, for example "14 units on 3 lines". */
  const sum = `${counted(
    linesToPull.reduce((units, { qty }) => units + Number(qty), 0),
    'unit',
  )} on ${counted(linesToPull.length, 'line')}`
  /** For example "territory 12 · submitted by Ann Lee · 1/9/2026". */
  const senderLine = [territory, `submitted by ${ownName(page.ME!)}`, usDate(rnToday())].filter(Boolean).join(' · ')
  /** Makes the text of the mail. `order`: what it says about the order itself. */
  const body = (order: string) =>
    mailText(
      `Delivery order for ${store}`,
      capital(senderLine),
      doc.customer_po ? `Customer PO: ${doc.customer_po}` : '',
      '',
      order,
      'It is also on the Warehouse screen in Fieldhand to pull and print.',
      '',
      ...thanks(),
    )
  /** The name of the attached PDF. */
  const name = rnPdfName(['Delivery order', store, numbers.join(' ')].filter(Boolean).join(' - '))
  rnMailDialog({
    title: 'Email this order to the warehouse',
    to: addressesIn(page.DIST.warehouse_email),
    none: noWarehouseMail(page.ME?.role),
    note: trip.error
      ? `The call's other documents could not be read, so this is ${rnDocTitle(doc)} alone: ${trip.error.message}`
      : undefined,
    subject: [`Delivery order — ${store}`, numbers.join(', '), territory].filter(Boolean).join(' — '),
    body: body(`Attached: ${docs.map(rnDocTitle).join(' and ')} — ${sum}.`),
    bodyPlain: body(`${sum}:\n${orderInText(orderPages(docs, linesToPull))}`),
    attach: {
      name,
      make: () =>
        rnPaperPdf(
          docs.map(one =>
            rnPaperHtml(
              one,
              lines.filter(({ invoice_id }) => invoice_id === one.id),
              page.DIST,
              { priceless: true },
            ),
          ),
          name,
        ),
    },
  })
}

export const wireWarehouse = (): void =>
  $('mailWh').addEventListener('click', () => void withButtonOff('mailWh', null, () => emailWarehouse(page.SHOWING!)))
