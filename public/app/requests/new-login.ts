// Approves the request for a store's login: creates it, and shows its password once.
import { client, tell } from '../../page/index.ts'
import { html, rnConfirm } from '../../theme/index.ts'
import { refreshPeople } from '../load.ts'
import { askAdmin } from '../people/logins.ts'
import { sayNotApproved, wasApproved, whyBarred } from './approve.ts'
import { loadRequests } from './queue.ts'
import { loginRole } from './words.ts'

/** `seen`: the request's `updated_at` when it was drawn. */
export async function approveLoginRequest(id: string, seen: string): Promise<void> {
  const { data: request, error } = await client.from('rn_login_requests').select('*').eq('id', id).maybeSingle()
  const why = whyBarred(request, error, 'login', seen)
  if (!request || why) return sayNotApproved(why!)
  const { email, role, name, account_name } = request
  const who = `${name || email} <${email}>`
  // The new login's role, in words.
  const kind = loginRole(role).toLowerCase()
  const question = `Create ${/^[aeiou]/.test(kind) ? 'an' : 'a'} ${kind} login for ${who} at ${account_name || 'the account'}?`
  if (!(await rnConfirm(`${question}\n\nNo email is sent; the rep hands it over in person.`))) return
  tell('reqMsg', 'Creating the login…', 'busy')
  // The answer of the login service, with the password of the new login.
  const made = await askAdmin({ action: 'approve', request: id, seen })
  if (made.error) {
    const refused = `The login was not created, so nothing was approved: ${made.error}`
    if (!(await wasApproved('login_request', id, made.code ? refused : null))) return
  } else await loadRequests()
  const onceWords = '(shown once; the rep can set a new one when handing it over).'
  const handover = made.tempPassword
    ? html`Temporary password: <b class="mono pw">${made.tempPassword}</b> ${onceWords}`
    : 'Its password was lost on the way: set one for it under Users, and hand that over.'
  tell('reqMsg', html`Approved — ${email} can sign in at ${account_name || 'the store'}. ${handover}`, 'ok')
  void refreshPeople()
}
