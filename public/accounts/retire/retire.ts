// Takes an account off the route, and brings it back. Its history stays, and reports still count it.
import { client, deleteRefusal, refusal, tell, withButtonOff } from '../../page/index.ts'
import { counted, html } from '../../theme/index.ts'
import { dropSnapshot } from '../record/cards.ts'
import { drawHead } from '../record/head.ts'
import { leaveDetail } from '../record/leave.ts'
import { confirmThenTyped } from '../remove.ts'
import { changed, page, type Account } from '../state.ts'
import { attachedTo, stillOpenWords } from './attached.ts'

/** Goes back to the list of accounts, with a message that says what was done. */
export function backToList(done: 'retired' | 'restored' | 'deleted', name: string): void {
  dropSnapshot()
  location.assign(`accounts.html?${new URLSearchParams({ t: page.TERR?.id ?? '', [done]: name })}`)
}

/** Deletes the calls that are planned at an account. Returns why that failed, or null. */
async function deletePlanned(account: string): Promise<string | null> {
  const calls = () => client.from('rn_planned_calls')
  // Planned calls that took place are history, and stay.
  // oxlint-disable-next-line fieldhand/one-way -- a retired account gets no more calls
  const answer = await calls().delete().eq('account_id', account).neq('status', 'done').select('id')
  // An answer doesn't name more than 1000 rows, so look whether any are left.
  return deleteRefusal(answer, Infinity, () =>
    calls().select('id').eq('account_id', account).neq('status', 'done').limit(1),
  )
}

/**
 * Retires an account, or restores it if `archived_at` is null. `hasPlanned`: whether calls may be planned at the account, which are then deleted. That
 * comes last, because nobody could bring back the calls of an account that wasn't retired after all.
 */
async function setRetired(account: Account, archived_at: string | null, hasPlanned = false): Promise<void> {
  const { id, name } = account
  const why = refusal(await client.from('accounts').update({ archived_at }).eq('id', id).select('id'))
  if (why !== null) return tell('endMsg', why)
  account.archived_at = archived_at
  const whyPlanned = hasPlanned ? await deletePlanned(id) : null
  if (whyPlanned === null) return backToList(archived_at ? 'retired' : 'restored', name)
  tell(
    'endMsg',
    `Retired, but its planned calls could not be deleted (${whyPlanned}). To try again, restore the account and retire it once more.`,
  )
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
    ${!!attachments?.logins && html`<p><b>${counted(attachments.logins, 'login')}</b> of this store can still see its costs. Delete logins under Home › Users.</p>`}
    ${open.length > 0 && html`<p>Still open there, and left open: <b>${open.join(', ')}</b>.</p>`}
    <p>Everything it has already done stays exactly as it is — its calls, documents, payouts and equipment, and every report that counts them still does.
      <b>You can restore it at any time.</b></p>`,
    // Without a count, the planned calls could not be counted. There may be some.
    async () => {
      await withButtonOff('retire', 'Retiring…', () =>
        setRetired(account, new Date().toISOString(), plannedCount !== 0),
      )
      // If the planned calls could not be deleted, the record stays open. It shows that the account is retired, and so does the list.
      if (page.CURRENT) drawHead(page.CURRENT)
      void changed('list')
    },
    'RETIRE',
  )
}
