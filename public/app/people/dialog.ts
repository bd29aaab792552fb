// The dialog for one login: creates it, and later changes its password, e-mail address or territories, or deletes it.
import { boxOf, client, tell, typedIn, withDialogOff } from '../../page/index.ts'
import {
  closeModal,
  isOtherPassword,
  issuedPasswordProblem,
  markClean,
  mayDiscard,
  mayHidePassword,
  openModal,
  pwCopyHtml,
  rnIsAdmin,
  rnRoleLabel,
  suggestPw,
  wireCopy,
  type AdminAnswer,
} from '../../session/index.ts'
import { $, draw, element, html, rnConfirm, type Markup } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { loadTerritories, refreshPeople } from '../load.ts'
import { page, type Person } from '../state.ts'
import { drawCoverage } from './coverage.ts'
import { noteLeft, sayStillOwed } from './expenses-left.ts'
import { askAdmin, beforeDeleting, doReset, runsTerritories } from './logins.ts'
import { readOverseen, takeOut, takeOutForm, UNREAD } from './overseen.ts'
import {
  drawStorePicker,
  groupAsked,
  joinedWords,
  pickedHome,
  pickProblem,
  planForPicked,
  readJoined,
  resetPicker,
} from './picker.ts'
import { nameOf } from './places.ts'
import { isMyTerritory } from './reach.ts'

const choiceBox = (id: string) => $<HTMLSelectElement>(id)
/** What a login with this role belongs to: a territory, a store (`account`), or the distributor. */
const scopeKind = (role: string) => page.GRANTABLE.find(one => one.role === role)?.scope_kind ?? 'distributor'

/** Offers what the chosen role needs: a territory to pick, or stores. */
function syncUserScope(): void {
  const kind = scopeKind(choiceBox('u_role').value)
  const choices = kind === 'territory' ? page.TERRS.filter(({ id }) => isMyTerritory(id)) : []
  draw(
    choiceBox('u_scope'),
    html`${choices.length > 1 && html`<option value="">Pick a territory</option>`}${choices.map(({ id, name }) => html`<option value="${id}">Territory ${name}</option>`)}`,
  )
  $('u_scopebox').hidden = !choices.length
  $('u_stores').hidden = kind !== 'account'
  if (kind === 'account') drawStorePicker()
}

/** Opens the dialog on the login with this id; null for a new login. */
export function openUserDialog(id: string | null): void {
  const person = page.PROFS.find(one => one.id === id) ?? null
  page.LOGIN = person
  tell('u_msg', '')
  $('u_new').hidden = $('u_save').hidden = !!person
  $('u_old').hidden = !person
  if (person) showLogin(person)
  else showNew()
  // Escape and Back press Cancel, which asks about unsaved typing. Before that, `mayHidePassword` asks whether a new password that still shows was
  // noted.
  openModal('mUser', person ? undefined : boxOf('u_name'), mayHidePassword)
}

/** Fills the dialog for a new login, with a suggested password. */
function showNew(): void {
  $('u_title').textContent = 'Add a login'
  $('u_sub').textContent =
    'Roles are the ones you are allowed to issue — the list comes from the server, ' +
    'so anything offered here will actually be accepted.'
  for (const id of ['u_name', 'u_emp', 'u_email']) boxOf(id).value = ''
  boxOf('u_pw').value = suggestPw()
  resetPicker()
  const roles = [...page.GRANTABLE].sort((a, b) => b.rank - a.rank)
  // No role is chosen in advance: it can't be changed later, and the first one in the list may do everything.
  draw(
    choiceBox('u_role'),
    html`${roles.length > 1 && html`<option value="">Choose a role</option>`}${roles.map(({ role, label }) => html`<option value="${role}">${label}</option>`)}`,
  )
  syncUserScope()
}

function showLogin(person: Person): void {
  const territory = page.TERRS.find(({ id }) => id === person.territory_id)
  const store = [...page.ACCT_BY.values()].flat().find(({ id }) => id === person.dealer_id)
  $('u_title').textContent = person.name || person.email || 'Login'
  $('u_sub').textContent = 'What this login is, and the things that can be done to it.'
  const placeWords = html`${territory && ` · Territory ${territory.name}`}${store && ` · ${store.name}`}`
  const youWords = person.id === page.ME?.id && html` · <b>this is you</b>`
  draw(
    $('u_who'),
    html`<p><b>${person.email}</b></p>
    <p class="muted">${rnRoleLabel(person.role) || '—'}${placeWords}${youWords}</p>`,
  )
  boxOf('u_newpw').value = suggestPw()
  $('u_del').hidden = person.id === page.ME?.id
  drawCoverage(person)
  if (person.dealer_id) void showOverseen(person)
  void offerPassword(person)
}

/**
 * Offers to set the login's password and e-mail address, but only to people who work with all stores that the login sees: with the new password, they
 * can sign in as that person.
 */
async function offerPassword({ id }: Person): Promise<void> {
  const offeredIds = ['u_pwbox', 'u_chgemail']
  for (const one of offeredIds) $(one).hidden = false
  if (id === page.ME?.id || rnIsAdmin(page.ME?.role)) return
  const { data } = await client.rpc('rn_reaches_login', { p_id: id }, { get: true })
  if (page.LOGIN?.id === id) for (const one of offeredIds) $(one).hidden = data === false
}

/** Shows in the dialog which other stores the login reaches through groups. */
async function showOverseen(person: Person): Promise<void> {
  // The line below which the groups are shown.
  const above = $('u_who').lastElementChild!
  const groups = await readOverseen({ p_person: person.id })
  // If the dialog shows somebody else by now, nothing is added to it.
  if (!groups?.length || !above.isConnected) return
  // The stores that the login sees besides its own.
  const others = groups.flatMap(({ stores }) => stores).filter(({ id }) => id !== person.dealer_id)
  const names = others.map(({ name }) => name).join(', ') || 'no other store yet'
  const through = groups.length === 1 ? 'a group' : `${groups.length} groups`
  above.after(
    element(html`<div><p class="sub">Also oversees, through ${through}: ${names}.</p>${groups.map(takeOutForm)}</div>`),
  )
}

/** Takes a store out of a group, then shows the groups again. `button` stands beside the choice of the store. */
async function takeStoreOut(button: HTMLElement): Promise<void> {
  const message = await takeOut(button)
  if (!message) return
  if (!page.LOGIN) {
    await readJoined()
    return tell('u_msg', message)
  }
  for (const old of $('u_who').querySelectorAll('div, .msg')) old.remove()
  await showOverseen(page.LOGIN)
  // The message is shown below the groups, because the dialog's message line may still show a new password.
  $('u_who').append(element(message))
}

/** What is missing or wrong on the form for a new login, or null. `kind`: `territory`, `account` or `distributor`, whichever the login belongs to. */
function formProblem(kind: string): string | null {
  if (!typedIn('u_email')) return 'An email is the login.'
  if (!choiceBox('u_role').value) return 'Pick a role.'
  const problem = issuedPasswordProblem(typedIn('u_pw'))
  if (problem) return problem
  if (kind === 'territory' && !choiceBox('u_scope').value) return 'Pick a territory.'
  return kind === 'account' ? pickProblem() : null
}

async function createLogin(): Promise<void> {
  const role = choiceBox('u_role').value
  const placeKind = scopeKind(role)
  const problem = formProblem(placeKind)
  if (problem !== null) {
    if (problem === UNREAD) void readJoined()
    // A long list of stores may have pushed the box for the group's name out of sight. With the focus, it is back in sight.
    if (placeKind === 'account' && pickProblem() === problem) document.getElementById('u_gname')?.focus()
    return tell('u_msg', problem)
  }
  const email = typedIn('u_email')
  const password = typedIn('u_pw')
  // The territory or the store that the login belongs to.
  const placeColumns: Record<string, string | null> = {
    ...(placeKind === 'territory' && { territory_id: choiceBox('u_scope').value }),
    ...(placeKind === 'account' && { dealer_id: pickedHome() }),
  }
  // The login with the typed e-mail address, if there is one.
  const findLogin = () => page.PROFS.find(person => person.email.toLowerCase() === email.toLowerCase())
  // The login that had the typed e-mail address before Create was pressed, if there was one.
  const existing = findLogin()
  await withDialogOff('mUser', async () => {
    const plan = placeKind === 'account' ? planForPicked() : null
    // How the new login's stores come into one group; null if it needs none.
    const joinPlan = plan?.needed && plan.conflict === null ? plan : null
    // The part of the request that names the group for the new login's stores.
    const group = joinPlan && groupAsked(joinPlan)
    tell('u_msg', 'Creating…', 'busy')
    const nameColumns = { name: typedIn('u_name') || null, emp_id: typedIn('u_emp') || null }
    const request = { ...nameColumns, ...(password && { password }), ...placeColumns, ...group }
    const answer = await askAdmin({ action: 'create', email, role, ...request })
    await refreshPeople()
    const createdLogin = findLogin()
    // After an error: if the login exists now, did not before, and is as it was asked for, only the answer was lost.
    const isAsAsked = Object.entries({ role, ...placeColumns }).every(
      ([column, value]) => createdLogin?.[column as keyof Person] === value,
    )
    const isAnswerLost = answer.error && createdLogin && !existing && isAsAsked
    // The login gets its other stores last. If they are missing, the login is deleted, so that the next press creates it with all of them.
    const lacksStores = isAnswerLost && group && (await readOverseen({ p_person: createdLogin.id }))?.length === 0
    if (lacksStores) {
      // The answer to deleting the incomplete login.
      const back = await askAdmin({ action: 'delete', userId: createdLogin.id })
      await refreshPeople()
      if (back.error) answer.error = 'The login was created without its other stores. Delete it, then add it again.'
    }
    if (answer.error && (!isAnswerLost || lacksStores)) {
      tell('u_msg', answer.error)
      if (!group) return
      await loadTerritories()
      return readJoined()
    }
    const note = joinPlan && group ? joinedWords(joinPlan, group) : ''
    if (createdLogin) openUserDialog(createdLogin.id)
    else markClean('u_new')
    if (isAnswerLost) {
      const next = 'Press Set new password for another one.'
      return tell('u_msg', `Created, but its password was lost on the way.${note} ${next}`, 'ok')
    }
    const passwordHtml = newPasswordHtml(answer, password, ' — write it down now, it is not shown again.')
    const anotherHint =
      createdLogin && ' To hand over a different one, type it in New password and press Set new password.'
    tell('u_msg', html`Created. Password: ${passwordHtml}${note}${anotherHint}`, 'ok')
  })
}

const generatedNote = ' — the login service generated this instead of the one you typed, so this is the one that works.'

/** The new password, with a button to copy it. It is shown only here, and is lost once the dialog closes. */
const newPasswordHtml = (answer: AdminAnswer, typed: string, advice: string): Markup =>
  html`${pwCopyHtml(answer.tempPassword ?? typed)}${isOtherPassword(typed, answer) ? generatedNote : advice}`

async function setPassword({ id }: Person): Promise<void> {
  const password = typedIn('u_newpw')
  const problem = issuedPasswordProblem(password)
  if (problem) return tell('u_msg', problem)
  tell('u_msg', 'Setting…', 'busy')
  const answer = await withDialogOff('mUser', () => doReset(id, password))
  if (answer.error) return tell('u_msg', answer.error)
  boxOf('u_newpw').defaultValue = password
  tell('u_msg', html`Password is now ${newPasswordHtml(answer, password, ' — write it down now.')}`, 'ok')
}

async function changeEmail({ id, email: was }: Person): Promise<void> {
  const typed = prompt('New email for this login:', was)
  if (typed === null) return
  const email = typed.trim()
  if (!email) return tell('u_msg', 'An email is the login — it cannot be blank.')
  tell('u_msg', 'Changing…', 'busy')
  await withDialogOff('mUser', async () => {
    const { error } = await askAdmin({ action: 'email', userId: id, email })
    await refreshPeople()
    // After an error the address may have been changed all the same, and only the answer lost.
    const isChanged = page.PROFS.some(person => person.id === id && person.email === email.toLowerCase())
    if (error && !isChanged) return tell('u_msg', error)
    openUserDialog(id)
    tell('u_msg', 'Email changed.', 'ok')
  })
}

async function deleteLogin(person: Person): Promise<void> {
  if (
    !(await rnConfirm(
      [
        `Delete the login for ${nameOf(person)}?`,
        'They lose access as soon as their device has signal. Anything they recorded stays — visits, invoices and equipment ' +
          'all keep the name that was stamped on them at the time.',
        runsTerritories(person) && beforeDeleting,
        'This cannot be undone.',
      ]
        .filter(Boolean)
        .join('\n\n'),
    ))
  )
    return
  tell('u_msg', 'Deleting…', 'busy')
  const { error } = await withDialogOff('mUser', () => askAdmin({ action: 'delete', userId: person.id }))
  if (error) tell('u_msg', error)
  else close()
  await refreshPeople()
  // If the login is gone in spite of an error, only the answer was lost. Then the dialog closes.
  if (error && page.PROFS.some(({ id }) => id === person.id)) return
  if (page.LOGIN === person) close()
  noteLeft(person)
  await sayStillOwed()
}

async function cancel(): Promise<void> {
  if (await mayDiscard('mUser')) close()
}

function close(): void {
  closeModal('mUser')
  $('u_coverbox').replaceChildren()
  page.LOGIN = null
}

export const loginDialog: HomeCard = {
  wire() {
    wireCopy($('u_msg'))
    $('u_role').addEventListener('change', syncUserScope)
    // Choosing the store to take out of a group is no unsaved work: the dialog may close without a question.
    $('u_who').addEventListener('change', () => markClean('u_who'))
    $('mUser').addEventListener('click', event => {
      const button = (event.target as Element).closest<HTMLElement>('[data-group]')
      if (button) void takeStoreOut(button)
    })
    $('u_cancel').addEventListener('click', () => void cancel())
    $('u_save').addEventListener('click', () => void createLogin())
    for (const [id, act] of Object.entries({ u_reset: setPassword, u_chgemail: changeEmail, u_del: deleteLogin })) {
      $(id).addEventListener('click', () => {
        if (page.LOGIN) void act(page.LOGIN)
      })
    }
  },
}
