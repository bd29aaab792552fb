// From the person who has signed in to the territory's list, or to the store that the address names.
import { client, isForReps, settleTerritory, yourLogin } from '../page/index.ts'
import { rnLoadWeekEnd, rnParam, rnViewUrl, type Profile } from '../session/index.ts'
import { html } from '../theme/index.ts'
import { openAccount } from './call/open.ts'
import { loadCanon } from './catalogue.ts'
import { loadAll } from './list/list.ts'
import { loadStock, readAccounts } from './list/load.ts'
import { accountWith, page } from './state.ts'
import { show } from './views.ts'

/** Everything that the address decides is asked for at once. A read goes out when it is awaited, so each is given a listener here. */
const sent = <T>(request: PromiseLike<T>): Promise<T> => Promise.resolve(request)

export async function comeIn(me: Partial<Profile>): Promise<void> {
  const { role, territory_id, distributor_id } = me
  if (!isForReps(role, html`Visits are recorded by reps. ${yourLogin(role)}`)) return
  const want = rnParam('t') ?? territory_id ?? null
  void loadCanon()
  const week = rnLoadWeekEnd(client, distributor_id)
  const settings = want
    ? ([
        sent(client.from('rn_territory_settings').select('*').eq('territory_id', want).maybeSingle()),
        sent(
          client
            .from('rn_distributor_settings')
            .select('oem_case_low, oem_case_high, short_van_allowance, warehouse_email')
            .eq('distributor_id', distributor_id ?? '')
            .maybeSingle(),
        ),
        sent(
          client.from('rn_stock_locations').select('id').eq('territory_id', want).eq('kind', 'territory').maybeSingle(),
        ),
      ] as const)
    : null
  if (want) readAccounts.begin(want)
  page.TERR = await settleTerritory(me, want, {
    page: 'visit.html',
    what: 'A call is made on one account, in one territory',
  })
  if (!page.TERR || !settings) return
  const [[territory, distributor, van]] = await Promise.all([Promise.all(settings), week])
  page.SALESPERSON = territory.data?.salesperson ?? null
  page.DELIVERY = territory.data?.delivery_mode ?? 'none'
  page.OEM_LOW = Number(distributor.data?.oem_case_low ?? page.OEM_LOW)
  page.OEM_HIGH = Number(distributor.data?.oem_case_high ?? page.OEM_HIGH)
  page.ALLOW_SHORT = Number(distributor.data?.short_van_allowance ?? 0)
  page.WH_EMAIL = distributor.data?.warehouse_email ?? ''
  page.STOCK_LOC = van.data?.id ?? null
  await Promise.all([loadStock(), loadAll()])
  const a = rnParam('a')
  const fresh = rnParam('new') === '1'
  // Asked for once: at the next reload it would throw away what was typed since.
  if (fresh) history.replaceState(history.state, '', rnViewUrl({ t: page.TERR.id, a }))
  if (accountWith(a)) await openAccount(a!, { named: true, fresh })
  else show('pick')
}
