// Makes a call's paper without signal. It is held on the device, and sent after the call's held save. Refused where the call may have other paper.
import { rnOutbox, rnUnansweredPaper, type CallLine, type HeldVisit } from '../../data/index.ts'
import { tell } from '../../page/index.ts'
import { rnPayMethodOf, toCents } from '../../session/index.ts'
import { counted } from '../../theme/index.ts'
import { keyOf } from '../catalogue.ts'
import { heldInvoiceFor, heldVisitJob, loadHeld } from '../held/jobs.ts'
import { orderSnap } from '../held/order.ts'
import { openHeldDocs } from '../held/screen.ts'
import { quantityProblem, type PaperInputs, type Settings } from '../paper/build.ts'
import { isIndependent, paperInputs } from '../paper/inputs.ts'
import { docNamed, unitsHandedOverByOther } from '../paper/status.ts'
import { loadAccountPricing } from '../pricing.ts'
import { isAwaited } from '../requests/arrivals.ts'
import { persist } from '../save/persist.ts'
import { page, type Line, type Visit } from '../state.ts'
import { alreadyTold, refuse, stopIfLeft, type Outcome } from './outcome.ts'
import { paperMaker } from './papers.ts'
import { resolveShort } from './short.ts'
import { otherNote } from './specials.ts'

/** If the call has documents held on this device, opens them and stops: no second set is made. */
export async function stopAtHeld(visit: Visit): Promise<void> {
  await loadHeld()
  stopIfLeft(visit)
  if (!heldInvoiceFor(visit.id)) return
  await openHeldDocs('This call already has documents held on this device.')
  throw alreadyTold()
}

/** The call's held save. Refuses where the call has paper on the server, or may have some that this device doesn't know. */
function heldCount(visit: string | null): HeldVisit {
  const heldSave = heldVisitJob(visit)
  if (!heldSave)
    throw refuse('The count is not held on this device, so there is nothing to invoice from yet. Save it first.')
  if (page.PAPER.length)
    throw refuse(
      `No signal. What was already raised on this call can only be signed or changed with signal: ${page.PAPER.map(docNamed).join(', ')}. ` +
        'The count is saved here.',
    )
  if (page.PAPER_LIVE_EMPTY || page.BORN_HERE || heldSave.payload.born) return heldSave
  throw refuse(
    'No signal, and this call was opened from the copy on this device, so it cannot be checked for paper already raised on it. ' +
      'The count is saved here — invoice it when the signal returns.',
  )
}

/** What the paper is made from, read from the device's copy. Prices that the copy lacks are taken from the page. */
async function offlineInputs(lines: CallLine[]): Promise<PaperInputs & { st: Settings }> {
  const inputs = await paperInputs(page.ACCOUNT!, lines)
  const unpriced = lines.filter(({ part_no }) => !inputs.priceBy.has(keyOf(part_no)))
  if (unpriced.length) await loadAccountPricing(page.ACCOUNT!.id)
  for (const { part_no } of unpriced) {
    const price = page.SUMPRICE.get(keyOf(part_no))
    if (price) {
      inputs.priceBy.set(keyOf(part_no), {
        part_no,
        container_cost: price.cost,
        incentive_per_container: toCents(price.gross - price.cost),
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

/** How the store pays when it signs. Null if it gets a bill to pay later; blank if nobody knows before, as with independent stores. */
const payOf = (settings: Settings): string | null => {
  if (isIndependent(settings)) return ''
  const way = settings.terms?.trim().toUpperCase() === 'COD' ? 'check' : rnPayMethodOf(settings)
  return way === 'net30' ? null : way
}

/**
 * What the documents are made with. If they were sent and no answer came, the same `paperOf` makes them again for the device: they then have the ids
 * of those that the server may have.
 */
interface PaperSource {
  inputs: PaperInputs
  paperOf: ReturnType<typeof paperMaker>
}

/** Whether a line orders a part that no van carries, and neither the van nor the warehouse has enough of it: requesting the rest needs signal. */
const needsRequest = (line: Line): boolean =>
  isAwaited(line, false) && unitsHandedOverByOther(line, false) < line.ordered!

/**
 * Checks the order, asks the rep about parts that the van lacks, and reads what the paper is made from. `ordered`: the lines with a quantity, also
 * those whose goods come back.
 */
async function prepare(ordered: Line[]): Promise<PaperSource> {
  if (!ordered.length) throw refuse('Nothing was ordered or returned on this call, so there is nothing to invoice.')
  // Special orders are left out, unless some of them have arrived and the rep has them.
  const lines = ordered.filter(line => !isAwaited(line, false))
  if (!lines.length) {
    throw refuse(
      ordered.every(needsRequest)
        ? 'Only special orders are on this call, and requesting them needs signal. They are saved here.'
        : `Only special orders are on this call, and none is on your van.${otherNote(ordered, false)} Getting them needs signal. They are saved here.`,
    )
  }
  // Lost sales change the order, so the call is saved again. Another tab may have sold parts from the van meanwhile, so the van is checked again
  // after each save. `accepted`: the part numbers that the rep bills although the van lacks some units.
  const accepted = new Set<string>()
  for (;;) {
    const settled = await resolveShort(lines, ({ part_no }) => accepted.has(part_no))
    for (const part_no of settled.accepted) accepted.add(part_no)
    if (!settled.lost.length) break
    if (!(await persist('open', 'sheetMsg', { noReload: true })))
      throw refuse('The lost sales could not be saved, so nothing was raised.')
  }
  const billable = lines.filter(line => line.ordered).map(line => ({ ...line, id: line.id! }))
  const inputs = await offlineInputs(billable)
  const mistyped = quantityProblem(billable, inputs)
  if (mistyped) throw refuse(mistyped)
  const returnedOem = billable
    .filter(({ ordered: qty, product_id }) => qty! < 0 && inputs.prodBy.get(product_id ?? '')?.oem)
    .map(({ part_no }) => part_no)
  if (returnedOem.length)
    throw refuse(
      `${returnedOem.join(', ')}: OEM product is billed by the manufacturer, so it cannot go on a credit memo. Set it to 0 here.`,
    )
  return { inputs, paperOf: paperMaker({ inputs, forDelivery: false }) }
}

/** Makes the call's documents and holds them on the device. `sent`: what they were made with before, if they were sent and no answer came. */
async function holdPaper(sent?: PaperSource): Promise<Outcome> {
  const { ACCOUNT: account, VISIT: visit, LINES: lines } = page
  await stopAtHeld(visit!)
  heldCount(visit!.id)
  // The lines with a quantity, also those whose goods come back.
  const ordered = lines.filter(line => line.ordered)
  const { inputs, paperOf } = sent ?? (await prepare(ordered))
  stopIfLeft(visit!)
  // Documents refer to the lines of the held save, so they are made from those.
  const docs = paperOf(heldCount(visit!.id).payload)
  if (!docs.length) throw refuse('Nothing to invoice.')
  // Undefined if the device could not keep the documents.
  const kept = await rnOutbox.add(
    'invoice',
    {
      account: account!.name,
      account_id: account!.id,
      visit_date: visit!.visit_date,
      docs: docs.length,
      visit_id: visit!.id!,
    },
    {
      account_id: account!.id,
      visitId: visit!.id!,
      orderSnap: orderSnap(lines),
      pay: inputs.st && payOf(inputs.st),
      seal: page.VAN_SEAL,
      docs,
    },
  )
  if (!kept) throw refuse('This device could not keep the documents, so none were made. The count is saved here.')
  await loadHeld()
  stopIfLeft(visit!)
  await openHeldDocs()
  const unrequested = ordered.filter(needsRequest).map(({ part_no }) => part_no)
  // How many lines have no price.
  const unpriced = docs
    .flatMap(doc => doc.lines)
    .filter(({ oem, qty, unit_price }) => !oem && qty > 0 && unit_price === null).length
  tell(
    'heldDocMsg',
    [
      `No signal — made ${counted(docs.length, 'document')} on this device. Sign and submit them here.`,
      unrequested.length && `Special orders left off (they need signal to request): ${unrequested.join(', ')}.`,
      otherNote(ordered, false).trim(),
      unpriced &&
        `${unpriced} ${unpriced === 1 ? 'line has' : 'lines have'} no price on this device: the store's price list needs signal.`,
    ]
      .filter(Boolean)
      .join(' '),
    'ok',
  )
  return { message: 'Made on this device — see the held documents.', isGood: true }
}

/** Makes the call's paper on the device, after a save that could only be held there. A delivery is refused: the warehouse has to receive it. */
export async function raiseOffline(forDelivery: boolean, sent?: PaperSource): Promise<Outcome> {
  if ((forDelivery || !sent) && rnUnansweredPaper.has(page.VISIT!.id!)) {
    throw refuse(
      'No signal, and an earlier try on this call got no answer: its documents may exist already, and the warehouse may have them. ' +
        'The count is saved here — press again when the signal returns.',
    )
  }
  if (!forDelivery) return holdPaper(sent)
  throw refuse(
    'No signal: press Submit for delivery again when it returns. The order is saved on this device. To sign for it now, use Invoice.',
  )
}
