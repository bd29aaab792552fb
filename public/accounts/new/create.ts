// Makes an account at once, or asks the distributor for it. If the button is pressed again, no second account is made.
import { asJson, inDoubt, isLive, saveRows, whyNot, type FormRow } from '../../data/index.ts'
import { client, refusal } from '../../page/index.ts'
import { norm } from '../../session/index.ts'
import { liveContacts, saveContacts } from '../contacts/editor.ts'
import type { Contact } from '../contacts/records.ts'
import { askRequests } from '../load.ts'
import { hasAnything, type TypedSettings } from '../settings/fields.ts'
import { readForm } from '../settings/form.ts'
import { page } from '../state.ts'

/** An account that is being made: its id, and what of it is on file, as far as the page knows. */
export interface NewAccount {
  id: string
  name?: string
  settings?: TypedSettings
  contacts?: Contact[]
}

/** The database's code for a row whose id is there already. */
const idExists = '23505'
const distributorAndTerritory = () => ({ distributor_id: page.ME!.distributor_id!, territory_id: page.TERR!.id })

/** Creates an account. If an earlier press has created it already, it gets the name that is typed now. Returns why that failed, or null. */
export async function createAccount(name: string, id: string = crypto.randomUUID()): Promise<string | null> {
  const { error } = await client.from('accounts').insert({ id, name, ...distributorAndTerritory() })
  if (error?.code !== idExists) return error && error.message
  // The account exists: an earlier press was saved without an answer, perhaps under another name.
  // oxlint-disable-next-line fieldhand/one-way -- renames the account that this form has just made
  return refusal(await client.from('accounts').update({ name }).eq('id', id).select('id'))
}

/** Creates an account with the settings and contacts that are typed in the form. Returns why that failed, or null. */
export async function createWithDetails(begun: NewAccount, name: string): Promise<string | null> {
  const { id } = begun
  if (begun.name !== name) {
    begun.name = inDoubt(begun.name, name)
    const why = await createAccount(name, id)
    if (why !== null) return whyNot('Failed', why)
    begun.name = name
  }
  const typed = readForm('m_')
  if (begun.settings || hasAnything(typed)) {
    // The settings that an earlier press has saved, as far as the page knows.
    const known = begun.settings ?? {}
    begun.settings = inDoubt(known, typed)
    const row = {
      key: { account_id: id },
      now: typed,
      known,
      rest: { distributor_id: distributorAndTerritory().distributor_id },
    }
    const why = refusal(await saveRows(client, 'rn_account_settings', [row as FormRow<'rn_account_settings'>]), 0)
    if (why !== null) return whyNot('Account created, but settings failed', why)
    begun.settings = typed
  }
  const contacts = liveContacts('m_')
  // The contacts that an earlier press has saved, as far as the page knows.
  const known = begun.contacts ?? []
  begun.contacts = inDoubt(known, contacts)
  const why = await saveContacts(id, contacts, known)
  return why === null ? null : whyNot('Account created, but the people failed', why)
}

const noSignal = 'No connection — the request was not sent. Try again when you have signal.'

/** Asks the distributor for an account, with what is typed in the form. Returns why that failed, or null. */
export async function requestAccount(id: string, name: string): Promise<string | null> {
  const requestsAnswer = await askRequests()
  if (!isLive(requestsAnswer))
    return requestsAnswer.error?.code ? `Could not send it: ${requestsAnswer.error.message}` : noSignal
  const waiting = requestsAnswer.data!.filter(({ status }) => status === 'requested')
  const sameName = waiting.find(one => one.id !== id && norm(one.name) === norm(name))
  if (sameName) return `"${sameName.name}" is already waiting for approval.`

  const table = () => client.from('rn_account_requests')
  // An earlier press was saved without an answer. Its request is replaced, because the form may have changed since.
  // oxlint-disable-next-line fieldhand/one-way -- this form's own request, which is sent again below
  if (waiting.some(one => one.id === id)) await table().delete().eq('id', id)
  const answer = await table().insert({
    id,
    ...distributorAndTerritory(),
    name,
    settings: readForm('m_'),
    contacts: asJson(liveContacts('m_')),
    requested_by: page.ME!.id!,
  })
  return !answer.error || answer.error.code === idExists ? null : whyNot('Could not send it', answer.error.message)
}
