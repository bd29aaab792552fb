// Payment terms: a change by a login that may not approve it becomes a request. The account keeps its terms until that is approved.
import type { Row } from '../../data/index.ts'
import { client, deleteRefusal, refusal } from '../../page/index.ts'
import type { SaveOutcome } from '../record/cards.ts'
import { page, settingsOf, type Account } from '../state.ts'
import { addOption, chooseOption, controlOf } from './form.ts'

/** The open account's request for other payment terms, while it waits for approval. */
let TERM_PENDING: Row<'rn_term_changes'> | null = null

const table = () => client.from('rn_term_changes')
const keepsWords = (terms: string | null | undefined) => `the account keeps ${terms || 'no terms'} until it is approved`
/** Reads the account's request for other payment terms that waits for approval. */
const readOpenRequest = ({ id }: Account) =>
  table().select('*').eq('account_id', id).eq('status', 'requested').maybeSingle()

/** Reads again the request for other payment terms that waits for approval. Returns whether it has changed. */
export async function readTermPending(account: Account): Promise<boolean> {
  if (TERM_PENDING?.account_id !== account.id) TERM_PENDING = null
  const { data, error } = await readOpenRequest(account)
  if (error || page.CURRENT?.id !== account.id) return false
  const before = TERM_PENDING
  TERM_PENDING = data
  return data?.id !== before?.id || data?.new_terms !== before?.new_terms
}

/** Shows the requested payment terms to a person whose changes need approval, and the terms in force to anybody else. */
export function showTerms(): void {
  const asked = page.TERM_HOLD && TERM_PENDING?.new_terms
  if (asked) {
    const box = controlOf('f_', 'terms')
    const { value: inForce } = box
    chooseOption(box, asked, asked)
    // The terms in force can still be chosen, which withdraws the request.
    addOption(box, inForce, `${inForce} (as imported)`)
  }
  markTerms()
}

/** Marks the box for the payment terms while a request for other ones waits for approval. */
function markTerms(): void {
  const box = controlOf('f_', 'terms')
  box.classList.toggle('pending', !!TERM_PENDING && page.TERM_HOLD)
  box.toggleAttribute('data-fact', !!TERM_PENDING && !page.TERM_HOLD)
  box.title = !TERM_PENDING
    ? ''
    : page.TERM_HOLD
      ? `Waiting for approval — ${keepsWords(settingsOf(TERM_PENDING.account_id)?.terms)}`
      : `A change to ${TERM_PENDING.new_terms} is waiting for approval on the Requests card`
}

/** Whether to request the typed payment terms (`ask`), or to withdraw the request that waits; null for neither. Blank terms can't be requested. */
function planTerms(typed: string | null, inForce: string | null, isPending: boolean): 'ask' | 'withdraw' | null {
  if (typed === inForce) return isPending ? 'withdraw' : null
  return typed ? 'ask' : null
}

/** Requests the payment terms that were typed, or corrects or withdraws the request that waits. The other settings are saved already. */
export async function sendTerms(account: Account, typed: string | null): Promise<SaveOutcome> {
  const inForce = settingsOf(account.id)?.terms || null
  // A request for other terms may be on file already: from a colleague, or from an earlier press that got no answer.
  const { data: waitingRequest, error } = await readOpenRequest(account)
  if (!error) TERM_PENDING = waitingRequest
  // Whether to request the typed terms or to withdraw the request that waits; null for neither.
  const plan = planTerms(typed, inForce, !!waitingRequest)
  const send = {
    ask: () => requestTerms(account, typed!, waitingRequest),
    withdraw: () => withdrawTerms(waitingRequest!),
  }
  const { failed, note }: SaveOutcome = error ? { failed: error.message } : plan ? await send[plan]() : {}
  markTerms()
  if (!failed) return { note }
  return {
    failed:
      plan === 'withdraw'
        ? `Settings saved, but withdrawing the terms request failed: ${failed}`
        : `Settings saved, but the terms change could NOT be sent for approval: ${failed}`,
  }
}

/** Requests other payment terms for an account, which need not be open. A request that waits already stays. */
export async function askForTerms(account: Account, new_terms: string): Promise<SaveOutcome> {
  // What to tell the person if a request for other terms waits already, or if nobody can tell; null if none waits.
  const waitingNote = async (): Promise<SaveOutcome | null> => {
    const { data: open, error } = await readOpenRequest(account)
    if (error) return { failed: error.message }
    return open && { note: `A terms change to ${open.new_terms} is waiting for approval already.` }
  }
  const before = await waitingNote()
  if (before) return before
  const asked = await requestTerms(account, new_terms, null)
  // The request may fail because one is on file: somebody else has sent it in the same moment, or this one was saved and only the answer was lost.
  return asked.failed ? ((await waitingNote()) ?? asked) : asked
}

/** Requests other payment terms for an account. `waitingRequest`: its request that waits already, and is corrected; null if there is none. */
async function requestTerms(
  account: Account,
  new_terms: string,
  waitingRequest: typeof TERM_PENDING,
): Promise<SaveOutcome> {
  const answer =
    waitingRequest?.new_terms === new_terms
      ? { data: [waitingRequest], error: null }
      : waitingRequest
        ? // oxlint-disable-next-line fieldhand/one-way -- corrects a request that still waits
          await table().update({ new_terms }).eq('id', waitingRequest.id).eq('status', 'requested').select()
        : await table()
            .insert({
              distributor_id: account.distributor_id,
              account_id: account.id,
              new_terms,
              requested_by: page.ME!.id!,
            })
            .select()
  if (!answer.error && !answer.data.length) return { failed: 'the earlier request has just been decided. Save again.' }
  const failed = refusal(answer)
  if (failed !== null) return { failed }
  const pending = answer.data![0]!
  if (page.CURRENT?.id === account.id) TERM_PENDING = pending
  const kept = waitingRequest ? settingsOf(account.id)?.terms : pending.old_terms
  return { note: `Terms change to ${new_terms} sent for approval — ${keepsWords(kept)}.` }
}

async function withdrawTerms({ id }: { id: string }): Promise<SaveOutcome> {
  const stillWaiting = () => table().select('id').eq('id', id).eq('status', 'requested')
  // oxlint-disable-next-line fieldhand/one-way -- withdraws a request
  const failed = await deleteRefusal(await table().delete().eq('id', id).select('id'), 1, stillWaiting)
  if (failed !== null) return { failed }
  TERM_PENDING = null
  return { note: 'The terms request was withdrawn (set back to what the account holds).' }
}
