// The contacts in an account's record. They are part of the settings card, and saved after it.
import type { RecordCard } from '../record/cards.ts'
import { page } from '../state.ts'
import { allContacts, liveContacts, saveContacts, seedContacts } from './editor.ts'
import { whyUntitled, type Contact, type TypedContact } from './records.ts'
import { loadStoreLogins, loginsLeft } from './logins.ts'

export const contactsCard: RecordCard<Contact[], TypedContact[]> = {
  at: 'f_people',
  read: loadStoreLogins,
  seed: ({ id }) => seedContacts('f_', page.CONTACTS.get(id)),
  state: () => liveContacts('f_'),
  typed: () => allContacts('f_'),
  retype: contacts => seedContacts('f_', contacts),
  async save({ id }, now, was) {
    const untitledWords = whyUntitled(now)
    const note = loginsLeft(page.CONTACTS.get(id) ?? [], now)
    const why = untitledWords ?? (await saveContacts(id, now, was))
    return why === null
      ? { note }
      : { failed: `The people failed: ${why}`, after: 'Settings saved', ...(untitledWords && { known: was }) }
  },
}
