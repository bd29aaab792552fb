// Turns a saved call into its paper. Cut off anywhere, it is finished by pressing again: what stands is not raised twice.
import { client, removal, tell } from '../../page/index.ts'
import { isLive } from '../../data/index.ts'
import { raiseOffline } from '../held/make.ts'
import { openHeldDocs } from '../held/screen.ts'
import { heldInvoiceFor, loadHeld } from '../list/held.ts'
import { mistypedIn } from '../paper/build.ts'
import { paperInputs } from '../paper/inputs.ts'
import { loadPaper } from '../paper/load.ts'
import { loadRequests } from '../requests/load.ts'
import { persist } from '../save/persist.ts'
import { isThrowCall, page, type Account, type Paper, type Visit } from '../state.ts'
import { ended, Ended, refuse, type Outcome } from './outcome.ts'
import { settlePrices } from './prices.ts'
import { settleShort, type Billable } from './short.ts'
import { askForSpecials } from './specials.ts'
import { settleStanding } from './stands.ts'
import { writeDocuments } from './write.ts'

const isImported =
  'This call came from an imported Runsheet, so it was already invoiced through MAS. Billing it here would charge the account twice. ' +
  'Its counts and orders are kept as history and still feed reporting.'

/** Made from what was saved, never from the sheet: every document line names its line of the call. */
async function savedOrder(visit: Visit): Promise<Billable[]> {
  const read = await client
    .from('rn_visit_lines')
    .select('id, part_no, product_id, ordered, lost_qty, note')
    .eq('visit_id', visit.id!)
    .order('sort')
  if (read.error || !isLive(read)) throw refuse(`Could not read the lines: ${read.error?.message ?? 'no signal'}`)
  const billable = read.data
    .filter(({ ordered }) => Number(ordered))
    .map(line => ({ ...line, ordered: Number(line.ordered) }))
  if (!billable.length) throw refuse('Nothing was ordered or returned on this call, so there is nothing to invoice.')
  return billable
}

/** Browsers go back at any time. What the page knows then is of another call, whose paper and order this one must not be judged by. */
function stayOn(visit: Visit): void {
  if (page.VISIT !== visit) throw ended()
}

/**
 * A document whose lines never landed makes way for a whole one where no save would fill it: a finished call is not saved, and what is thrown
 * away may stand on several documents of one kind.
 */
async function clearEmpty(): Promise<void> {
  const ids = page.PAPER.filter(({ status, line_count }) => status === 'draft' && !line_count).map(({ id }) => id)
  if (!ids.length || !(page.READONLY || isThrowCall())) return
  const table = () => client.from('rn_invoices')
  const answer = await table().delete().in('id', ids).eq('status', 'draft').select('id')
  const why = (await removal(answer, ids.length, () => table().select('id').in('id', ids))) ?? (await loadPaper())
  if (why) throw refuse(`A document of this call has no lines, and could not be cleared away: ${why}`)
}

interface Prepared {
  /** Their kinds are not to be raised again. */
  standing: Paper[]
  /** What stood when that was decided. */
  seen: Paper[]
  /** Documents that could not be brought up to date stand beside those that are made now. */
  unwritten: string
}

/** Saves the call, and settles what becomes of the paper that it has. */
async function prepare(visit: Visit, forDelivery: boolean): Promise<Prepared> {
  const unread = await loadPaper()
  stayOn(visit)
  if (!unread) await clearEmpty()
  stayOn(visit)
  let seen = page.PAPER
  const standing = unread ? null : await settleStanding(forDelivery)
  let unwritten = ''
  if (!page.READONLY) {
    const saved = await persist('open', 'sheetMsg', { noReload: true })
    if (!saved) throw ended()
    if (saved.isHeld) throw new Ended(await raiseOffline(forDelivery))
    if (saved.paper.failed) unwritten = saved.paper.note
  }
  if (standing) return { standing, seen, unwritten }
  // Unknown paper is not none: the store would be billed twice.
  const why = await loadPaper()
  stayOn(visit)
  if (why) throw refuse(`Could not read the paper of this call: ${why}`)
  seen = page.PAPER
  return { standing: await settleStanding(forDelivery), seen, unwritten }
}

/** The manufacturer bills it, and takes it back. */
function refuseOemReturns(parts: string[]): void {
  if (!parts.length) return
  const several = parts.length > 1
  throw refuse(
    `${parts.join(', ')} ${several ? 'are' : 'is'} OEM and cannot go on a credit memo — OEM product is billed by the manufacturer. Take the return up with ` +
      `the OEM and set ${several ? 'those lines' : 'that line'} to 0 here.`,
  )
}

/** A finished call that is billed anew is open until its paper is signed. */
async function reopen(visit: Visit): Promise<void> {
  if (visit.status !== 'complete') return
  const { data } = await client
    .from('rn_visits')
    .update({ status: 'open' })
    .eq('id', visit.id!)
    .eq('status', 'complete')
    .select('id')
  if (data?.length) visit.status = 'open'
}

/** Another tab may be raising the same call: its paper is on file before this one looks. */
const oneByOne = <T>(visit: Visit, write: () => Promise<T>): Promise<T> =>
  navigator.locks.request(`rn-raise-${visit.id}`, write)

async function raise(visit: Visit, account: Account, forDelivery: boolean): Promise<Outcome> {
  await loadHeld()
  if (heldInvoiceFor(visit.id)) {
    await openHeldDocs()
    throw ended('This call already has documents held on this device.')
  }
  if (visit.source === 'import') throw refuse(isImported)
  const { standing, seen, unwritten } = await prepare(visit, forDelivery)
  let billable = await savedOrder(visit)
  tell('sumMsg', 'Raising…', 'busy')
  const inputs = await paperInputs(account, billable)
  if (inputs.error) throw refuse(`Could not read what the paper is made from: ${inputs.error}`)
  const mistyped = mistypedIn(billable, inputs)
  if (mistyped) throw refuse(mistyped)
  refuseOemReturns(
    billable
      .filter(({ ordered, product_id }) => ordered! < 0 && inputs.prodBy.get(product_id ?? '')?.oem)
      .map(({ part_no }) => part_no),
  )
  if (page.REQS_ERROR || [...inputs.prodBy.values()].some(({ special_order }) => special_order)) await loadRequests()
  if (page.REQS_ERROR) throw refuse(`Could not read the special orders of this store: ${page.REQS_ERROR}`)
  const specials = await askForSpecials(visit, billable, inputs)
  billable = specials.billable
  if (!forDelivery) {
    const why = await loadPaper()
    if (why) throw refuse(`Could not read the paper of this call: ${why}`)
    stayOn(visit)
    billable = await settleShort(billable)
  }
  await settlePrices(billable, inputs)
  stayOn(visit)
  const { made, said } = await oneByOne(visit, async () => {
    const why = await loadPaper()
    if (why) throw refuse(`Could not read the paper of this call: ${why}`)
    stayOn(visit)
    const since = page.PAPER.filter(doc => !seen.some(({ id }) => id === doc.id))
    return writeDocuments(
      { visit, billable, standing: [...standing, ...since], forDelivery, specialNote: specials.note },
      inputs,
    )
  })
  if (!made.length) return { said: said + unwritten, isGood: !unwritten }
  await reopen(visit)
  const first = made.find(({ kind }) => kind === 'product') ?? made.find(({ kind }) => kind === 'credit') ?? made[0]!
  return { said: said + unwritten, isGood: true, doc: first.id }
}

/** Null when the person declined, or was told on the sheet's own line. */
export async function raiseInvoices(forDelivery: boolean): Promise<Outcome | null> {
  try {
    return await raise(page.VISIT!, page.ACCOUNT!, forDelivery)
  } catch (error) {
    if (error instanceof Ended) return error.outcome
    return { said: `Failed: ${error instanceof Error ? error.message : String(error)}`, isGood: false }
  }
}
