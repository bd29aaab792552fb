// From the person who has signed in to the territory, and to the account that the address names.
import { client, isForReps, isOthers, notYours, readTerritories, settleTerritory, yourLogin } from '../page/index.ts'
import { rnParam, rnTakeArrivalMessage, type Profile } from '../session/index.ts'
import { $, html } from '../theme/index.ts'
import { askVisits } from './history/card.ts'
import { askDetails, loadList, readList, readTenant } from './load.ts'
import { openAccount } from './record/open.ts'
import { accountWith, page } from './state.ts'
import { show } from './views.ts'

export async function comeIn(me: Partial<Profile>): Promise<void> {
  const { role, territory_id } = me
  if (!isForReps(role, html`Accounts are managed by distributors and their reps. ${yourLogin(role)}`)) return
  const wanted = rnParam('t') ?? territory_id ?? null
  // Everything hangs on it, and a browser asks for six things at a time.
  const place = territoryOf(wanted)
  readTenant()
  // The address names a territory before anybody knows whether it is one.
  if (wanted) readList.begin(wanted)
  const territories = Promise.resolve(readTerritories())
  if (page.WANT_A) {
    askDetails.begin(page.WANT_A)
    askVisits.begin(page.WANT_A)
  }
  const [id, isBarred] = await Promise.all([place, wanted ? isOthers(wanted, me) : false])
  const asked = { page: 'accounts.html', what: 'Accounts belong to a territory' }
  page.TERR = await settleTerritory(me, id, asked, territories)
  if (!page.TERR) return
  if (isBarred && page.TERR.id === wanted) return notYours(page.TERR.name, 'its accounts are kept', 'accounts.html')
  await loadList()
  if (accountWith(page.WANT_A)) await openAccount(page.WANT_A!, true)
  else show('list')
  $('arrival').textContent = rnTakeArrivalMessage()
}

/** The address's account decides, and the address follows: tabs, crumb and a copied link agree with what shows. */
async function territoryOf(wanted: string | null): Promise<string | null> {
  const account =
    page.WANT_A && (await client.from('accounts').select('territory_id').eq('id', page.WANT_A).maybeSingle()).data
  const id = (account && account.territory_id) ?? wanted
  if (id && id !== rnParam('t')) {
    const address = new URL(location.href)
    address.searchParams.set('t', id)
    history.replaceState(history.state, '', address)
  }
  return id
}
