// The dialog for the login of somebody at the store. It makes the login, requests it where the distributor has to agree, or sets a new password.
import { boxOf, client, tell, typedIn, withDialogOff, type Tone } from '../../page/index.ts'
import {
  callAdmin,
  closeModal,
  isOtherPassword,
  issuedPasswordProblem,
  markClean,
  openModal,
  pwCopyHtml,
  rnRoleLabel,
  suggestPw,
  wireCopy,
  type AdminAnswer,
  type GrantableRole,
  usDayAt,
} from '../../session/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import { page } from '../state.ts'
import { proposedRole, type TypedContact } from './records.ts'
import { LG_PROFS, loadStoreLogins, loginWith } from './logins.ts'

/** What the dialog is for: making a login, requesting one, or setting a new password. */
type Mode = 'create' | 'request' | 'reset'

/** The contact that the dialog is open for. */
let LG_FOR: TypedContact | null = null
/** The id of the login whose password the dialog sets; null if the contact has no login yet. */
let LG_USER: string | null = null
/** What the dialog's main button does. */
let mode: Mode = 'create'

const goButton = () => $<HTMLButtonElement>('lgGo')
const say = (message: Markup | string, tone?: Tone) => tell('lgMsg', message, tone)

const buttonWords: Record<Mode, string> = {
  create: 'Create login',
  request: 'Request a login',
  reset: 'Set new password',
}

function setMode(next: Mode): void {
  mode = next
  $('lgCreate').hidden = mode === 'reset'
  $('lgReset').hidden = mode !== 'reset'
  $('lgPwLine').hidden = mode === 'request'
  goButton().textContent = buttonWords[mode]
  goButton().disabled = false
}

/** Shows the dialog for a contact who has a login: it sets a new password. */
function showReset(user: string, email: string): void {
  LG_USER = user
  setMode('reset')
  $('lgTitle').textContent = `Login: ${email}`
  boxOf('lgNewPw').value = suggestPw()
  listOtherLogins(email)
  markClean('mLogin')
}

function listOtherLogins(email: string): void {
  const others = LG_PROFS.filter(login => login !== loginWith(email))
  const each = ({ name, email: address, role }: (typeof others)[number], i: number) =>
    html`${i > 0 && ', '}<b>${name || address}</b> (${rnRoleLabel(role)})`
  draw(
    $('lgOthers'),
    others.length
      ? html`Also at this store: ${others.map(each)}`
      : html`${mode === 'create' && 'Nobody at this store has a login yet.'}`,
  )
}

/** Opens the dialog for a contact: to set a new password, or to make a login if there is none. */
export async function openLogin(contact: TypedContact): Promise<void> {
  LG_FOR = contact
  LG_USER = null
  const email = contact.email.trim()
  say('')
  $('lgSub').textContent = `${contact.name.trim() || email} at ${page.CURRENT?.name}`
  const login = loginWith(email)
  if (login) showReset(login.id, login.email)
  else showCreate(contact, email)
  openModal('mLogin', login ? boxOf('lgNewPw') : boxOf('lgName'))
  if (!login) await offerStoreRoles(contact)
}

/** Shows the dialog for a contact who has no login yet. */
function showCreate({ name }: TypedContact, email: string): void {
  setMode('create')
  $('lgTitle').textContent = 'A login for this store'
  boxOf('lgName').value = name.trim()
  boxOf('lgEmail').value = email
  boxOf('lgPw').value = suggestPw()
  listOtherLogins(email)
}

/** The roles that the signed-in person may give to logins of a store. Read again after a failure. */
let LG_ROLES: Promise<GrantableRole[]> | null = null

const loadGrantableRoles = () =>
  (LG_ROLES ??= callAdmin(client, { action: 'grantable' }).then(({ roles }) => {
    if (!roles) LG_ROLES = null
    return (roles ?? []).filter(({ scope_kind }) => scope_kind === 'account').sort((a, b) => b.rank - a.rank)
  }))

/** Offers the roles that the signed-in person may give to people of a store. The one that fits the contact's title is chosen. */
async function offerStoreRoles(contact: TypedContact): Promise<void> {
  goButton().disabled = true
  say('Asking what you may create…', 'busy')
  const roles = await loadGrantableRoles()
  if (LG_FOR !== contact) return
  const proposed = roles.find(({ role }) => role === proposedRole(contact.role_label)) ?? roles[0]
  draw(
    $('lgRole'),
    html`${roles.map(one => html`<option value="${one.role}"${one === proposed && html` selected`}>${one.label}</option>`)}`,
  )
  if (!roles.length) return say('Your login may not create store logins. A distributor admin can, from Home › Users.')
  goButton().disabled = false
  say('')
  await sayLoginWaiting(contact)
}

/** Says so if a login for this contact was requested already, and locks the button. */
async function sayLoginWaiting(contact: TypedContact): Promise<void> {
  const email = contact.email.trim().toLowerCase()
  const { data } = await client
    .from('rn_login_requests')
    .select('id, requested_at, role')
    .eq('account_id', page.CURRENT?.id ?? '')
    .eq('email', email)
    .eq('status', 'requested')
    .maybeSingle()
  if (!data || LG_FOR !== contact || mode !== 'create') return
  goButton().disabled = true
  say(
    `A login for ${email} was requested on ${usDayAt(data.requested_at)} and is waiting for the distributor's approval. ` +
      'Once approved it appears here; set its password when you hand it over.',
    'busy',
  )
}

/** The typed email address. If it can't be one, a message says so, and the answer is null. */
function readEmail(): string | null {
  const email = typedIn('lgEmail').toLowerCase()
  if (email.includes('@')) return email
  say('A valid email is needed — it is the username.')
  return null
}

async function requestLogin(): Promise<void> {
  const account = page.CURRENT!
  const email = readEmail()
  if (!email) return
  say('Requesting…', 'busy')
  const { error } = await withDialogOff('mLogin', () =>
    client.from('rn_login_requests').insert({
      distributor_id: account.distributor_id,
      account_id: account.id,
      requested_by: page.ME!.id!,
      name: typedIn('lgName') || null,
      email,
      role: typedIn('lgRole'),
    }),
  )
  // An earlier press may have requested the login already, and only its answer was lost.
  const isWaitingAlready = /rn_login_requests_one_open|duplicate key/.test(error?.message ?? '')
  if (error) return say(isWaitingAlready ? 'A login for this email is already waiting for approval.' : error.message)
  goButton().disabled = true
  goButton().textContent = 'Requested'
  say(
    "Requested. It is in the distributor's approvals; when they approve it the login is created and appears here. " +
      'Set its password when you hand it over.',
    'ok',
  )
}

async function createLogin(): Promise<void> {
  const account = page.CURRENT!
  const password = typedIn('lgPw')
  const problem = issuedPasswordProblem(password)
  if (problem) return say(problem)
  const email = readEmail()
  if (!email) return
  const role = typedIn('lgRole')
  if (!role) return say('Pick a role.')
  say('Creating…', 'busy')
  await withDialogOff('mLogin', async () => {
    // The login that the email address had before, if any. It tells, if the answer is an error, whether a login was made all the same.
    const before = loginWith(email)
    const answer = await callAdmin(client, {
      action: 'create',
      email,
      role,
      name: typedIn('lgName') || null,
      dealer_id: account.id,
      ...(account.territory_id && { territory_id: account.territory_id }),
      ...(password && { password }),
    })
    if (answer.code === 'approval_required') return setMode('request')
    await loadStoreLogins(account)
    const made = loginWith(email)
    if (answer.error && (before || !made)) return say(answer.error)
    showReset(answer.userId ?? made!.id, email)
    if (answer.error)
      say('Created, but its password was lost on the way. Press Set new password for another one.', 'ok')
    else sayPassword('Created. Password:', answer, password)
  })
  if (mode === 'request') {
    say(
      "This account needs the distributor's approval for a login. Request it here: the distributor approves it in their approvals, " +
        'and the login is created then.',
      'busy',
    )
  }
}

async function setNewPassword(): Promise<void> {
  const password = typedIn('lgNewPw')
  const problem = issuedPasswordProblem(password)
  if (problem) return say(problem)
  say('Setting…', 'busy')
  const answer = await withDialogOff('mLogin', () =>
    callAdmin(client, { action: 'reset', userId: LG_USER, ...(password && { password }) }),
  )
  if (answer.error) say(answer.error)
  else sayPassword('New password:', answer, password)
}

/** Shows the new password of a login. It is shown nowhere else, so closing the dialog loses it. */
function sayPassword(what: string, answer: AdminAnswer, typed: string): void {
  say(
    html`${what} ${pwCopyHtml(answer.tempPassword ?? typed)}${
      isOtherPassword(typed, answer)
        ? ' — the login service generated this instead of the one you typed, so this is the one that works.'
        : ' — write it down now; it is not shown again.'
    }`,
    'ok',
  )
}

export function wireLoginDialog(): void {
  wireCopy($('lgMsg'))
  $('lgClose').addEventListener('click', () => {
    LG_FOR = null
    closeModal('mLogin')
  })
  goButton().addEventListener('click', () => {
    if (LG_FOR && page.CURRENT) void { create: createLogin, request: requestLogin, reset: setNewPassword }[mode]()
  })
}
