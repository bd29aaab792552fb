// Opens the Inventory page: for the van of a territory, or for the warehouse that the page's address names.
import {
  client,
  isOthersTerritory,
  mayUseRepPage,
  noAccess,
  readWarehouse,
  reloadWithSignal,
  sayNotYours,
  sentToStorePage,
  settleTerritory,
  waitBriefly,
  yourLogin,
} from '../page/index.ts'
import { rnIsAdmin, rnLoadWeekEnd, rnNav, rnParam, rnRoleLabel, type Profile } from '../session/index.ts'
import { $, assign, draw, html, rnMakeCollapsible } from '../theme/index.ts'
import { readCounted, readHand } from './hand/read.ts'
import { loadProducts } from './parts.ts'
import { page } from './state.ts'
import { show } from './views.ts'

/**
 * Functions that read what the page shows besides the stock on hand: waiting loads, transfers and stock orders, and special orders. They are called
 * even if the territory has no van on file.
 */
const otherReads: (() => unknown)[] = []
/** Has the page call `read` when it opens. */
export const readAtStart = (read: () => unknown): void => void otherReads.push(read)

function hide(...ids: string[]): void {
  for (const id of ids) $(id).hidden = true
}

function drawHead(crumb: ReturnType<typeof html>, title: string): void {
  draw($('crumbHand'), html`<a href="app.html">Home</a> › ${crumb}`)
  $('handTitle').textContent = title
}

/** Says that the stock could not be read, and has the page reload once there is signal. Answers false, for callers to pass on. */
function startLater(why: string): false {
  draw($('handSub'), html`<span class="msg">Could not read the stock: ${why}</span>`)
  $<HTMLButtonElement>('countBtn').disabled = true
  show('hand')
  reloadWithSignal()
  return false
}

/** Prepares the page for the warehouse. Answers false if it can't be opened. */
async function openWarehouse(role: string | null | undefined): Promise<boolean> {
  if (!rnIsAdmin(role) && role !== 'warehouse_manager') {
    noAccess(
      html`<p>The warehouse is counted by a distributor admin or the warehouse manager. Your login is <b>${rnRoleLabel(role)}</b>.</p>
      <p><a class="btn" href="${role === 'driver' ? 'warehouse.html' : 'app.html'}">Back</a></p>`,
      'Not this login',
    )
    return false
  }
  rnNav('stock.html', role)
  hide('loadBtn', 'xferBtn', 'soCard')
  // Only admins get the switch to the catalogue: the way back from there leads to a van, which is not for the warehouse manager.
  $('stockSwitch').hidden = !rnIsAdmin(role)
  $('countBtn').classList.add('go')
  document.body.classList.add('building')
  const [{ data, error }, mayOrder] = await Promise.all([
    client.from('rn_stock_locations').select('*').eq('id', page.WH!).eq('kind', 'warehouse').maybeSingle(),
    client.rpc('rn_can', { cap: 'build_stock_order' }, { get: true }),
  ])
  // The link “Order product” is shown or hidden before the page appears: later, it would push the buttons beside it aside.
  $('orderLink').hidden = mayOrder.data !== true
  page.LOC = data
  drawHead(
    html`<a href="${rnIsAdmin(role) ? 'app.html?v=orginv' : 'warehouse.html'}">Warehouse</a>`,
    data?.name ?? 'Warehouse',
  )
  return error ? startLater(error.message) : true
}

/** Finds out whether reps may receive loads that nobody has pulled. If that was never set, they may where there is no warehouse. */
async function readWhoPulls(distributor: string): Promise<void> {
  const [settings, warehouse] = await Promise.all([
    client
      .from('rn_distributor_settings')
      .select('reps_pull_own_loads')
      .eq('distributor_id', distributor)
      .maybeSingle(),
    readWarehouse(),
  ])
  if (!settings.error && !warehouse.error) page.REPS_PULL = settings.data?.reps_pull_own_loads ?? !warehouse.data
}

/** Prepares the page for the van of a territory. Answers false if it can't be opened. */
async function openVan(me: Partial<Profile>): Promise<boolean> {
  const { territory_id, distributor_id } = me
  const wantedTerritory = rnParam('t') ?? territory_id ?? null
  void loadProducts()
  // `count`: set if the distributor has asked for a count of this van. `isOthers`: whether this territory is worked only by other people.
  const [territory, van, count, isOthers] = await Promise.all([
    settleTerritory(me, wantedTerritory, {
      page: 'stock.html',
      what: 'Van stock is what one territory is carrying',
      unread: startLater,
    }),
    wantedTerritory
      ? client
          .from('rn_stock_locations')
          .select('*')
          .eq('territory_id', wantedTerritory)
          .eq('kind', 'territory')
          .maybeSingle()
      : null,
    wantedTerritory
      ? client.from('rn_territory_counts').select('opened_at').eq('territory_id', wantedTerritory).maybeSingle()
      : null,
    wantedTerritory ? isOthersTerritory(wantedTerritory, me) : false,
    rnLoadWeekEnd(client, distributor_id),
  ])
  page.TERR = territory
  if (!territory) return false
  if (van?.error) return startLater(van.error.message)
  const { id, name } = territory
  if (isOthers) {
    sayNotYours(name, 'its van is counted and loaded', 'stock.html')
    return false
  }
  $<HTMLAnchorElement>('catalogLink').href = `catalog.html?t=${id}`
  drawHead(html`<a href="app.html?t=${id}">Territory ${name}</a> › Inventory`, `Inventory — territory ${name}`)
  assign(page, { LOC: van?.data ?? null, COUNT_OPEN: count?.data ?? null })
  $('countBtn').hidden = !page.COUNT_OPEN
  $('soCard').hidden = false
  window.RN_CARD_SCREENS = true
  for (const card of ['handCard', 'soCard']) rnMakeCollapsible(card)
  if (page.LOC) void readWhoPulls(page.LOC.distributor_id)
  // The notice about a called count shows with the page: later, it would push what is below it down.
  await waitBriefly(readCounted())
  return true
}

export async function comeIn(me: Partial<Profile>): Promise<void> {
  const { role } = me
  const mayComeIn = page.WH
    ? !sentToStorePage(role)
    : mayUseRepPage(role, html`Inventory is for reps and distributor admins. ${yourLogin(role)}`)
  if (!mayComeIn) return
  if (!(await (page.WH ? openWarehouse(role) : openVan(me)))) return
  // Before the stock is shown, the page waits briefly for its other cards: some are above the stock, and would push it down later.
  const otherCards = waitBriefly(Promise.all(otherReads.map(read => read())))
  if (!page.LOC) {
    draw(
      $('handSub'),
      html`${page.WH ? 'That warehouse location does not exist.' : 'This territory has no inventory location on file.'}
      <span class="pill gold">nothing to count</span>`,
    )
    $<HTMLButtonElement>('countBtn').disabled = true
    return show('hand')
  }
  await Promise.all([readHand(), otherCards])
  show('hand')
}
