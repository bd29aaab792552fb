// Approves a rep's request for a new store: creates the store, with the settings and contacts that were asked for.
import { asJson } from '../../data/index.ts'
import { client, tell } from '../../page/index.ts'
import { holderOf } from '../../session/index.ts'
import { rnConfirm } from '../../theme/index.ts'
import { loadTerritories } from '../load.ts'
import { page } from '../state.ts'
import { contactsAsked, settingsAsked } from './account.ts'
import { sayNotApproved, wasApproved, whyBarred } from './approve.ts'
import { loadRequests } from './queue.ts'

/** Asks for the account number, then approves the request and creates the store. `seen`: the request's `updated_at` when it was drawn. */
export async function approveNewAccount(id: string, seen: string): Promise<void> {
  const { data: request, error } = await client.from('rn_account_requests').select('*').eq('id', id).maybeSingle()
  const why = whyBarred(request, error, 'account', seen)
  if (!request || why) return sayNotApproved(why!)
  const territory = page.TERRS.find(one => one.id === request.territory_id)?.name ?? '?'
  // The account number that the rep has put into the request, if any.
  const asked = (request.settings as { account_no?: string | null } | null)?.account_no || null
  const typed = prompt(
    [
      `Approving "${request.name}" on territory ${territory}.`,
      'The MAS account number for it (leave blank if it has not been issued yet):',
    ].join('\n\n'),
    asked ?? '',
  )
  if (typed === null) return
  const account_no = typed.trim() || asked
  // The id of a store that has this account number already.
  const holder = holderOf(account_no, page.SETT_BY.values())
  // The store that has this account number already. The question names it.
  const sameNumber = [...page.ACCT_BY.values()].flat().find(store => store.id === holder)
  const okWords = 'Approve it as a second one'
  if (
    sameNumber &&
    !(await rnConfirm(`${sameNumber.name} has account # ${account_no}, too.\n\nIs this another store under it?`, {
      ok: okWords,
    }))
  )
    return
  const answer = await client.rpc('rn_account_approve', {
    p_id: id,
    p_seen: seen,
    p_account_no: account_no as string,
    p_settings: asJson(settingsAsked(request.settings, account_no)),
    p_contacts: asJson(contactsAsked(request.contacts)),
  })
  if (answer.error) {
    if (!(await wasApproved('new_account', id, answer.status ? answer.error.message : null))) return
  } else await loadRequests()
  const number = account_no ? `as account # ${account_no}` : 'with no account number yet'
  const made = `created on territory ${territory} ${number}; it is on the Accounts list now.`
  tell('reqMsg', `Approved ${request.name.trim()} — ${made}`, 'ok')
  void loadTerritories()
}
