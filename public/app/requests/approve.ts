// Checks before and after the approval of a new store or of a store's login. Both approvals also create what was asked for.
import { noAnswer, SEE_LATER } from '../../data/index.ts'
import { tell } from '../../page/index.ts'
import { page } from '../state.ts'
import { loadRequests, queue, readWithSignal } from './queue.ts'
import type { Kind } from './words.ts'

/** What decides whether a request can still be approved; null if it could not be read. */
type RequestState = { status: string; requested_by: string; updated_at: string } | null

/** Why the signed-in person can't approve the request, or null. `seen`: its `updated_at` when it was drawn. The database checks the same again. */
export function whyBarred(
  request: RequestState,
  error: { message: string } | null,
  what: string,
  seen: string,
): string | null {
  if (!request) return `Could not read the request: ${error?.message ?? 'not found'}`
  if (request.status !== 'requested') return 'This request has already been decided.'
  if (request.requested_by === page.ME?.id) return `You asked for this ${what}, so somebody else has to approve it.`
  return request.updated_at === seen
    ? null
    : 'This request has been changed since you read it. Look at it again, then decide.'
}

/** Reads the requests again, and says why a request was not approved. */
export async function sayNotApproved(why: string): Promise<void> {
  await loadRequests()
  tell('reqMsg', why)
}

/**
 * Whether an approval was saved in spite of an error: its answer may have been lost, or the browser has sent it twice and the second one was refused.
 * If it was not saved, a message says so. `why`: the reason for that message; null when there was no answer.
 */
export async function wasApproved(kind: Kind, id: string, why: string | null): Promise<boolean> {
  await loadRequests()
  const request = queue.byKind.get(kind)?.find(one => one.id === id)
  if (request?.status === 'approved' && request.approved_by === page.ME?.id) return true
  // Whether the requests could not be read again, so that nobody can tell what became of the approval.
  const isUnread = !!queue.decidedUnread
  if (why === null && isUnread) readWithSignal()
  tell('reqMsg', why ?? (isUnread ? noAnswer(SEE_LATER) : 'No connection — nothing was changed.'))
  return false
}
