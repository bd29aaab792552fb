// A change of terms by a login that may not approve it becomes a request. The account keeps its terms until somebody says yes.
import type { Row } from '../../data/index.ts'
import { client, refusal, removal } from '../../page/index.ts'
import type { Step } from '../record/cards.ts'
import { page, type Account } from '../state.ts'
import { choose, controlOf } from './form.ts'

/** The open request of the account on screen. */
let TERM_PENDING: Row<'rn_term_changes'> | null = null

const table = () => client.from('rn_term_changes')

export async function readTermPending({ id }: Account): Promise<void> {
  const { data } = await table().select('*').eq('account_id', id).eq('status', 'requested').maybeSingle()
  if (page.CURRENT?.id === id) TERM_PENDING = data
}

/** Those who wait see what they asked for, those who decide what holds. */
export function applyTermPending(): void {
  const box = controlOf('f_', 'terms')
  const asked = TERM_PENDING?.new_terms ?? ''
  box.classList.toggle('pending', !!TERM_PENDING && page.TERM_HOLD)
  box.toggleAttribute('data-fact', !!TERM_PENDING && !page.TERM_HOLD)
  box.title = !TERM_PENDING ? ''
    : page.TERM_HOLD ? `Waiting for approval — the account keeps ${TERM_PENDING.old_terms || 'no terms'} until it is approved`
      : `A change to ${asked} is waiting for approval on the Requests card`
  if (TERM_PENDING && page.TERM_HOLD) choose(box, asked, asked)
}

export interface TermsPlan {
  /** What the row is written with. */
  write: string | null
  ask?: string
  withdraw?: true
}

/** What becomes of typed terms where they are held. A first row's terms are no change. */
export function planTerms(typed: string | null, inForce: string | null | undefined, isHeld: boolean, isPending: boolean): TermsPlan {
  const stands = inForce || null
  if (!isHeld) return { write: typed }
  if (typed === stands) return { write: stands, ...isPending && { withdraw: true } }
  return { write: stands, ...typed && { ask: typed } }
}

export const planFor = (typed: string | null, inForce: string | null | undefined, hasRow: boolean): TermsPlan =>
  planTerms(typed, inForce, page.TERM_HOLD && hasRow, !!TERM_PENDING)

/** Sends, corrects or withdraws the request. The settings stand by then. */
export async function sendTerms(account: Account, { write, ask, withdraw }: TermsPlan): Promise<Step> {
  if (withdraw) {
    const { id } = TERM_PENDING!
    const why = await removal(await table().delete().eq('id', id).select('id'), 1, () => table().select('id').eq('id', id))
    if (why !== null) return { failed: `Settings saved, but withdrawing the terms request failed: ${why}` }
    return { note: 'The terms request was withdrawn (set back to what the account holds).' }
  }
  if (!ask || ask === TERM_PENDING?.new_terms) return {}
  const why = refusal(TERM_PENDING
    ? await table().update({ new_terms: ask }).eq('id', TERM_PENDING.id).eq('status', 'requested').select('id')
    : await table().insert({
      distributor_id: account.distributor_id, account_id: account.id, new_terms: ask, requested_by: page.ME!.id!,
    }).select('id'))
  if (why !== null) return { failed: `Settings saved, but the terms change could NOT be sent for approval: ${why}` }
  return { note: `Terms change to ${ask} sent for approval — the account keeps ${write || 'no terms'} until it is approved.` }
}
