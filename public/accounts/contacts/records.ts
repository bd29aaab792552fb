// A store's contacts, as plain records: people with a title, such as the Service Manager.
import { norm } from '../../session/index.ts'
import type { ListLine } from '../record/lists.ts'

/** A contact as the editor shows it, its texts as typed. `role_label`: the title, such as "Service Manager". */
export interface TypedContact {
  id: string
  role_label: string
  name: string
  email: string
}

/** A contact as saved. `role_label`: the title, such as "Service Manager". */
export interface Contact extends ListLine {
  role_label: string
  name: string | null
  email: string | null
}

/** The usual titles. A store without contacts gets an empty row for each. */
const BASE_CONTACTS = ['Service Manager', 'Parts Manager', 'Accounting']

/** The rows that the editor begins with: the contacts on file or, without any, the usual titles. */
export function startingRows(stored: Contact[]): TypedContact[] {
  if (stored.length)
    return stored.map(({ id, role_label, name, email }) => ({ id, role_label, name: name ?? '', email: email ?? '' }))
  return BASE_CONTACTS.map(role_label => ({ id: crypto.randomUUID(), role_label, name: '', email: '' }))
}

/** The contacts to save. A row with only a title is left out: every store starts with a few of those. */
export const contactsToSave = (rows: TypedContact[]): Contact[] =>
  rows
    .map(({ id, role_label, name, email }) => ({
      id,
      role_label: role_label.trim(),
      name: name.trim() || null,
      email: email.trim() || null,
    }))
    .filter(({ name, email }) => name || email)

/** Why these contacts can't be saved, or null. */
export function whyUntitled(contacts: Contact[]): string | null {
  const one = contacts.find(({ role_label }) => !role_label)
  return one ? `${one.name ?? one.email} needs a title. Type one, or remove the contact.` : null
}

/** The role that the title of a store's contact suggests for their login. */
export function proposedRole(title: string): 'parts' | 'advisor' | 'manager' {
  if (/parts/i.test(title)) return 'parts'
  return /advisor|writer/i.test(title) ? 'advisor' : 'manager'
}

/** A contact as an Excel card lists it. */
type CardContact = Omit<Contact, 'id'>

/**
 * Whether both contacts have a name, and not the same one. If they share a title, one may have followed the other there, and neither gets the other's
 * email address.
 */
export const haveOtherNames = (one: Pick<CardContact, 'name'>, other: Pick<CardContact, 'name'>): boolean =>
  !!norm(one.name) && !!norm(other.name) && norm(one.name) !== norm(other.name)

/**
 * Merges a workbook's contacts into the stored ones. A contact is found by name, else by email, else by title, and keeps the title on file. Only
 * blanks are filled, unless the workbook is to replace what is there.
 */
export function mergeContacts(stored: Contact[], fromCard: CardContact[], replace: boolean): Contact[] {
  const mergedContacts = stored.map(contact => ({ ...contact }))
  for (const given of fromCard.filter(({ name, email }) => name || email)) {
    const match = (['name', 'email', 'role_label'] as const)
      .map(column => given[column] && mergedContacts.find(contact => norm(contact[column]) === norm(given[column])))
      .find(Boolean)
    if (!match)
      mergedContacts.push({ ...given, id: crypto.randomUUID(), name: given.name || null, email: given.email || null })
    if (!match || (!replace && haveOtherNames(match, given))) continue
    for (const column of ['name', 'email'] as const) {
      if (given[column] && (replace || !match[column])) match[column] = given[column]
    }
  }
  return mergedContacts
}
