// Two approvals that make something first: an account, and a store's login. The request is stamped last.
import { rnFetchAll } from '../data/index.ts'
import { html, rnConfirm } from '../theme/index.ts'
import { clashing, contactsAsked, settingsAsked } from './account-request.ts'
import { tell } from './controls.ts'
import { loadTerritories } from './load.ts'
import { callAdmin } from './logins.ts'
import { loginRole, REQ_LOGIN_ROLE } from './request-words.ts'
import { loadRequests } from './requests.ts'
import { client, page } from './state.ts'
import { refreshOrgPeople } from './users.ts'
import { refusal } from '../page/written.ts'

/** Why a request can't be approved by this person, or null. */
function bar(request: { status: string, requested_by: string } | null, error: { message: string } | null, what: string): string | null {
  if (!request) return `Could not read the request: ${error?.message ?? 'not found'}`
  if (request.status !== 'requested') return 'This request has already been decided.'
  return request.requested_by === page.ME?.id ? `You asked for this ${what}, so somebody else has to approve it.` : null
}

/** A question can stand for long: somebody else may have decided meanwhile, or the asker withdrawn the request. */
async function barredSince(table: 'rn_account_requests' | 'rn_login_requests', id: string, what: string): Promise<string | null> {
  const { data, error } = await client.from(table as 'rn_login_requests').select('status, requested_by').eq('id', id).maybeSingle()
  return bar(data, error, what)
}

async function notApproved(why: string): Promise<void> {
  await loadRequests()
  tell('reqMsg', why)
}

export async function approveNewAccount(id: string): Promise<void> {
  const { data: request, error } = await client.from('rn_account_requests').select('*').eq('id', id).maybeSingle()
  const why = bar(request, error, 'account')
  if (!request || why) return notApproved(why!)
  const { territory_id } = request
  const territory = page.TERRS.find(one => one.id === territory_id)?.name ?? '?'
  const name = request.name.trim()
  const asked = (request.settings as { account_no?: string | null } | null)?.account_no || null
  const typed = prompt(
    `Approving "${request.name}" on territory ${territory}.\n\nThe MAS account number for it (leave blank if it has not been issued yet):`, asked ?? '')
  if (typed === null) return
  const wanted = typed.trim() || asked
  const late = await barredSince('rn_account_requests', id, 'account')
  if (late) return notApproved(late)

  const accounts = await rnFetchAll(() => client.from('accounts').select('id, name, territory_id'))
  if (accounts.error) return tell('reqMsg', `Could not read the accounts: ${accounts.error.message}`)
  const clash = clashing(accounts.data, request)
  if (clash) {
    const where = clash.territory_id === territory_id ? 'this' : 'another'
    return tell('reqMsg', `"${clash.name}" already exists on ${where} territory. Decline this request, or rename that account first.`)
  }

  // The account takes the request's id: one whose answer was lost is found again, and what it lacks is written.
  if (!accounts.data.some(account => account.id === id)) {
    const made = await client.from('accounts').insert({ id, name, distributor_id: page.ME!.distributor_id!, territory_id }).select('id')
    // Two people can approve in the same second. The other one goes on with it.
    if (made.error?.code === '23505') return notApproved('This account has just been created. If its request still waits, approve it again.')
    const problem = refusal(made)
    if (problem !== null) return tell('reqMsg', `Could not create the account: ${problem}`)
  }

  // A step that fails leaves the account standing, and the message names it.
  const badSettings = await writeSettings(id, settingsAsked(request.settings, wanted))
  const badPeople = await writeContacts(id, contactsAsked(request.contacts))
  // An earlier press, or somebody else's, may have given it a number.
  const { data: stands } = await client.from('rn_account_settings').select('account_no').eq('account_id', id).maybeSingle()
  const account_no = stands ? stands.account_no : wanted
  const badStamp = await stamp('rn_account_requests', id, { account_id: id, account_no })
  const notes = [
    badSettings !== null && `its settings could NOT be written (${badSettings})`,
    badPeople !== null && `its people could NOT be written (${badPeople})`,
    badStamp !== null && `the request could NOT be stamped approved (${badStamp}) — the account exists`,
  ].filter(Boolean)

  await loadRequests()
  const number = account_no ? `as account # ${account_no}` : 'with no account number yet'
  const told = `Approved ${name} — created on territory ${territory} ${number}; it is on the Accounts list now.`
  if (notes.length) tell('reqMsg', `${told} BUT ${notes.join('; ')}.`)
  else tell('reqMsg', told, 'ok')
  void loadTerritories()
}

// These answer what went wrong, or null.

async function writeSettings(account_id: string, settings: ReturnType<typeof settingsAsked>): Promise<string | null> {
  if (!settings) return null
  const { error } = await client.from('rn_account_settings')
    .upsert({ ...settings, account_id, distributor_id: page.ME!.distributor_id! }, { onConflict: 'account_id', ignoreDuplicates: true })
  return error && error.message
}

async function writeContacts(account_id: string, contacts: ReturnType<typeof contactsAsked>): Promise<string | null> {
  if (!contacts.length) return null
  // Their ids follow from the request's, so that nobody is written twice.
  const rows = contacts.map((contact, i) => ({
    ...contact, id: account_id.slice(0, -2) + i.toString(16).padStart(2, '0'), account_id, distributor_id: page.ME!.distributor_id!,
  }))
  const { error } = await client.from('rn_account_contacts').upsert(rows, { ignoreDuplicates: true })
  return error && error.message
}

const stamp = async (table: 'rn_account_requests' | 'rn_login_requests', id: string, made: object): Promise<string | null> =>
  refusal(await client.from(table as 'rn_login_requests').update({ approved_at: new Date().toISOString(), ...made }).eq('id', id).select('id'))

export async function approveLoginRequest(id: string): Promise<void> {
  const { data: request, error } = await client.from('rn_login_requests').select('*').eq('id', id).maybeSingle()
  const why = bar(request, error, 'login')
  if (!request || why) return notApproved(why!)
  const { email, role, name, account_id, account_name, territory_id } = request
  // The login is made with the approver's rights, whatever the request says.
  if (!Object.hasOwn(REQ_LOGIN_ROLE, role)) return tell('reqMsg', `A store login can't have the role "${role}".`)
  const question = `Create a ${loginRole(role).toLowerCase()} login for ${name || email} <${email}> at ${account_name || 'the account'}?`
  if (!await rnConfirm(`${question}\n\nNo email is sent; the rep hands it over in person.`)) return
  const late = await barredSince('rn_login_requests', id, 'login')
  if (late) return notApproved(late)
  tell('reqMsg', 'Creating the login…', 'busy')
  const made = await callAdmin({ action: 'create', email, role, name, dealer_id: account_id, ...territory_id && { territory_id } })
  const userId = made.userId ?? await loginThere(account_id, email)
  if (!userId) return tell('reqMsg', `The login was not created, so nothing was approved: ${made.error ?? 'no login came back'}`)

  const stamped = await stamp('rn_login_requests', id, { login_user_id: userId })
  await loadRequests()
  tell('reqMsg', html`Approved — ${email} can sign in at ${account_name || 'the store'}. ${made.userId
    ? html`Temporary password: <b class="mono pw">${made.tempPassword}</b> (shown once; the rep can set a new one when handing it over).`
    : 'The login was there already: set a password for it under Users, and hand that over.'
  }${stamped !== null && ` BUT the request could not be stamped approved (${stamped}) — the login exists.`}`, stamped === null ? 'ok' : 'bad')
  void refreshOrgPeople()
}

/** The login that an approval made whose answer was lost. */
async function loginThere(store: string, email: string): Promise<string | undefined> {
  const { data } = await client.from('profiles').select('id, email').eq('dealer_id', store)
  return data?.find(login => login.email?.toLowerCase() === email.toLowerCase())?.id
}
