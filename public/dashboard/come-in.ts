// Opens the page on what the signed-in person asks for and may see: one territory's figures, every territory's, or those of one account.
import { rnFetchAll } from '../data/index.ts'
import {
  client,
  early,
  mayUseRepPage,
  noAccess,
  scopeWords,
  settleScope,
  startLater,
  yourLogin,
} from '../page/index.ts'
import {
  RN_WEEK_END_ERROR,
  rnInternalRead,
  rnLevel,
  rnLoadWeekEnd,
  rnParam,
  rnScopeControl,
  type Profile,
} from '../session/index.ts'
import { $, assign, draw, html, redraw } from '../theme/index.ts'
import { openAccount } from './account/come-in.ts'
import { readSold } from './cards/sold.ts'
import { askPeriods, beginSales, followSpan, load } from './load.ts'
import { changed, page } from './state.ts'

/** The accounts of a territory; without one, all that the login may see. They are asked for before the page knows which territory it shows. */
const askAccounts = early(async (distributor: string, territory: string | null) => {
  const accounts = () =>
    client.from('accounts').select('id, name, territory_id, archived_at').eq('distributor_id', distributor)
  return Promise.all([
    rnFetchAll(() => (territory ? accounts().eq('territory_id', territory) : accounts())),
    rnInternalRead(client),
  ])
})

export async function comeIn(me: Partial<Profile>): Promise<void> {
  const { role, territory_id, distributor_id } = me
  // Warehouse people may not use this page: they can read some of the documents, but no calls and quotas, so the figures would be far too low.
  if (!mayUseRepPage(role, html`The Sales Tracker is for reps and distributor admins. ${yourLogin(role)}`)) return
  const weekEndRead = rnLoadWeekEnd(client, distributor_id)
  const accountId = rnParam('a')
  if (accountId) return openAccount(accountId, me, weekEndRead)
  askPeriods.begin(distributor_id!)
  const wantedTerritory = rnParam('t')
  const isDistributorLevel = rnLevel(role) === 'distributor'
  askAccounts.begin(distributor_id!, wantedTerritory ?? (isDistributorLevel ? null : (territory_id ?? null)))
  // Which territory the page shows, or that it shows all of them; null if that is not settled yet.
  const scope = await settleScope(me, wantedTerritory, {
    page: 'dashboard.html',
    what: 'The dashboard reads one territory',
  })
  if (!scope) return
  assign(page, scope, { SOLD: null })
  drawHead(role)
  await weekEndRead
  if (RN_WEEK_END_ERROR) return startLater('on which day the week ends', RN_WEEK_END_ERROR)
  beginSales()
  /** `internal`: the throw-away accounts. */
  const [accounts, internal] = await askAccounts(distributor_id!, scope.TERR?.id ?? null)
  if (accounts.error) return startLater('the accounts', accounts.error.message)
  const { TERR, MYTERRS } = scope
  if (TERR && !accounts.data.length && !MYTERRS.some(({ id }) => id === TERR.id))
    return noAccess(
      html`<p>Your login sees no accounts of territory ${TERR.name}.</p><p><a class="btn" href="dashboard.html">Back</a></p>`,
    )
  const thrownAway = new Set(internal.data.map(({ account_id }) => account_id))
  page.ACCTS = accounts.data.filter(({ id }) => !thrownAway.has(id))
  sayLeftOut(accounts.data.length - page.ACCTS.length)
  followSpan(load)
  await Promise.all([changed('scope'), load()])
  // What sold this year takes longer to read, and the page doesn't wait for it.
  void readSold()
}

function drawHead(role: Profile['role'] | undefined): void {
  const { TERR, MYTERRS } = page
  draw(
    $('crumb'),
    html`<a href="app.html">Home</a> ›
    ${TERR && html`<a href="app.html?t=${TERR.id}">Territory ${TERR.name}</a> › `}Sales Tracker`,
  )
  const whose = TERR ? `territory ${TERR.name}` : scopeWords(page)
  $('whose').textContent = whose
  $('title').textContent = `Sales Tracker — ${whose}`
  rnScopeControl($('scope'), 'dashboard.html', TERR?.id, MYTERRS, role, () => ({ y: TERR && rnParam('y') }))
}

const sayLeftOut = (n: number): void =>
  redraw(
    $('leftOut'),
    n
      ? `The ${n} throw-away ${n === 1 ? 'account is' : 'accounts are'} left out: nothing sold to them is revenue.`
      : '',
  )
