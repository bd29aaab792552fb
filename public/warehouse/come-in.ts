// Shows those cards of the page that the signed-in person may use. All requests leave at once; their answers are used in a fixed order.
import { client, newest, readWarehouse, signatureKeptWords, tell } from '../page/index.ts'
import { rnIsAdmin, rnLoadWeekEnd, rnNav, type Profile } from '../session/index.ts'
import { $, draw, html, rnMakeCollapsible } from '../theme/index.ts'
import { isSignatureKept, takeUnsaved } from './drop/unsaved.ts'
import { takeBackVerify } from './load/undo.ts'
import { loadQueue, readQueue } from './queue/read.ts'
import { loadRound, readRound } from './round/read.ts'
import { page } from './state.ts'
import { show } from './views.ts'

/** The rights that decide what the page shows, in the order in which `loadRights` uses the answers. */
const rightsToAsk = ['pull_bulk', 'verify', 'deliver', 'pull_orders', 'build_stock_order']

/** Whether the page has been opened and its lists were read. If `loadRights` gets an answer after that, it has to load the deliveries itself. */
let isComplete = false

/** Finds out what this login may do here. A question without an answer counts as a no, and is asked again. */
const loadRights = newest(
  () => Promise.all(rightsToAsk.map(cap => client.rpc('rn_can', { cap }, { get: true }))),
  async answers => {
    const isAdmin = rnIsAdmin(page.ME?.role)
    // Whether this login may pull loads, verify them, deliver, pull deliveries (`pullOrders`), and order stock from the supplier (`order`).
    const [pull, verify, deliver, pullOrders, order] = answers.map(({ data }) => data === true)
    page.CAN = { pull: !!pull, verify: !!verify, deliver: !!deliver || isAdmin, pullOrders: !!pullOrders || isAdmin }
    $('pullCard').hidden = !(pull || verify || isAdmin)
    $('roundCard').hidden = !page.CAN.deliver
    $('whOrderCard').hidden = !order
    // A driver sees only the deliveries, so their card doesn't fold.
    if (!$('pullCard').hidden) rnMakeCollapsible('roundCard')
    const unread = answers.find(({ error }) => error)?.error
    const unreadWords = `Could not read what your login may do here, so something may be missing: ${unread?.message}`
    const keptWords = isSignatureKept() ? `. ${signatureKeptWords}` : ''
    tell('canMsg', unread ? `${unreadWords}${keptWords}` : '')
    if (isComplete && page.CAN.deliver) await loadRound()
    return !unread
  },
)

/** Shows the card `whStockCard`, which leads to the stock of the warehouse. */
function showStock({ id, name }: { id: string; name: string | null }): void {
  $<HTMLAnchorElement>('whStock').href = `stock.html?w=${id}`
  if (name)
    $('whStockSub').textContent = `${name} — count it, count what arrived, and see what every van load has drawn down.`
  $('whStockCard').hidden = false
}

export async function comeIn({ role, territory_id, distributor_id }: Partial<Profile>): Promise<void> {
  const isAdmin = rnIsAdmin(role)
  takeUnsaved()
  rnNav('warehouse.html', role, null, territory_id)
  window.RN_CARD_SCREENS = true
  rnMakeCollapsible('pullCard')
  draw($('crumbQueue'), isAdmin ? html`<a href="app.html">Home</a> › Warehouse` : html`Warehouse`)

  readQueue.begin()
  readRound.begin()
  // The warehouse's id and name; null for people who don't look after its stock.
  const warehouse = isAdmin || role === 'warehouse_manager' ? readWarehouse().then(({ data }) => data) : null
  const letterheadRead = client
    .from('rn_letterhead')
    .select('*')
    .limit(1)
    .maybeSingle()
    .then(({ data }) => data)
  const weekEndRead = rnLoadWeekEnd(client, distributor_id)
  await loadRights()
  const location = await warehouse
  if (location) showStock(location)

  await weekEndRead
  await loadQueue()
  show('queue')
  await takeBackVerify()
  page.LETTERHEAD = await letterheadRead
  if (page.CAN.deliver) await loadRound()
  isComplete = true
}
