// Opens the page for the person who has signed in: finds the territory, reads its list, and opens the account that the address may name.
import {
  client,
  isOthersTerritory,
  mayUseRepPage,
  readTerritories,
  sayNotYours,
  settleTerritory,
  yourLogin,
} from '../page/index.ts'
import { rnParam, rnTakeArrivalMessage, takeLinkedWeek, type Profile } from '../session/index.ts'
import { $, html } from '../theme/index.ts'
import { askVisits } from './history/card.ts'
import { askDetails, loadList, readDistributorRules, readList } from './load.ts'
import { openAccount } from './record/open.ts'
import { accountWith, page } from './state.ts'
import { BEGUN, show } from './views.ts'

export async function comeIn(me: Partial<Profile>): Promise<void> {
  const { role, territory_id } = me
  if (!mayUseRepPage(role, html`Accounts are managed by distributors and their reps. ${yourLogin(role)}`)) return
  // The territory in the address, or else the login's own.
  const wanted = rnParam('t') ?? territory_id ?? null
  // The territory is requested first: without it the page can't go on, and a browser sends only six requests at a time.
  const territory = territoryOf(wanted)
  readDistributorRules()
  // To save time, the list of accounts is requested before anybody has checked that the territory in the address exists.
  if (wanted) readList.begin(wanted)
  // Requests the territories now. `settleTerritory` waits for the answer.
  const territoriesRead = Promise.resolve(readTerritories())
  if (page.WANT_A) {
    askDetails.begin(page.WANT_A)
    askVisits.begin(page.WANT_A)
  }
  // `isBarred`: whether the territory in the address belongs to others, and not to this login.
  const [id, isBarred] = await Promise.all([territory, wanted ? isOthersTerritory(wanted, me) : false])
  const pickTerritory = { page: 'accounts.html', what: 'Accounts belong to a territory' }
  page.TERR = await settleTerritory(me, id, pickTerritory, territoriesRead)
  if (!page.TERR) return
  if (isBarred && page.TERR.id === wanted) return sayNotYours(page.TERR.name, 'its accounts are kept', 'accounts.html')
  page.IS_BACK = rnParam('week') === BEGUN
  page.WANT_WEEK = takeLinkedWeek()
  await loadList()
  // Somebody may have gone back to the list meanwhile, so this goes by the present address.
  const account = rnParam('a')
  if (accountWith(account)) await openAccount(account!, true)
  else show('list')
  $('arrival').textContent = rnTakeArrivalMessage()
}

/** The id of the territory to open: that of the account in the address, else `wanted`. The address is corrected, too: tabs and links go by it. */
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
