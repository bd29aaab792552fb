// Approving a new account makes it, with the settings and the people that were asked for.
import { rnFetchAll } from '../../data/index.ts'
import { client, refusal, tell } from '../../page/index.ts'
import { idFor } from '../../theme/index.ts'
import { loadTerritories } from '../load.ts'
import { page } from '../state.ts'
import { clashing, contactsAsked, settingsAsked } from './account.ts'
import { barred, barredSince, notApproved, stamp } from './approve.ts'
import { loadRequests } from './queue.ts'

// The steps answer what went wrong, or null.

async function writeSettings(account_id: string, settings: ReturnType<typeof settingsAsked>): Promise<string | null> {
  if (!settings) return null
  const row = { ...settings, account_id, distributor_id: page.ME!.distributor_id! }
  const { error } = await client
    .from('rn_account_settings')
    .upsert(row, { onConflict: 'account_id', ignoreDuplicates: true })
  return error && error.message
}

async function writeContacts(account_id: string, contacts: ReturnType<typeof contactsAsked>): Promise<string | null> {
  if (!contacts.length) return null
  const distributor_id = page.ME!.distributor_id!
  // Their ids follow from the request's, so that nobody is written twice.
  const rows = contacts.map((contact, i) => ({
    ...contact,
    id: idFor(`${account_id} contact ${i}`),
    account_id,
    distributor_id,
  }))
  const { error } = await client.from('rn_account_contacts').upsert(rows, { ignoreDuplicates: true })
  return error && error.message
}

interface Asked {
  id: string
  name: string
  territory_id: string
}

/** The account takes the request's id: one whose answer was lost is found again, and what it lacks is written. */
async function makeAccount({ id, name, territory_id }: Asked): Promise<string | null> {
  const accounts = await rnFetchAll(() => client.from('accounts').select('id, name, territory_id'))
  if (accounts.error) return `Could not read the accounts: ${accounts.error.message}`
  const clash = clashing(accounts.data, { id, name })
  if (clash) {
    const where = clash.territory_id === territory_id ? 'this' : 'another'
    return `"${clash.name}" already exists on ${where} territory. Decline this request, or rename that account first.`
  }
  if (accounts.data.some(account => account.id === id)) return null
  const row = { id, name: name.trim(), distributor_id: page.ME!.distributor_id!, territory_id }
  const made = await client.from('accounts').insert(row).select('id')
  if (made.error?.code === '23505') return justCreated
  const problem = refusal(made)
  return problem && `Could not create the account: ${problem}`
}

/** Two people can approve in the same second. The other one goes on with it. */
const justCreated = 'This account has just been created. If its request still waits, approve it again.'

export async function approveNewAccount(id: string, seen: string): Promise<void> {
  const { data: request, error } = await client.from('rn_account_requests').select('*').eq('id', id).maybeSingle()
  const why = barred(request, error, 'account', seen)
  if (!request || why) return notApproved(why!)
  const territory = page.TERRS.find(one => one.id === request.territory_id)?.name ?? '?'
  const asked = (request.settings as { account_no?: string | null } | null)?.account_no || null
  const typed = prompt(
    [
      `Approving "${request.name}" on territory ${territory}.`,
      'The MAS account number for it (leave blank if it has not been issued yet):',
    ].join('\n\n'),
    asked ?? '',
  )
  if (typed === null) return
  const wanted = typed.trim() || asked
  const late = await barredSince('rn_account_requests', id, 'account', seen)
  if (late) return notApproved(late)
  const problem = await makeAccount(request)
  if (problem === justCreated) return notApproved(problem)
  if (problem !== null) return tell('reqMsg', problem)

  // A step that fails leaves the account standing, and the message names it.
  const badSettings = await writeSettings(id, settingsAsked(request.settings, wanted))
  const badPeople = await writeContacts(id, contactsAsked(request.contacts))
  // An earlier press, or somebody else's, may have given it a number.
  const { data: stands } = await client
    .from('rn_account_settings')
    .select('account_no')
    .eq('account_id', id)
    .maybeSingle()
  const account_no = stands ? stands.account_no : wanted
  const badStamp = await stamp('rn_account_requests', id, seen, { account_id: id, account_no })
  const notes = [
    badSettings !== null && `its settings could NOT be written (${badSettings})`,
    badPeople !== null && `its people could NOT be written (${badPeople})`,
    badStamp !== null && `the request could NOT be stamped approved (${badStamp}) — the account exists`,
  ].filter(Boolean)

  await loadRequests()
  const number = account_no ? `as account # ${account_no}` : 'with no account number yet'
  const made = `created on territory ${territory} ${number}; it is on the Accounts list now.`
  const told = `Approved ${request.name.trim()} — ${made}`
  if (notes.length) tell('reqMsg', `${told} BUT ${notes.join('; ')}.`)
  else tell('reqMsg', told, 'ok')
  void loadTerritories()
}
