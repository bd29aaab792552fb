// The contacts editor. The page has two, each with a list of its own: `m_people` for a new account, `f_people` in an account's record.
import { client } from '../../page/index.ts'
import { norm } from '../../session/index.ts'
import { $, assign, draw, html, type Markup } from '../../theme/index.ts'
import { isLive, NO_SIGNAL, rnFetchAll } from '../../data/index.ts'
import { alikeForAll, saveList } from '../record/lists.ts'
import { confirmRemove } from '../remove.ts'
import type { Prefix } from '../settings/form.ts'
import { page, whenChanged } from '../state.ts'
import {
  contactsToSave,
  haveOtherNames,
  mergeContacts,
  startingRows,
  type Contact,
  type TypedContact,
} from './records.ts'
import { openLogin } from './login-dialog.ts'
import { loginCell } from './logins.ts'

/** The contacts as typed, saved or not, in each of the two editors. */
const typedContacts: Record<Prefix, TypedContact[]> = { m_: [], f_: [] }

const editorOf = (prefix: Prefix) => $(`${prefix}people`)

/** Fills an editor with the contacts on file. Without any, it gets a row for each of the usual titles. */
export function seedContacts(prefix: Prefix, stored: Contact[] = []): void {
  typedContacts[prefix] = startingRows(stored)
  renderContacts(prefix)
}

/** All lines of an editor, also those with no more than a title. */
export const allContacts = (prefix: Prefix): TypedContact[] => typedContacts[prefix]

/** The contacts that a save would write: lines with a name or an e-mail address. */
export const liveContacts = (prefix: Prefix): Contact[] => contactsToSave(typedContacts[prefix])

/** Saves the contacts. Returns why that failed, or null. `known`: the list on file, as far as the page knows it. */
export async function saveContacts(account: string, now: Contact[], known: Contact[]): Promise<string | null> {
  const saved = await saveList('rn_account_contacts', account, now, known)
  if ('why' in saved) return saved.why
  page.CONTACTS.set(account, saved.rows)
  return null
}

/** Saves a workbook's contacts on an account. `replace`: whether they replace names and emails on file, too. Answers why it failed, or null. */
export async function applyCardContacts(
  account: string,
  fromCard: Omit<Contact, 'id'>[],
  replace: boolean,
): Promise<string | null> {
  const stored = await rnFetchAll(
    () => client.from('rn_account_contacts').select('id, role_label, name, email').eq('account_id', account),
    ['sort', 'id'],
  )
  if (!isLive(stored)) return stored.error?.message ?? NO_SIGNAL
  const merged = mergeContacts(stored.data, fromCard, replace)
  const now = alikeForAll(account, merged, stored.data, ({ role_label, name }) => `${role_label} ${name}`)
  const saved = await saveList('rn_account_contacts', account, now, stored.data)
  return 'why' in saved ? saved.why : null
}

/** Merges a workbook's contacts into the rows that are being edited. A contact is found by its title, and only blanks are filled. */
export function fillContacts(prefix: Prefix, fromCard: Omit<TypedContact, 'id'>[]): void {
  for (const given of fromCard.filter(({ name, email }) => name || email)) {
    // The row in the editor that has the same title.
    const rowWithTitle = typedContacts[prefix].find(({ role_label }) => norm(role_label) === norm(given.role_label))
    if (!rowWithTitle) typedContacts[prefix].push({ ...given, id: crypto.randomUUID() })
    else if (!haveOtherNames(rowWithTitle, given))
      assign(rowWithTitle, {
        name: rowWithTitle.name.trim() || given.name,
        email: rowWithTitle.email.trim() || given.email,
      })
  }
  renderContacts(prefix)
}

const contactRow = (prefix: Prefix, contact: TypedContact): Markup => html`<div class="contact" data-id="${contact.id}">
  <input class="label" data-column="role_label" value="${contact.role_label}" aria-label="Title" title="Click to retitle"
    placeholder="Title">
  <input data-column="name" value="${contact.name}" aria-label="Name" placeholder="Name">
  <input data-column="email" value="${contact.email}" type="email" inputmode="email" autocapitalize="none" spellcheck="false"
    aria-label="Email" placeholder="Email">
  <span class="login">${prefix === 'f_' && loginCell(contact)}</span>
  <button type="button" class="btn quiet" data-remove title="Remove" aria-label="Remove">×</button>
</div>`

function renderContacts(prefix: Prefix): void {
  draw(
    editorOf(prefix),
    html`
    <div class="contact heads"><span>Title — click to change</span><span>Name</span><span>Email</span></div>
    ${typedContacts[prefix].map(contact => contactRow(prefix, contact))}
    <div class="row"><button type="button" class="btn sm" data-add>+ Add a manager</button>
      <small class="muted">General Manager, Drive Manager, Fixed Ops Director — whatever this shop actually calls them.</small></div>`,
  )
  for (const box of editorOf(prefix).querySelectorAll('input')) box.autocomplete = 'off'
}

/** Shows again, for each contact, whether they have a login. */
function drawLogins(): void {
  for (const contact of typedContacts.f_)
    drawLogin(editorOf('f_').querySelector<HTMLElement>(`[data-id="${contact.id}"]`)!, contact)
}

const drawLogin = (line: HTMLElement, contact: TypedContact) => draw(line.querySelector('.login')!, loginCell(contact))

function removeContact(prefix: Prefix, { id, role_label, name, email }: TypedContact): void {
  const drop = () => {
    typedContacts[prefix] = typedContacts[prefix].filter(contact => contact.id !== id)
    renderContacts(prefix)
  }
  const who = name.trim() || email.trim()
  if (who) confirmRemove(who, role_label.trim().toLowerCase() || 'contact', drop)
  else drop()
}

function addContact(prefix: Prefix): void {
  typedContacts[prefix].push({ id: crypto.randomUUID(), role_label: '', name: '', email: '' })
  renderContacts(prefix)
  editorOf(prefix).querySelector<HTMLElement>('.contact:nth-last-child(2) input')!.focus()
}

function wireEditor(prefix: Prefix): void {
  // The line of the editor that an element is in, and the contact on that line.
  const contactAt = (target: EventTarget | null) => {
    const line = (target as Element).closest<HTMLElement>('[data-id]')
    return { line, contact: typedContacts[prefix].find(({ id }) => id === line?.dataset.id) }
  }
  editorOf(prefix).addEventListener('input', event => {
    const { line, contact } = contactAt(event.target)
    const {
      dataset: { column },
      value,
    } = event.target as HTMLInputElement
    if (!contact) return
    contact[column as 'name'] = value
    // The line also says whether the contact has a login. Logins are found by the email address, so that part is drawn again.
    if (column === 'email' && prefix === 'f_') drawLogin(line!, contact)
  })
  editorOf(prefix).addEventListener('click', event => {
    const button = (event.target as Element).closest('button')
    const { contact } = contactAt(event.target)
    if (button?.matches('[data-add]')) addContact(prefix)
    else if (button?.matches('[data-remove]')) removeContact(prefix, contact!)
    else if (button?.matches('[data-login]')) void openLogin(contact!)
  })
}

export function wireContacts(): void {
  for (const prefix of ['m_', 'f_'] as const) wireEditor(prefix)
  whenChanged(['logins'], drawLogins)
}
