// For approvals that make something first, an account or a store's login: the request is stamped last.
import { client, refusal, tell } from '../../page/index.ts'
import { page } from '../state.ts'
import { loadRequests } from './queue.ts'

type Table = 'rn_account_requests' | 'rn_login_requests'
type Asked = { status: string; requested_by: string; updated_at: string } | null

/** Why a request can't be approved by this person, who has seen it as it was then, or null. */
export function barred(request: Asked, error: { message: string } | null, what: string, seen: string): string | null {
  if (!request) return `Could not read the request: ${error?.message ?? 'not found'}`
  if (request.status !== 'requested') return 'This request has already been decided.'
  if (request.requested_by === page.ME?.id) return `You asked for this ${what}, so somebody else has to approve it.`
  return request.updated_at === seen
    ? null
    : 'This request has been changed since you read it. Look at it again, then decide.'
}

/** A question can stand for long: somebody else may have decided meanwhile, or the asker withdrawn the request. */
export async function barredSince(table: Table, id: string, what: string, seen: string): Promise<string | null> {
  const { data, error } = await client
    .from(table as 'rn_login_requests')
    .select('status, requested_by, updated_at')
    .eq('id', id)
    .maybeSingle()
  return barred(data, error, what, seen)
}

export async function notApproved(why: string): Promise<void> {
  await loadRequests()
  tell('reqMsg', why)
}

/** Answers what went wrong, or null. */
export async function stamp(table: Table, id: string, seen: string, made: object): Promise<string | null> {
  const approved = { approved_at: new Date().toISOString(), updated_at: seen, ...made }
  return refusal(
    await client
      .from(table as 'rn_login_requests')
      .update(approved)
      .eq('id', id)
      .select('id'),
  )
}
