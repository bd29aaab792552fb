// Who can sign in at a store. A contact has a login if both have the same email address.
import { rnFetchAll, type Row } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { norm, rnRoleLabel } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { changed, page } from '../state.ts'
import type { Contact, TypedContact } from './records.ts'

/** Somebody who can sign in for a store, to see its figures. */
type StoreLogin = Pick<Row<'profiles'>, 'id' | 'name' | 'email' | 'role'>

/** The logins of the open account. */
export let LG_PROFS: StoreLogin[] = []
/** The id of the account that `LG_PROFS` belongs to. */
let loginsAccount = ''

/** Reads who can sign in for the store. */
export async function loadStoreLogins({ id }: { id: string }): Promise<void> {
  if (loginsAccount !== id) LG_PROFS = []
  loginsAccount = id
  const { data, error } = await rnFetchAll(() =>
    client.from('profiles').select('id, name, email, role').eq('dealer_id', id),
  )
  if (error || page.CURRENT?.id !== id) return
  LG_PROFS = data
  await changed('logins')
}

/** The login of this store that has the email address. */
export const loginWith = (email: string): StoreLogin | undefined =>
  LG_PROFS.find(login => norm(login.email) === norm(email))

/** Says who can still sign in though their contact is gone. Somebody who has left is often replaced by typing over the name and the email address. */
export const loginsLeft = (before: Contact[], now: Contact[]): string =>
  before
    .filter(({ email }) => !now.some(contact => norm(contact.email) === norm(email)))
    .flatMap(({ email }) => loginWith(email ?? '')?.email ?? [])
    .map(
      email =>
        `${email} can still sign in and see this store’s costs. A distributor admin can delete the login, under Home › Users.`,
    )
    .join(' ')

/** The button for a contact's login. It also tells whether there is one. */
export function loginCell({ email }: TypedContact): Markup {
  if (!page.CURRENT) return html``
  if (!email.trim()) return html`<small class="muted">email first</small>`
  const login = loginWith(email)
  const hint = login
    ? `Has a login as ${rnRoleLabel(login.role)} — open it to set a new password`
    : 'Make a login for this person at this store'
  return html`<button type="button" class="btn sm" data-login title="${hint}">${login ? 'Login ✓' : 'Login'}</button>`
}
