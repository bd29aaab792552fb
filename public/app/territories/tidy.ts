// The button that creates the throw-away accounts and vans that territories lack, and tidies accounts that earlier versions of Fieldhand made.
import { isLive } from '../../data/index.ts'
import { client, refusal, withButtonOff } from '../../page/index.ts'
import { rnIsAdmin } from '../../session/index.ts'
import { $, draw, grouped, html, rnConfirm, withAnd, type Markup } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { loadTerritories } from '../load.ts'
import { page, whenChanged, type Store, type Territory } from '../state.ts'
import { createInternalAccounts, createVan } from './internal.ts'
import {
  internalMissing,
  internalOffer,
  internalQuestion,
  internalStale,
  withoutVan,
  type MissingAccount,
  type StaleAccounts,
} from './throw-away.ts'

/** Shows the button, if there is something to do. */
function offerTidy(): void {
  const isRead = (['territories', 'accounts', 'account settings', 'vans'] as const).every(
    read => !page.FAILED.has(read),
  )
  const offer = rnIsAdmin(page.ME?.role) && isRead ? internalOffer(page) : null
  $('internalMake').hidden = offer === null
  $('internalMake').textContent = offer
}

/** Deletes a throw-away account that an earlier version of Fieldhand made, if it has no calls or documents. Answers why it was kept, or null. */
async function removeEmpty({ id, name }: Store): Promise<string | null> {
  const countIn = (table: 'rn_visits' | 'rn_invoices') =>
    client.from(table).select('id', { count: 'exact', head: true }).eq('account_id', id)
  const countAnswers = await Promise.all([countIn('rn_visits'), countIn('rn_invoices')])
  // An answer from the device's own copy doesn't prove that the account is unused: it may have got calls or documents since.
  const unknown = countAnswers.find(answer => !isLive(answer) || answer.count === null)
  if (unknown) return `${name} — not removed: ${unknown.error?.message || 'the server did not answer'}`
  const [visits, documents] = countAnswers.map(answer => answer.count)
  if (visits || documents) return `${name} — kept: it has ${visits} visit(s) and ${documents} document(s)`
  // oxlint-disable-next-line fieldhand/one-way -- deletes an account that has nothing on it
  const { data, error } = await client.from('accounts').delete().eq('id', id).select('id')
  if (error) return `${name} — not removed: ${error.message}`
  return data.length ? null : `${name} — not removed (this login may not delete accounts)`
}

/** Creates vans for the territories in `vanless`, and renames, creates and removes throw-away accounts. Answers what came of it. */
async function tidy(missing: MissingAccount[], { rename, drop }: StaleAccounts, vanless: Territory[]): Promise<Markup> {
  // The names of the accounts, by what was done to them. `failures`: a line for each that was left as it was.
  const done = { created: [] as string[], 'renamed to': [] as string[], removed: [] as string[] }
  const failures: string[] = []
  // The names of the territories that have got a van.
  const equipped: string[] = []
  for (const territory of vanless) {
    const failure = await createVan(territory)
    if (failure === null) equipped.push(territory.name)
    else failures.push(failure)
  }
  // Renaming comes first: an account may still have the name that another territory's new account will get.
  for (const { account, name } of rename) {
    // oxlint-disable-next-line fieldhand/one-way -- names an account after its territory
    const problem = refusal(await client.from('accounts').update({ name }).eq('id', account.id).select('id'))
    if (problem === null) done['renamed to'].push(name)
    else failures.push(`${account.name} — not renamed: ${problem}`)
  }
  for (const [territory, accounts] of grouped(missing, one => one.territory)) {
    const outcome = await createInternalAccounts(
      territory,
      accounts.map(({ kind }) => kind),
    )
    done.created.push(...outcome.made)
    failures.push(...outcome.failures)
  }
  for (const account of drop) {
    const why = await removeEmpty(account)
    if (why === null) done.removed.push(account.name)
    else failures.push(why)
  }
  const parts = Object.entries(done).flatMap(([what, names]) => (names.length ? `${what} ${names.join(', ')}` : []))
  const words = [
    (missing.length || rename.length || drop.length) &&
      `Throw-away accounts: ${parts.join('; ') || 'nothing changed'}.`,
    equipped.length && `Created the ${equipped.length > 1 ? 'vans' : 'van'} of ${withAnd(equipped)}.`,
  ].filter(Boolean)
  const left = failures.length > 0 && html` <span class="gold"><b>Not done:</b> ${failures.join('; ')}</span>`
  return html`${words.join(' ') || 'Nothing changed.'}${left}`
}

async function pressTidy(): Promise<void> {
  const missing = internalMissing(page)
  const stale = internalStale(page)
  const vanless = withoutVan(page)
  if (!missing.length && !stale.drop.length && !stale.rename.length && !vanless.length) return
  if (!(await rnConfirm(internalQuestion(missing, stale, vanless)))) return
  const outcome = await withButtonOff('internalMake', 'Working…', () => tidy(missing, stale, vanless))
  await loadTerritories()
  draw($('terrSub'), outcome)
}

export const tidyAccounts: HomeCard = {
  wire() {
    whenChanged(['distributor'], offerTidy)
    $('internalMake').addEventListener('click', () => void pressTidy())
  },
}
