// The warehouse, and the count that a distributor admin calls on the vans.
import { lots } from '../data/index.ts'
import { closeModal, openModal, rnIsAdmin } from '../session/index.ts'
import { $, draw, html } from '../theme/index.ts'
import { boxOf, tell, typedIn, working } from './controls.ts'
import { countOpen, saveWords, warehouseLine, warehouseOf, type Place, type Stock } from './count-words.ts'
import { onSubmit } from '../page/forms.ts'
import { pressed } from './pressed.ts'
import { showPulling } from './rules.ts'
import { client, page } from './state.ts'

/** The id of the warehouse to make: pressed again after an answer that was lost, the button makes no second one. */
const newId = crypto.randomUUID()

export function renderWarehouse(locations: Place[], onHand: Stock[]): void {
  const warehouse = warehouseOf(locations)
  $('whLine').textContent = warehouse ? warehouseLine(warehouse, onHand)
    : 'No warehouse stock location yet, so nothing is counted there and van loads come from nowhere.'
  $('whOpen').hidden = !warehouse
  $('whNew').hidden = !!warehouse || !rnIsAdmin(page.ME?.role)
  if (warehouse) $<HTMLAnchorElement>('whOpen').href = `stock.html?w=${warehouse.id}`
  else boxOf('whName').value ||= page.ORG_NAME ? `${page.ORG_NAME} warehouse` : 'Warehouse'
}

async function createWarehouse(): Promise<void> {
  const name = typedIn('whName') || 'Warehouse'
  tell('whMsg', 'Creating…', 'busy')
  const { data, error } = await pressed('whCreate', null, () => client.from('rn_stock_locations')
    .upsert({ id: newId, distributor_id: page.ME!.distributor_id!, kind: 'warehouse', name }).select('id, kind, name, active').single())
  if (error) return tell('whMsg', `Could not create it: ${error.message}`)
  tell('whMsg', `Created ${data.name}.`, 'ok')
  renderWarehouse([data], [])
  showPulling(true)
}

/** When the count was opened, by territory, as last read. */
let TCOUNT = new Map<string, string>()
let asked = 0

export async function loadTerrCounts(): Promise<void> {
  const mine = ++asked
  const { data, error } = await client.from('rn_territory_counts').select('territory_id, opened_at')
  if (mine !== asked) return
  if (error) {
    $('countLine').textContent = `Could not read the counts: ${error.message}`
    return
  }
  TCOUNT = new Map(data.map(({ territory_id, opened_at }) => [territory_id, opened_at]))
  const open = countOpen(page.TERRS, TCOUNT)
  draw($('countLine'), open
    ? html`<span class="pill good">open</span> on ${open.where} since ${open.since} — reps see Count inventory until you close it.`
    : html`No count open. Reps do not see Count inventory until you open one.`)
  $('countOpen').hidden = !rnIsAdmin(page.ME?.role)
}

/** The counts as the dialog showed them: what somebody opened since is not closed by it. */
let shown = TCOUNT

const ticks = () => [...$('tcList').querySelectorAll('input')]

function openTerrCount(): void {
  shown = TCOUNT
  const none = !page.TERRS.some(({ id }) => shown.has(id))
  draw($('tcList'), html`${page.TERRS.map(({ id, name }) => html`<label class="tick">
    <input type="checkbox" value="${id}"${(none || shown.has(id)) && html` checked`}> <span>Territory ${name}</span>
    ${shown.has(id) && html`<span class="pill good">open</span>`}
  </label>`)}`)
  tell('tcMsg', '')
  tcSummary()
  openModal('mCount', $('tcCancel'))
}

function tcSummary(): void {
  $('tcSave').textContent = saveWords(ticks().filter(({ checked }) => checked).length, page.TERRS.length, shown.size > 0)
}

function tickAll(checked: boolean): void {
  for (const box of ticks()) box.checked = checked
  tcSummary()
}

/** Answers what went wrong, or null. */
async function writeCounts(add: string[], drop: string[]): Promise<string | null> {
  const table = () => client.from('rn_territory_counts')
  if (add.length) {
    const rows = page.TERRS.filter(({ id }) => add.includes(id))
      .map(({ id, distributor_id }) => ({ territory_id: id, distributor_id: distributor_id ?? page.ME!.distributor_id! }))
    // Somebody else may have opened one meanwhile, and its day stays.
    const { error } = await table().upsert(rows, { onConflict: 'territory_id', ignoreDuplicates: true })
    if (error) return error.message
  }
  for (const some of lots(drop)) {
    const gone = await table().delete().in('territory_id', some).select('territory_id')
    if (gone.error) return gone.error.message
    if (gone.data.length === some.length) continue
    const left = await table().select('territory_id').in('territory_id', some)
    if (left.error) return left.error.message
    if (left.data.length) return 'this login could not close the count on every territory'
  }
  return null
}

async function saveCounts(): Promise<void> {
  const changed = ticks().filter(({ value, checked }) => checked !== shown.has(value))
  const [add, drop] = [true, false].map(opens => changed.filter(({ checked }) => checked === opens).map(({ value }) => value)) as [string[], string[]]
  const problem = await working('mCount', () => writeCounts(add, drop))
  if (problem !== null) return tell('tcMsg', `Could not save: ${problem}`)
  closeModal('mCount')
  await loadTerrCounts()
}

export function wireInventory(): void {
  onSubmit('whNew', createWarehouse)
  $('countOpen').addEventListener('click', openTerrCount)
  $('tcList').addEventListener('change', tcSummary)
  $('tcAll').addEventListener('click', () => tickAll(true))
  $('tcNone').addEventListener('click', () => tickAll(false))
  $('tcCancel').addEventListener('click', () => closeModal('mCount'))
  $('tcSave').addEventListener('click', () => void saveCounts())
}
