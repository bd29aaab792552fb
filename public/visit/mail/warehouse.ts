// Emails the warehouse what a saved order will need on the rep's next load. Nothing is submitted for delivery, and the call stays open.
import { isLive } from '../../data/index.ts'
import { boxOf, client, tell, withButtonOff } from '../../page/index.ts'
import { rnPaperHtml, rnPaperPdf, rnPdfName } from '../../paper/index.ts'
import {
  addressesIn,
  mailText,
  noWarehouseMail,
  orderInText,
  ownName,
  rnMailDialog,
  tidy,
  usDay,
} from '../../session/index.ts'
import { $, capital, counted } from '../../theme/index.ts'
import { distReads } from '../held/paper.ts'
import { customerNo, docLineOf, type DocLine, type Settings } from '../paper/build.ts'
import { paperInputs } from '../paper/inputs.ts'
import { arrivedFor } from '../requests/arrivals.ts'
import { persist } from '../save/persist.ts'
import { page } from '../state.ts'
import { backToSheet, openSummary, savedWords } from '../summary/open.ts'

/** A page of the order that is attached to the e-mail. OEM parts have a page of their own. */
interface OrderPage {
  kind: 'product' | 'oem'
  /** What the e-mail calls this page of the order. */
  name: string
  /** What stands above the printed order. */
  heading: string
  lines: DocLine[]
}

const pagesOf = (lines: DocLine[]): OrderPage[] =>
  [
    { kind: 'product' as const, name: 'order', heading: 'ORDER FOR A LOAD', lines: lines.filter(({ oem }) => !oem) },
    { kind: 'oem' as const, name: 'OEM order', heading: 'OEM ORDER FOR A LOAD', lines: lines.filter(({ oem }) => oem) },
  ].filter(one => one.lines.length)

/** The head of the printed order. It names the store itself as the payer, too, because nobody is billed by it. `st`: the store's settings. */
function headOf(kind: string, st: Settings | null) {
  const place = { address: st?.address, city: st?.city, state: st?.state, postal_code: st?.postal_code }
  // The store's address, in the fields for the payer and in those for the delivery.
  const [bill, ship] = ['bill_to', 'ship_to'].map(to =>
    Object.fromEntries(Object.entries(place).map(([part, value]) => [`${to}_${part}`, value])),
  )
  return {
    kind,
    status: 'draft',
    doc_date: page.VISIT!.visit_date,
    customer_no: customerNo(kind, st),
    bill_to_name: page.ACCOUNT!.name,
    ship_to_name: page.ACCOUNT!.name,
    ...bill,
    ...ship,
  }
}

/** Writes the e-mail about the saved order, and opens it in a dialog. */
async function composeMail(): Promise<void> {
  const [account, visit] = [page.ACCOUNT!, page.VISIT!]
  const linesAnswer = await client.from('rn_visit_lines').select('*').eq('visit_id', visit.id!).order('sort')
  if (linesAnswer.error || !isLive(linesAnswer))
    return tell('sumMsg', `Saved, but the order could not be read back: ${linesAnswer.error?.message ?? 'no signal'}`)
  const wanted = linesAnswer.data.filter(({ ordered }) => Number(ordered) > 0)
  if (!wanted.length)
    return tell('sumMsg', 'Saved. Nothing is ordered on this call, so there is nothing to send the warehouse.', 'ok')
  const [inputs, letterhead] = await Promise.all([paperInputs(account, wanted), distReads()])
  // Whether a line orders a part that no van carries, and that hasn't arrived.
  const isAwaited = (line: (typeof wanted)[number]) =>
    !!inputs.prodBy.get(line.product_id ?? '')?.special_order && !arrivedFor(line)
  const [toPull, notIncluded] = [wanted.filter(line => !isAwaited(line)), wanted.filter(isAwaited)]
  if (!toPull.length) {
    return tell(
      'sumMsg',
      'Saved. Only special orders are on this call — those go to the distributor as requests, not to the warehouse to pull.',
      'ok',
    )
  }
  const pages = pagesOf(toPull.map((line, i) => docLineOf(line, i, inputs)))
  const who = page.TERR?.name ? `territory ${page.TERR.name}` : 'the rep'
  const units = toPull.reduce((sum, { ordered }) => sum + Number(ordered), 0)
  const size = `${tidy(units)} ${units === 1 ? 'unit' : 'units'} on ${counted(toPull.length, 'line')}`
  // What stands on the printed order.
  const note =
    `Saved for ${who}'s next load. It will be on the load ticket when the load is built and leaves the building on that load; it is invoiced when ` +
    'it is handed over. Pull and stage it ahead if you can.'
  // The text of the e-mail, with `order` in its middle.
  const text = (...order: string[]) =>
    mailText(
      `Order for ${account.name} — saved for my next load, not a delivery.`,
      capital([who, `from ${ownName(page.ME!)}`, usDay(visit.visit_date)].filter(Boolean).join(' · ')),
      '',
      ...order,
      'This is so you know what is coming and can pull it ahead. It will be on my load ticket when I build the load; nothing here is on the delivery queue.',
      ...(notIncluded.length
        ? [
            `Not included (special order, requested from the distributor): ${notIncluded.map(({ part_no }) => part_no).join(', ')}.`,
          ]
        : []),
      '',
      'Thanks,',
      ownName(page.ME!),
    )
  const orderText = orderInText(
    pages.map(({ name, lines }) => ({
      heading: pages.length > 1 ? capital(name) : '',
      lines: lines.map(line => ({ ...line, qty: tidy(line.qty) })),
    })),
  )
  const file = rnPdfName(`Order for a load - ${account.name} - ${visit.visit_date}`)
  rnMailDialog({
    title: 'Email this order to the warehouse',
    sub: 'Saved, not submitted: it stays an order for your next load. Opens in your own mail program; nothing is sent from here.',
    to: addressesIn(letterhead.warehouse_email),
    none: noWarehouseMail(page.ME?.role),
    subject: `Order for a load — ${account.name} — ${who}`,
    body: text(`Attached: ${pages.map(({ name }) => `the ${name}`).join(' and ')} — ${size}.`),
    bodyPlain: text(`${size}:`, orderText, ''),
    attach: {
      name: file,
      make: () =>
        rnPaperPdf(
          pages.map(({ kind, heading, lines }) =>
            rnPaperHtml(headOf(kind, inputs.st), lines, letterhead, {
              order: { heading, note, rep: page.SALESPERSON ?? ownName(page.ME!) },
            }),
          ),
          file,
        ),
    },
  })
  tell('sumMsg', savedWords(), 'ok')
}

async function emailWarehouseOrder(): Promise<void> {
  if (!boxOf('visitDate').value) {
    backToSheet()
    return tell('sheetMsg', 'A date of call is needed before this can be sent to the warehouse.')
  }
  const visit = page.VISIT
  // No e-mail is written about a call that is held on this device: it can't be on the load ticket yet.
  const saved = await persist('open', 'sumMsg')
  if (!saved || saved.isHeld || page.VISIT !== visit) return
  await openSummary()
  if (page.VISIT === visit) await composeMail()
}

export const wireLoadMail = (): void =>
  $('sumWh').addEventListener('click', () => void withButtonOff('sumWh', null, emailWarehouseOrder))
