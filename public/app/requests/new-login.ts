// Approving a store's login makes it, and shows its password once.
import { client, tell } from '../../page/index.ts'
import { html, rnConfirm } from '../../theme/index.ts'
import { refreshPeople } from '../load.ts'
import { askAdmin } from '../people/logins.ts'
import { barred, barredSince, notApproved, stamp } from './approve.ts'
import { loadRequests } from './queue.ts'
import { loginRole, REQ_LOGIN_ROLE } from './words.ts'

/** The login that an approval made whose answer was lost. */
async function loginThere(store: string, email: string): Promise<string | undefined> {
  const { data } = await client.from('profiles').select('id, email').eq('dealer_id', store)
  return data?.find(login => login.email?.toLowerCase() === email.toLowerCase())?.id
}

export async function approveLoginRequest(id: string, seen: string): Promise<void> {
  const { data: request, error } = await client.from('rn_login_requests').select('*').eq('id', id).maybeSingle()
  const why = barred(request, error, 'login', seen)
  if (!request || why) return notApproved(why!)
  const { email, role, name, account_id, account_name, territory_id } = request
  // The login is made with the approver's rights, whatever the request says.
  if (!Object.hasOwn(REQ_LOGIN_ROLE, role)) return tell('reqMsg', `A store login can't have the role "${role}".`)
  const who = `${name || email} <${email}>`
  const question = `Create a ${loginRole(role).toLowerCase()} login for ${who} at ${account_name || 'the account'}?`
  if (!(await rnConfirm(`${question}\n\nNo email is sent; the rep hands it over in person.`))) return
  const late = await barredSince('rn_login_requests', id, 'login', seen)
  if (late) return notApproved(late)
  tell('reqMsg', 'Creating the login…', 'busy')
  const place = { dealer_id: account_id, ...(territory_id && { territory_id }) }
  const made = await askAdmin({ action: 'create', email, role, name, ...place })
  const userId = made.userId ?? (await loginThere(account_id, email))
  if (!userId) {
    return tell('reqMsg', `The login was not created, so nothing was approved: ${made.error ?? 'no login came back'}`)
  }

  const unstamped = await stamp('rn_login_requests', id, seen, { login_user_id: userId })
  await loadRequests()
  const once = '(shown once; the rep can set a new one when handing it over).'
  const handover = made.userId
    ? html`Temporary password: <b class="mono pw">${made.tempPassword}</b> ${once}`
    : 'The login was there already: set a password for it under Users, and hand that over.'
  const but = unstamped !== null && ` BUT the request could not be stamped approved (${unstamped}) — the login exists.`
  const told = html`Approved — ${email} can sign in at ${account_name || 'the store'}. ${handover}${but}`
  tell('reqMsg', told, but ? 'bad' : 'ok')
  void refreshPeople()
}
