// The button that creates the throw-away accounts that territories lack, and tidies those that earlier versions of Fieldhand made.
import { isLive } from '../../data/index.ts'
import { client, refusal, withButtonOff } from '../../page/index.ts'
import { rnIsAdmin } from '../../session/index.ts'
import { $, draw, grouped, html, rnConfirm, type Markup } from '../../theme/index.ts'
import type { Card } from '../card.ts'
import { loadTerritories } from '../load.ts'
import { page, whenChanged, type Store } from '../state.ts'
import { createInternalAccounts } from './internal.ts'
import {
  internalMissing,
  internalOffer,
  internalQuestion,
  internalStale,
  type MissingAccount,
  type StaleAccounts,
} from './throw-away.ts'

/** Shows the button that creates and tidies throw-away accounts, if there is something to do. */
function offerTidy(): void {
  const isRead = (['territories', 'accounts', 'account settings'] as const).every(read => !page.FAILED.has(read))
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

/** Renames, creates and removes throw-away accounts, one after the other. Answers what came of it. */
async function tidy(missing: MissingAccount[], { rename, drop }: StaleAccounts): Promise<Markup> {
  // The names of the accounts, by what was done to them. `failures`: a line for each that was left as it was.
  const done = { created: [] as string[], 'renamed to': [] as string[], removed: [] as string[] }
  const failures: string[] = []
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
  const left = failures.length > 0 && html` <span class="gold"><b>Not done:</b> ${failures.join('; ')}</span>`
  return html`Throw-away accounts: ${parts.join('; ') || 'nothing changed'}.${left}`
}

async function pressTidy(): Promise<void> {
  const missing = internalMissing(page)
  const stale = internalStale(page)
  if (!missing.length && !stale.drop.length && !stale.rename.length) return
  if (!(await rnConfirm(internalQuestion(missing, stale)))) return
  const outcome = await withButtonOff('internalMake', 'Working…', () => tidy(missing, stale))
  await loadTerritories()
  draw($('terrSub'), outcome)
}

export const tidyAccounts: Card = {
  wire() {
    whenChanged(['distributor'], offerTidy)
    $('internalMake').addEventListener('click', () => void pressTidy())
  },
}
