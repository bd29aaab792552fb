// New territories, and the throw-away account that each of them has.
import { rnFetchAll } from '../data/index.ts'
import { RN_INTERNAL, closeModal, openModal, rnInternalName, rnIsAdmin } from '../session/index.ts'
import { $, draw, html, rnConfirm, type Markup } from '../theme/index.ts'
import { boxOf, enterPresses, tell, typedIn, working } from './controls.ts'
import { grouped } from './grouped.ts'
import { loadTerritories } from './load.ts'
import { norm } from './names.ts'
import { pressed } from './pressed.ts'
import { client, page, type Store, type Territory } from './state.ts'
import { internalMissing, internalOffer, internalQuestion, internalStale, type Missing, type Stale } from './throw-away.ts'
import { refusal } from '../page/written.ts'

export function renderInternalButton(): void {
  const known = rnIsAdmin(page.ME?.role) && !page.FAILED.has('territories') && !page.FAILED.has('accounts') && !page.FAILED.has('account settings')
  const offer = known ? internalOffer(page) : null
  $('internalMake').hidden = offer === null
  $('internalMake').textContent = offer
}

/** Ids of the accounts made here, by territory and kind: a second try completes what the first one left behind. */
const ids = new Map<string, string>()

function idOf(territory: Territory, kind: string): string {
  const key = `${territory.id} ${kind}`
  const id = ids.get(key) ?? crypto.randomUUID()
  ids.set(key, id)
  return id
}

/** Answers the names made, and a line for each that was not, or not whole. */
async function createInternalAccounts(territory: Territory, kinds: string[]): Promise<{ made: string[], refused: string[] }> {
  const made: string[] = []
  const refused: string[] = []
  const distributor_id = page.ME!.distributor_id!
  const { data: accounts, error: unread } = await rnFetchAll(() => client.from('accounts').select('id, name'))
  for (const kind of kinds) {
    const name = rnInternalName(territory.name, kind)
    const id = idOf(territory, kind)
    if (unread) {
      refused.push(`${name} — ${unread.message}`)
      continue
    }
    if (accounts.some(other => other.id !== id && norm(other.name) === norm(name))) {
      refused.push(`${name} — an account of that name already exists`)
      continue
    }
    const account = await client.from('accounts').upsert({ id, name, distributor_id, territory_id: territory.id }).select('id')
    if (account.error || !account.data.length) {
      refused.push(`${name} — ${account.error?.message || 'not created'}`)
      continue
    }
    accounts.push({ id, name })
    const settings = await client.from('rn_account_settings').upsert({
      account_id: id, distributor_id, internal_kind: kind, price_list_id: null,
      notes: `The territory's ${RN_INTERNAL[kind]!.toLowerCase()} account. Nothing sold to it is revenue.`,
    }, { onConflict: 'account_id' }).select('account_id')
    const problem = refusal(settings)
    if (problem === null) made.push(name)
    else refused.push(`${name} — created, but NOT flagged: ${problem}`)
  }
  return { made, refused }
}

/** Removes an account that nothing was ever written on; answers why it was left, or null. */
async function removeEmpty({ id, name }: Store): Promise<string | null> {
  const count = (table: 'rn_visits' | 'rn_invoices') => client.from(table).select('id', { count: 'exact', head: true }).eq('account_id', id)
  const counts = await Promise.all([count('rn_visits'), count('rn_invoices')])
  // An answer out of this device's own copy does not say that there is nothing by now.
  const unknown = counts.find(({ error, count, statusText }) => error || count === null || statusText === 'cached')
  if (unknown) return `${name} — not removed: ${unknown.error?.message || 'the server did not answer'}`
  const [visits, documents] = counts.map(answer => answer.count)
  if (visits || documents) return `${name} — kept: it has ${visits} visit(s) and ${documents} document(s)`
  const { data, error } = await client.from('accounts').delete().eq('id', id).select('id')
  if (error) return `${name} — not removed: ${error.message}`
  return data.length ? null : `${name} — not removed (this login may not delete accounts)`
}

/** Creates, renames and removes, one after the other; answers what came of it. */
async function tidy(missing: Missing[], { rename, drop }: Stale): Promise<Markup> {
  const done = { 'created': [] as string[], 'renamed to': [] as string[], 'removed': [] as string[] }
  const refused: string[] = []
  for (const [territory, accounts] of grouped(missing, one => one.territory)) {
    const outcome = await createInternalAccounts(territory, accounts.map(({ kind }) => kind))
    done.created.push(...outcome.made)
    refused.push(...outcome.refused)
  }
  for (const { account, name } of rename) {
    const problem = refusal(await client.from('accounts').update({ name }).eq('id', account.id).select('id'))
    if (problem === null) done['renamed to'].push(name)
    else refused.push(`${account.name} — not renamed: ${problem}`)
  }
  for (const account of drop) {
    const why = await removeEmpty(account)
    if (why === null) done.removed.push(account.name)
    else refused.push(why)
  }
  const parts = Object.entries(done).flatMap(([what, names]) => (names.length ? `${what} ${names.join(', ')}` : []))
  return html`Throw-away accounts: ${parts.join('; ') || 'nothing changed'}.${
    refused.length > 0 && html` <span class="gold"><b>Not done:</b> ${refused.join('; ')}</span>`}`
}

async function pressTidy(): Promise<void> {
  const missing = internalMissing(page)
  const stale = internalStale(page)
  if (!missing.length && !stale.drop.length && !stale.rename.length) return
  if (!await rnConfirm(internalQuestion(missing, stale))) return
  const outcome = await pressed('internalMake', 'Working…', () => tidy(missing, stale))
  await loadTerritories()
  draw($('terrSub'), outcome)
}

/** Made when the form opens: pressed again after an answer that was lost, Create finds the territory that it made. */
let newId = ''

function openNew(): void {
  newId = crypto.randomUUID()
  boxOf('ntName').value = ''
  tell('ntMsg', '')
  openModal('mNewTerr', boxOf('ntName'))
}

/** Answers what the new territory came with, or the error that kept it from being made. */
async function makeTerritory(name: string): Promise<{ error: string } | { error: null, note: string }> {
  const distributor_id = page.ME!.distributor_id!
  const { data, error } = await client.from('territories').upsert({ id: newId, distributor_id, name }).select('id, name, distributor_id')
  if (error || !data[0]) return { error: error?.message || 'the server refused' }
  const van = await client.from('rn_stock_locations')
    .upsert({ distributor_id, territory_id: newId, kind: 'territory', name }, { onConflict: 'territory_id', ignoreDuplicates: true })
  if (van.error) console.warn(`Territory ${name} has no stock location:`, van.error.message)
  const { made, refused } = await createInternalAccounts(data[0], Object.keys(RN_INTERNAL))
  return {
    error: null,
    note: (made.length ? ` Its throw-away accounts were created: ${made.join(', ')}.` : '') + (refused.length ? ` Not created: ${refused.join('; ')}.` : ''),
  }
}

async function createTerritory(): Promise<void> {
  const name = typedIn('ntName')
  if (!name) return tell('ntMsg', 'Give it a name.')
  if (page.TERRS.some(other => other.name.toLowerCase() === name.toLowerCase())) return tell('ntMsg', `A territory called "${name}" already exists.`)
  tell('ntMsg', 'Creating…', 'busy')
  const outcome = await working('mNewTerr', () => makeTerritory(name))
  if (outcome.error !== null) return tell('ntMsg', `Failed: ${outcome.error}`)
  closeModal('mNewTerr')
  await loadTerritories()
  $('terrSub').textContent = `Created ${name}.${outcome.note}`
}

export function wireInternal(): void {
  $('internalMake').addEventListener('click', () => void pressTidy())
  $('terrNew').addEventListener('click', openNew)
  $('ntCancel').addEventListener('click', () => closeModal('mNewTerr'))
  $('ntCreate').addEventListener('click', () => void createTerritory())
  enterPresses('ntName', 'ntCreate')
}
