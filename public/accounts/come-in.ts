// From the person who has signed in to the territory, and to the account that the address names.
import { client, isForReps, isOthers, notYours, readTerritories, startLater, yourLogin } from '../page/index.ts'
import { rnNav, rnParam, rnTakeArrivalMessage, type Profile } from '../session/index.ts'
import { $, draw, html } from '../theme/index.ts'
import { loadList, readList, readTenant } from './load.ts'
import { openAccount } from './record/open.ts'
import { accountWith, page, type Territory } from './state.ts'
import { show } from './views.ts'

export async function comeIn(me: Partial<Profile>): Promise<void> {
  const { role, territory_id } = me
  if (!isForReps(role, html`Accounts are managed by distributors and their reps. ${yourLogin(role)}`)) return
  readTenant()
  const wanted = rnParam('t') ?? territory_id ?? null
  // The address names a territory before anybody knows whether it is one.
  if (wanted) readList.begin(wanted)
  const [isSettled, isBarred] = await Promise.all([settleTerritory(wanted), wanted ? isOthers(wanted, me) : false])
  rnNav('accounts.html', role, page.TERR?.id, territory_id)
  if (!isSettled) return
  if (isBarred && page.TERR?.id === wanted) return notYours(page.TERR.name, 'its accounts are kept', 'accounts.html')
  await loadList()
  if (accountWith(page.WANT_A)) await openAccount(page.WANT_A!, true)
  else show('list')
  $('arrival').textContent = rnTakeArrivalMessage()
}

/** The address's account decides, and the address follows: tabs, crumb and a copied link agree with what shows. */
async function settleTerritory(wanted: string | null): Promise<boolean> {
  const [account, territories] = await Promise.all([
    page.WANT_A ? client.from('accounts').select('territory_id').eq('id', page.WANT_A).maybeSingle() : { data: null },
    readTerritories(),
  ])
  const id = account.data?.territory_id ?? wanted
  if (id && id !== rnParam('t')) {
    const address = new URL(location.href)
    address.searchParams.set('t', id)
    history.replaceState(history.state, '', address)
  }
  if (territories.error) {
    startLater('the territories', territories.error.message)
    return false
  }
  page.TERR = territories.data.find(territory => territory.id === id) ?? null
  if (!page.TERR) pickTerritory(territories.data)
  return !!page.TERR
}

function pickTerritory(territories: Territory[]): void {
  draw($('listCrumb'), html`<a href="app.html">← Territories</a>`)
  $('listTitle').textContent = 'Which territory?'
  $('listSub').textContent = 'Accounts belong to a territory. Pick one to work in.'
  for (const id of ['filter', 'newAccount', 'accountList']) $(id).hidden = true
  $('listNone').hidden = false
  draw(
    $('listNone'),
    territories.length
      ? html`<div class="choices">${territories.map(({ id, name }) => html`<a class="btn" href="accounts.html?t=${id}">Territory ${name}</a>`)}</div>`
      : html`No territories yet. <a href="app.html">Create one first.</a>`,
  )
  show('list')
}
