// The card “Warehouse”: says how many parts lie in the distributor's warehouse, or lets an admin create one.
import { whyNot } from '../../data/index.ts'
import { boxOf, client, onSubmit, tell, typedIn, withButtonOff } from '../../page/index.ts'
import { rnIsAdmin } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { changed, page, whenChanged } from '../state.ts'
import { ifShown } from '../views.ts'
import { warehouseLine, warehouseOf } from './words.ts'

/** The id for a new warehouse. It stays the same, so that no second one is made when the button is pressed again after a lost answer. */
const newId = crypto.randomUUID()

function drawWarehouse(): void {
  if (!page.PLACES) return
  // `locs`: the stock locations. `hand`: how many different parts each of them has.
  const { locs, hand } = page.PLACES
  const warehouse = warehouseOf(locs)
  $('whLine').textContent = warehouse
    ? warehouseLine(warehouse, hand)
    : 'No warehouse stock location yet, so nothing is counted there and van loads come from nowhere.'
  $('whOpen').hidden = !warehouse || !rnIsAdmin(page.ME?.role)
  $('whNew').hidden = !!warehouse || !rnIsAdmin(page.ME?.role)
  if (warehouse) $<HTMLAnchorElement>('whOpen').href = `stock.html?w=${warehouse.id}`
  else boxOf('whName').value ||= page.ORG_NAME ? `${page.ORG_NAME} warehouse` : 'Warehouse'
}

/** Shows the link to the stock order, which the distributor sends to its supplier, if this login may make one. */
async function offerStockOrder(): Promise<void> {
  const { data } = await client.rpc('rn_can', { cap: 'build_stock_order' }, { get: true })
  $('invOrder').hidden = data !== true
}

async function createWarehouse(): Promise<void> {
  const name = typedIn('whName') || 'Warehouse'
  tell('whMsg', 'Creating…', 'busy')
  const { data, error } = await withButtonOff('whCreate', null, () =>
    // oxlint-disable-next-line fieldhand/one-way -- creates the warehouse
    client
      .from('rn_stock_locations')
      .upsert({ id: newId, distributor_id: page.ME!.distributor_id!, kind: 'warehouse', name })
      .select('id, kind, name, territory_id, active')
      .single(),
  )
  if (error) return tell('whMsg', whyNot('Could not create it', error.message))
  tell('whMsg', `Created ${data.name}. It now pulls all loads, unless Settings let reps pull their own.`, 'ok')
  page.PLACES = { locs: [...(page.PLACES?.locs ?? []), data], hand: page.PLACES?.hand ?? [] }
  await changed('warehouse')
}

/** The card “Warehouse”, and the buttons that lead to the stock order and to the import of a price sheet. */
export const warehouse: HomeCard = {
  wire() {
    whenChanged(['distributor'], () => {
      $('invImport').hidden = !rnIsAdmin(page.ME?.role)
      return ifShown('orginv', offerStockOrder())
    })
    whenChanged(['rollup', 'warehouse'], drawWarehouse)
    onSubmit('whNew', createWarehouse)
  },
}
