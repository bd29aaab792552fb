// Approves or declines what reps have requested, takes approvals back, and notes that special orders have arrived. Each updates the request's row.
import { noAnswer, SEE_LATER } from '../../data/index.ts'
import { refusal, tell } from '../../page/index.ts'
import { RN_REQ_WORDS } from '../../session/index.ts'
import { capital, rnConfirm } from '../../theme/index.ts'
import { page } from '../state.ts'
import { loadRequests, queue, readWithSignal, tableOf } from './queue.ts'
import { requestInWords, type Act, type Kind, type Request } from './words.ts'

/** Somebody's name by the id of their login, even if that was deleted since; undefined if it is unknown. */
export const nameOf = (id: string | null): string | undefined =>
  page.PROFS.find(person => person.id === id)?.name ?? queue.gone[id ?? '']

/** The columns that a decision on `request` writes, and the first words of the message about it; null when the person cancelled. */
function changeFor(act: Act, request: Request | undefined): [object, string] | null {
  const now = new Date().toISOString()
  if (act === 'approve') return [{ approved_at: now }, 'Approved']
  if (act === 'fulfil') return [{ fulfilled_at: now }, 'Marked filled']
  const bought = request?.kind === 'special_order' && request.stock_order_id ? ' It is on a stock order already.' : ''
  const about = request ? `${capital(requestInWords(request, 'decline', nameOf))}.${bought}\n\n` : ''
  const typed = prompt(
    `${about}${act === 'decline' ? 'Declining' : 'Taking the approval back'} — say why, or leave it blank:`,
  )
  if (typed === null) return null
  const why = typed.trim() || null
  if (act === 'decline') return [{ declined_at: now, decline_reason: why }, 'Declined']
  return [{ revoked_at: now, revoke_reason: why }, 'Took back the approval on']
}

/** The status that each act gives to a request. */
const STATUS_AFTER: Record<Act, string> = {
  approve: 'approved',
  decline: 'declined',
  revoke: 'revoked',
  fulfil: 'fulfilled',
}

/** The answer to the update of a request. `status` is 0 if nothing answered. */
interface Answer {
  status: number
  data: unknown[] | null
  error: { message: string } | null
}

/** Finds out what became of an update that answered no row. Answers the request if only the answer was lost; else says why it was not updated. */
async function findOutcome(act: Act, kind: Kind, id: string, answer: Answer) {
  const { data: found, error } = await tableOf(kind).select('*').eq('id', id).maybeSingle()
  // Whether the signed-in person has done `act`. The request may have another status by now: the warehouse fills some special orders once approved.
  const isMine = found?.[`${STATUS_AFTER[act]}_by` as 'approved_by'] === page.ME?.id
  if (!answer.status && isMine) return found
  // The requests are read again: somebody else may have decided meanwhile, or this request may have been withdrawn.
  if (!error) await loadRequests()
  if (!error && !found) tell('reqMsg', 'This request was withdrawn.')
  else if (answer.status) tell('reqMsg', refusal(answer) ?? '')
  else tell('reqMsg', error ? noAnswer(SEE_LATER) : 'No connection — nothing was changed.')
  if (!answer.status && error) readWithSignal()
}

/** Saves a decision on a request. `seen`: the request's `updated_at` when it was drawn. If the request was changed since, nothing is decided. */
export async function decide(act: Act, kind: Kind, id: string, seen: string): Promise<void> {
  // An approval also sends the values that it replaces, as the list has shown them (`stands`). If they have changed since, it is refused.
  const { summary, since, stands } = (act === 'approve' && queue.waiting.find(row => row.id === id)) || {}
  const question = `Approve ${summary}?\n\nIt was ${since} when this was asked, and somebody has changed it since.`
  if (since && !(await rnConfirm(question))) return
  const asked = queue.byKind.get(kind)?.find(one => one.id === id)
  if (
    act === 'fulfil' &&
    asked &&
    !(await rnConfirm(
      `Mark ${requestInWords(asked, act, nameOf)} filled?\n\nThe rep then sees it as arrived. This cannot be undone.`,
      { ok: 'Mark filled' },
    ))
  )
    return
  const change = changeFor(act, asked)
  if (!change) return
  const [columns, doneWords] = change
  // oxlint-disable-next-line fieldhand/one-way -- decides a request as it was seen
  const answer = await tableOf(kind)
    .update({ ...columns, ...(stands as object | null), updated_at: seen })
    .eq('id', id)
    .select()
  const row = answer.data?.[0] ?? (await findOutcome(act, kind, id, answer))
  if (!row) return
  await loadRequests()
  // The request as it was read again, unless that failed: `row` doesn't say yet that an approved special order was filled at once.
  const listed = queue.decidedUnread ? undefined : queue.byKind.get(kind)?.find(one => one.id === id)
  const request = listed ?? ({ ...row, kind } as unknown as Request)
  // The request's new status, in words.
  const now = RN_REQ_WORDS[request.status] ?? request.status
  // A refused request leaves the rep's lists without a word, and a store may go on waiting for the goods.
  const isRefused = act === 'decline' || act === 'revoke'
  tell(
    'reqMsg',
    `${doneWords} ${requestInWords(request, act, nameOf)} — now ${now}.${isRefused ? ' Tell the rep.' : ''}`,
    'ok',
  )
}
