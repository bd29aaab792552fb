// Makes a call's paper without signal, as jobs that wait behind its count. Only where nobody else can have made any.
import { rnOutbox, type HeldDocument, type HeldVisit } from '../../data/index.ts'
import { tell } from '../../page/index.ts'
import { rnCanonRow } from '../../session/index.ts'
import { counted } from '../../theme/index.ts'
import { keyOf } from '../catalogue.ts'
import { heldInvoiceFor, heldVisitJob, loadHeld } from '../list/held.ts'
import {
  customerNo,
  docGroupsOf,
  docHeadOf,
  docLineOf,
  mistypedIn,
  type Ordered,
  type PaperInputs,
  type Settings,
} from '../paper/build.ts'
import { paperInputs } from '../paper/inputs.ts'
import { loadAccountPricing } from '../pricing.ts'
import { ended, refuse, type Outcome } from '../raise/outcome.ts'
import { askShort, lostOf } from '../raise/short.ts'
import { isAwaited } from '../requests/known.ts'
import { persist } from '../save/persist.ts'
import { page, type Line } from '../state.ts'
import { shortLines } from '../summary/totals.ts'
import { orderSnap } from './order.ts'
import { openHeldDocs } from './screen.ts'

/** The count that is held, where paper may be made from it. */
function heldCount(visit: string | null): HeldVisit {
  const count = heldVisitJob(visit)
  if (!count)
    throw refuse('The count is not held on this device, so there is nothing to invoice from yet. Save it first.')
  if (page.PAPER_LIVE_EMPTY || page.BORN_HERE || count.payload.born) return count
  throw refuse(
    'No signal, and this call was opened from the copy on this device, so it cannot be checked for paper already raised on it. ' +
      'The count is saved here — invoice it when the signal returns.',
  )
}

/** Of what the van lacks the rep decides part by part; what is lost changes the count, which is saved once more. Answers whether it did. */
async function settleShort(lines: Line[], accepted: Set<string>): Promise<boolean> {
  const shorts = shortLines(lines).filter(({ part_no }) => !accepted.has(keyOf(part_no)))
  if (!shorts.length) return false
  const choices = await askShort(shorts)
  if (!choices) throw refuse('Not raised — nothing was written.')
  for (const [key, choice] of choices) if (choice === 'invoice') accepted.add(key)
  const lost = shorts.filter(({ part_no }) => choices.get(keyOf(part_no)) === 'lost')
  if (!lost.length) return false
  await loadAccountPricing(page.ACCOUNT!.id)
  for (const { part_no, by } of lost) {
    const line = page.LINES.find(one => keyOf(one.part_no) === keyOf(part_no))!
    Object.assign(line, lostOf(line, by), { edited: true })
  }
  if (!(await persist('open', 'sheetMsg', { noReload: true })))
    throw refuse('The lost sales could not be saved, so nothing was raised.')
  return true
}

/** The device's copy answers; what it lacks comes from what the page itself knows. */
async function offlineInputs(lines: Ordered[]): Promise<PaperInputs & { st: Settings }> {
  const inputs = await paperInputs(page.ACCOUNT!, lines)
  for (const { part_no, product_id } of lines) {
    const product = rnCanonRow(part_no)
    if (product && product_id && !inputs.prodBy.has(product_id))
      inputs.prodBy.set(product_id, { ...product, special_order: !!product.special_order })
  }
  if (!inputs.priceBy.size) {
    await loadAccountPricing(page.ACCOUNT!.id)
    for (const [key, { cost, gross }] of page.SUMPRICE) {
      inputs.priceBy.set(key, {
        part_no: key,
        container_cost: cost,
        incentive_per_container: Math.round((gross - cost) * 100) / 100,
      })
    }
  }
  const { st } = inputs
  if (st) return { ...inputs, st }
  throw refuse(
    "This account's own details — its account number and addresses — are not on this device yet, so its paper cannot be made with no signal. " +
      'The count is saved here. (Opening Visits while online keeps them ready.)',
  )
}

function documentsOf(lines: Ordered[], inputs: PaperInputs): HeldDocument[] {
  const head = docHeadOf(page.VISIT!, inputs)
  return docGroupsOf(
    lines.map((line, i) => docLineOf(line, i, inputs)),
    inputs,
  ).map(group => {
    const id = crypto.randomUUID()
    return {
      head: {
        ...head,
        id,
        ...(group.product_kind && { product_kind: group.product_kind }),
        kind: group.kind,
        customer_no: customerNo(group.kind, inputs.st),
      },
      lines: group.lines.map((line, sort) => ({ ...line, id: crypto.randomUUID(), invoice_id: id, sort })),
      ink: null,
      payment: null,
      submit: null,
    }
  })
}

const payOf = ({ terms, pay_method }: Settings): string | null =>
  terms?.trim().toUpperCase() === 'COD' ? 'check' : pay_method && pay_method !== 'net30' ? pay_method : null

async function make(accepted: Set<string>): Promise<Outcome> {
  const { ACCOUNT: account, VISIT: visit, LINES: sheet } = page
  await loadHeld()
  if (heldInvoiceFor(visit!.id)) {
    await openHeldDocs()
    throw ended('This call already has documents held on this device.')
  }
  const count = heldCount(visit!.id)
  const ordered = sheet.filter(line => line.ordered)
  if (!ordered.length) throw refuse('Nothing was ordered or returned on this call, so there is nothing to invoice.')
  const billable = ordered.filter(line => !isAwaited(line))
  if (!billable.length)
    throw refuse('Only special orders are on this call, and requesting them needs signal. They are saved here.')
  if (await settleShort(billable, accepted)) return make(accepted)

  // Paper points at the lines of the count that it waits behind.
  const ids = new Map(count.payload.rows.map(({ part_no, id }) => [keyOf(part_no), id]))
  const lines = billable.map(line => ({ ...line, id: ids.get(keyOf(line.part_no)) ?? line.id! }))
  const inputs = await offlineInputs(lines)
  const mistyped = mistypedIn(lines, inputs)
  if (mistyped) throw refuse(mistyped)
  const isBilledByMaker = lines
    .filter(({ ordered: qty, product_id }) => qty! < 0 && inputs.prodBy.get(product_id ?? '')?.oem)
    .map(({ part_no }) => part_no)
  if (isBilledByMaker.length)
    throw refuse(
      `${isBilledByMaker.join(', ')}: OEM product is billed by the manufacturer, so it cannot go on a credit memo. Set it to 0 here.`,
    )
  const docs = documentsOf(lines, inputs)
  if (!docs.length) throw refuse('Nothing to invoice.')
  const kept = await rnOutbox.add(
    'invoice',
    {
      account: account!.name,
      account_id: account!.id,
      visit_date: visit!.visit_date,
      docs: docs.length,
      visit_id: visit!.id!,
    },
    { account_id: account!.id, visitId: visit!.id!, orderSnap: orderSnap(sheet), pay: payOf(inputs.st), docs },
  )
  if (!kept) throw refuse('This device could not keep the documents, so none were made. The count is saved here.')
  await loadHeld()
  await openHeldDocs()
  const left = ordered.filter(isAwaited).map(({ part_no }) => part_no)
  const unpriced = docs
    .flatMap(doc => doc.lines)
    .filter(({ oem, qty, unit_price }) => !oem && qty > 0 && unit_price === null).length
  tell(
    'heldDocMsg',
    [
      `No signal — made ${counted(docs.length, 'document')} on this device. Sign and submit here; they send when the signal returns.`,
      left.length && `Special orders left off (they need signal to request): ${left.join(', ')}.`,
      unpriced && `${unpriced} ${unpriced === 1 ? 'line has' : 'lines have'} no price on this account.`,
    ]
      .filter(Boolean)
      .join(' '),
    'ok',
  )
  return { said: 'Made on this device — see the held documents.', isGood: true }
}

/** After a save that had to be held. */
export async function raiseOffline(forDelivery: boolean): Promise<Outcome> {
  if (!forDelivery) return make(new Set())
  throw refuse(
    'No signal: Submit for delivery has to reach the warehouse, so it waits for signal. The order is saved on this device. To sign for it now, use Invoice.',
  )
}
