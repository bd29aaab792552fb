// Takes an account off the route, and brings it back. Its history stays, and reports still count it.
import { client, deleteRefusal, refusal, tell, withButtonOff } from '../../page/index.ts'
import { counted, html } from '../../theme/index.ts'
import { dropSnapshot } from '../record/cards.ts'
import { leaveDetail } from '../record/leave.ts'
import { confirmThenTyped } from '../remove.ts'
import { page, type Account } from '../state.ts'
import { attachedTo, stillOpenWords } from './attached.ts'

/** Goes back to the list of accounts, with a message that says what was done. */
export function backToList(done: 'retired' | 'restored' | 'deleted', name: string): void {
  dropSnapshot()
  location.assign(`accounts.html?${new URLSearchParams({ t: page.TERR?.id ?? '', [done]: name })}`)
}

/** Retires an account, or restores it if `archived_at` is null. */
async function setRetired({ id, name }: Account, archived_at: string | null): Promise<void> {
  const why = refusal(await client.from('accounts').update({ archived_at }).eq('id', id).select('id'))
  if (why !== null) return tell('endMsg', why)
  backToList(archived_at ? 'retired' : 'restored', name)
}

/** Deletes the calls that are planned at the account, and retires it. `planned`: how many there are. */
async function retire(account: Account, planned: number | null): Promise<void> {
  // Null means that the planned calls could not be counted, not that there are none.
  if (planned !== 0) {
    const calls = () => client.from('rn_planned_calls')
    // Planned calls that took place are history, and stay.
    // oxlint-disable-next-line fieldhand/one-way -- a retired account gets no more calls
    const answer = await calls().delete().eq('account_id', account.id).neq('status', 'done').select('id')
    // An answer doesn't name more than 1000 rows, so look whether any are left.
    const why = await deleteRefusal(answer, Infinity, () =>
      calls().select('id').eq('account_id', account.id).neq('status', 'done').limit(1),
    )
    if (why !== null) return tell('endMsg', `Planned calls: ${why}`)
  }
  await setRetired(account, new Date().toISOString())
}

/** Retires the open account after a question, or restores it if it is retired. */
export async function archiveAccount(): Promise<void> {
  const account = page.CURRENT
  tell('endMsg', '')
  // The page is loaded again afterwards, so unsaved changes are asked about first.
  if (!account || !(await leaveDetail())) return
  if (account.archived_at) return withButtonOff('retire', 'Restoring…', () => setRetired(account, null))
  const [attachments, { count: plannedCount }] = await Promise.all([
    attachedTo(account.id).catch(() => null),
    client
      .from('rn_planned_calls')
      .select('*', { count: 'exact', head: true })
      .eq('account_id', account.id)
      .neq('status', 'done'),
  ])
  // What is not finished at the account, in words, such as "2 calls".
  const open = attachments ? stillOpenWords(attachments) : []
  confirmThenTyped(
    `Retire ${account.name}?`,
    html`
    <p><b>${account.name}</b> stops appearing on the route — no calls, no visits, and it drops out of the calendar pool and the account list.</p>
    ${!!plannedCount && html`<p><b>${counted(plannedCount, 'planned call')}</b> will be deleted, so it does not sit on next week's calendar.</p>`}
    ${open.length > 0 && html`<p>Still open there, and left open: <b>${open.join(', ')}</b>.</p>`}
    <p>Everything it has already done stays exactly as it is — its calls, documents, payouts and equipment, and every report that counts them still does.
      <b>You can restore it at any time.</b></p>`,
    () => withButtonOff('retire', 'Retiring…', () => retire(account, plannedCount)),
    'RETIRE',
  )
}
