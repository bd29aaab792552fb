// Turns a call into its paper. The rep answers all questions first; then one request saves the call and makes the documents.
import { rnRaiseFinished, type Raise, type VisitJob } from '../../data/index.ts'
import { boxOf, client, tell } from '../../page/index.ts'
import { tidy } from '../../session/index.ts'
import { keyOf } from '../catalogue.ts'
import { offShelfWords } from '../lines.ts'
import { quantityProblem, type PaperInputs } from '../paper/build.ts'
import { paperInputs } from '../paper/inputs.ts'
import { loadPaper } from '../paper/load.ts'
import { toRaise, unbilledUnits, unitsHandedOverByOther } from '../paper/status.ts'
import { paperNoteOf } from '../paper/save-note.ts'
import { isAwaited } from '../requests/arrivals.ts'
import { loadRequests } from '../requests/load.ts'
import { persist } from '../save/persist.ts'
import { distributorOf, page, type Account, type Line, type Visit } from '../state.ts'
import type { Short } from '../summary/action.ts'
import { askToDeliver } from './deliver.ts'
import { raiseOffline, stopAtHeld } from './offline.ts'
import { openExisting } from './open.ts'
import { alreadyTold, isDeclined, refuse, stopIfLeft, Stopped, type Outcome } from './outcome.ts'
import { paperMaker } from './papers.ts'
import { confirmPrices } from './prices.ts'
import { resolveShort } from './short.ts'
import { otherNote, requestNote, requestsFor, withoutOthers } from './specials.ts'
import { decideOnExisting } from './existing.ts'
import { openedOutcome, outcomeOf } from './words.ts'

/** Why no paper is made for a call that a workbook brought. */
const importedWords =
  'This call came from an imported Runsheet, so it was already invoiced through MAS. Billing it here would charge the account twice. ' +
  'Its counts and orders are kept as history and still feed reporting.'

/** The lines with a quantity, also those whose goods come back. */
const orderedLines = (): Line[] => page.LINES.filter(line => line.ordered)

/**
 * Reads the call's existing paper, its special orders, and what new paper is made from. `why`: what could not be read. No paper may be made then: the
 * store could be billed twice.
 */
async function read(account: Account): Promise<{ inputs: PaperInputs; why: string | null }> {
  // `unread`: why the call's documents could not be read, or null.
  const [unread, inputs] = await Promise.all([loadPaper(), paperInputs(account, orderedLines()), loadRequests()])
  const why =
    (unread && `Could not read this call's documents: ${unread}`) ??
    (inputs.error && `Could not read the prices and account details for the invoice: ${inputs.error}`) ??
    (page.REQS_ERROR && `Could not read the special orders of this store: ${page.REQS_ERROR}`)
  return { inputs, why }
}

/**
 * Reads what the paper is made from. If that fails, or a part that the rep has just added to the shelf has no price, the call is saved and everything
 * read again: `rn_account_pricing` lists only parts on the shelf. Null when the save could only be held on the device.
 */
async function readOrSave(visit: Visit, account: Account): Promise<PaperInputs | null> {
  // `why`: what could not be read; null if nothing is missing.
  let { inputs, why } = await read(account)
  stopIfLeft(visit)
  const { priceBy, prodBy } = inputs
  // Whether a part without a price joins the shelf with the next save.
  const isJoining = orderedLines().some(
    ({ newShelf, part_no, product_id }) =>
      newShelf && !priceBy.has(keyOf(part_no)) && !prodBy.get(product_id ?? '')?.oem,
  )
  if (!why && (page.READONLY || !isJoining)) return inputs
  if (!page.READONLY) {
    const saved = await persist('open', 'sheetMsg', { noReload: true })
    if (!saved) throw alreadyTold()
    stopIfLeft(visit)
    if (saved.isHeld) return null
  }
  ;({ inputs, why } = await read(account))
  stopIfLeft(visit)
  if (why) throw refuse(why)
  return inputs
}

/** OEM parts are billed by the manufacturer, who also takes them back: a credit memo can't list them. */
function refuseOemReturns(parts: string[]): void {
  if (!parts.length) return
  const several = parts.length > 1
  throw refuse(
    `${parts.join(', ')} ${several ? 'are' : 'is'} OEM and cannot go on a credit memo — OEM product is billed by the manufacturer. Take the return up with ` +
      `the OEM and set ${several ? 'those lines' : 'that line'} to 0 here.`,
  )
}

/** Refuses an order that can't become paper: an empty one, a mistyped quantity, a returned OEM part. */
function refuseBadOrder(lines: Line[], inputs: PaperInputs): void {
  if (!lines.length) throw refuse('Nothing was ordered or returned on this call, so there is nothing to invoice.')
  const mistyped = quantityProblem(
    lines.map(line => ({ ...line, id: line.id ?? '' })),
    inputs,
  )
  if (mistyped) throw refuse(mistyped)
  refuseOemReturns(
    lines
      .filter(({ ordered: qty, product_id }) => qty! < 0 && inputs.prodBy.get(product_id ?? '')?.oem)
      .map(({ part_no }) => part_no),
  )
}

/** What the rep is told when the van had nothing of the order, and all of it is a lost sale. */
const allLostOutcome = (lost: Short[]): Outcome => ({
  message: `Recorded as lost sales: ${lost.map(({ part_no, by }) => `${part_no} ×${tidy(by)}`).join(', ')}. Nothing was left on the van to invoice.`,
  isGood: true,
})

/** Makes paper for a finished call. Its sheet is read-only, so only lost sales are saved, also those of an earlier attempt that got no answer. */
async function raiseFinished(visit: Visit, raise: Raise) {
  const distributor_id = distributorOf(page.ACCOUNT!)
  const row = (line: Line): VisitJob['rows'][number] => ({ ...line, id: line.id!, visit_id: visit.id!, distributor_id })
  const { account_id, visit_date, week_ending } = visit
  const head = { id: visit.id!, account_id, distributor_id, visit_date, week_ending, updated_at: visit.updated_at! }
  const answer = await rnRaiseFinished(
    client,
    head,
    page.LINES.map(row),
    page.LINES.filter(({ edited }) => edited).map(row),
    raise,
  )
  if (answer.offline)
    throw refuse(`Could not raise: ${answer.busy ? 'the database is busy. Try again in a moment.' : 'no signal.'}`)
  if (!answer.ok) throw refuse(`${answer.where ?? ''}${answer.error}`)
  if (answer.merged)
    throw refuse('This call has changed since you opened it, so no document was made. Reopen the call and try again.')
  return answer.raised!
}

/** Asks the rep all that has to be decided, saves the call and makes its paper. */
async function raise(visit: Visit, account: Account, forDelivery: boolean): Promise<Outcome> {
  // By the time of an answer, `page` may hold another call.
  const isFinished = page.READONLY
  await stopAtHeld(visit)
  if (visit.source === 'import') throw refuse(importedWords)
  if (!isFinished && !boxOf('visitDate').value) {
    tell('sheetMsg', 'A date of call is needed.')
    throw alreadyTold()
  }
  const shelfNote = offShelfWords(page.LINES)
  const inputs = await readOrSave(visit, account)
  if (!inputs) return raiseOffline(forDelivery)
  if (forDelivery) await askToDeliver(inputs)
  stopIfLeft(visit)
  // `beside`: the ids of documents that stay while new ones are made. `open`: existing documents to go on with, if no new ones are made.
  const { beside, open } = await decideOnExisting(forDelivery).catch(async error => {
    stopIfLeft(visit)
    // The rep has chosen to keep the existing paper: the call is saved all the same.
    if (isDeclined(error) && !isFinished) await persist('open', 'sheetMsg', { noReload: true })
    throw error
  })
  stopIfLeft(visit)
  // `billed`: what new documents bill. `asked`: what is requested from the distributor.
  const { billed, asked } = toRaise(forDelivery)
  const requests = requestsFor(visit, asked, inputs)
  // The call's documents before new ones are made.
  const before = page.PAPER
  if (open) {
    const raised = withoutOthers(await openExisting(open, forDelivery, requests), orderedLines(), forDelivery)
    const note = requestNote(asked, raised) + shelfNote
    return openedOutcome(raised, before, note, otherNote(orderedLines(), forDelivery))
  }

  // From here on, if a check or the rep stops the paper, the call is still saved and its special orders are requested.
  let stopped: Stopped | null = null
  // `billable`: the lines that the new paper bills. `lost`: parts that the van lacks, and that the rep has recorded as lost sales.
  let billable: Line[] = []
  let lost: Short[] = []
  // Lines whose part no van carries, and of which nothing has arrived that this paper can bill.
  const awaited = orderedLines().filter(line => isAwaited(line, forDelivery))
  try {
    // Lines that existing paper bills are left out: the rep was asked about them when it was made. Only a second set (`beside`) bills them again.
    billable = beside.length ? orderedLines().filter(line => !awaited.includes(line)) : billed.map(({ line }) => line)
    refuseBadOrder([...billable, ...awaited], inputs)
    if (!forDelivery) {
      ;({ lost } = await resolveShort(billable))
      billable = billable.filter(line => line.ordered)
    }
    await confirmPrices(billable, inputs)
  } catch (error) {
    if (!(error instanceof Stopped)) throw error
    stopped = error
  }
  stopIfLeft(visit)
  tell('sumMsg', 'Raising…', 'busy')
  const makeDocs = paperMaker({ inputs, forDelivery })
  const paperRequest: Raise = { beside, requests, paperOf: job => (stopped || !billable.length ? [] : makeDocs(job)) }
  const saved = isFinished ? null : await persist('open', 'sheetMsg', { noReload: true, raise: paperRequest })
  // If the rep has opened the same call again meanwhile, its paper still opens, or is made on the device.
  if (!saved?.raised && page.VISIT?.id !== visit.id) throw alreadyTold()
  if (!isFinished && !saved) throw alreadyTold()
  const isAllLost = lost.length > 0 && !billable.length
  if (saved?.isHeld) {
    if (stopped) throw stopped
    return isAllLost ? allLostOutcome(lost) : raiseOffline(forDelivery, { inputs, paperOf: makeDocs })
  }
  // Whether a finished call, which isn't saved, has anything to send.
  const hasToSend = !stopped || lost.length > 0 || requests.length > 0
  // What became of the paper and of the requests for special orders; null if nothing was sent.
  const answer = saved?.raised ?? (hasToSend ? await raiseFinished(visit, paperRequest) : null)
  const raised = answer && withoutOthers(answer, orderedLines(), forDelivery)
  // Without a document to open the rep stays on the summary, which shows the requests for special orders.
  if (requests.length && !raised?.paper) await loadRequests()
  if (stopped?.said && raised) throw refuse(stopped.said + requestNote(asked, raised))
  if (stopped || !raised) throw stopped ?? alreadyTold()
  if (isAllLost) return allLostOutcome(lost)
  // Special orders that nobody can hand over in full yet.
  const unbilled = awaited.filter(line => unitsHandedOverByOther(line, forDelivery) < unbilledUnits(line))
  // What the rep is told about the call's special orders, and about the store's shelf.
  const note =
    requestNote(
      orderedLines().flatMap(
        line => asked.find(one => one.line === line) ?? (unbilled.includes(line) ? { line, qty: 0 } : []),
      ),
      raised,
    ) +
    otherNote(orderedLines(), forDelivery) +
    shelfNote
  if (raised.refused) throw refuse(`Could not raise: ${raised.refused.why}${note}`)
  if (!billable.length) {
    const { note: changesNote, failed } = paperNoteOf(raised.followed)
    const why = before.length
      ? 'Everything else is already on a document'
      : 'Only special orders were on this call, so there is no invoice to raise'
    return { message: `${why}.${note}${changesNote}`, isGood: !failed }
  }
  return outcomeOf(raised, { forDelivery, billable, before, note })
}

/** Makes the call's paper, and answers the message for the rep. Null when `sheetMsg` already says what happened. */
export async function raiseInvoices(forDelivery: boolean): Promise<Outcome | null> {
  try {
    return await raise(page.VISIT!, page.ACCOUNT!, forDelivery)
  } catch (error) {
    // If the answer is null, the summary shows the reason that stands in `sheetMsg`. A finished call isn't saved, so nothing stands there, and the
    // answer is a blank message.
    if (error instanceof Stopped) {
      if (error.said === null && !page.READONLY) return null
      return { message: error.said ?? '', isGood: false }
    }
    return { message: `Failed: ${error instanceof Error ? error.message : String(error)}`, isGood: false }
  }
}
