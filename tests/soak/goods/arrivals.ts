// The end of a play: every special order that has arrived can still reach its store.
import { count } from './count.ts'
import { deliver } from './deliveries.ts'
import { askForLoad, findLoads } from './loads.ts'
import { begin, finish, parts, unitsAt, type Goods, type Play, type Store } from './play.ts'
import { sell } from './sales.ts'
import { receive } from './supply.ts'
import { transfer } from './transfers.ts'

/**
 * Brings all special orders that have arrived, whatever became of the loads and the documents that they were on. Throws where one can't be brought.
 */
export async function bringAll(play: Play): Promise<void> {
  const { backend, distributor_id, warehouse, vans, stores, specials } = play
  for (const part of parts) {
    const lacks = Math.max(0, 90 - unitsAt(warehouse, part))
    if (lacks) await receive(play, { [part]: lacks })
  }
  for (const van of vans) await askForLoad(play, van, Object.fromEntries(parts.map(part => [part, 20])))
  await findLoads(play)
  await finish(play)
  for (const store of stores) {
    for (let left = await arrivedFor(play, store), tries = 0; left.length; left = await arrivedFor(play, store)) {
      if (++tries > 30) throw new Error(`Nobody brings ${JSON.stringify(left)}.`)
      await bring(play, store, left[0]!)
      await findLoads(play)
      await finish(play)
    }
  }
  const [sum] = await backend.sql<{ qty: number }>(
    'select coalesce(sum(qty), 0)::float as qty from rn_special_orders where distributor_id = $1',
    [distributor_id],
  )
  if (sum!.qty !== specials) throw new Error(`Stores have asked for ${specials}, and ${sum!.qty} are on file.`)
}

/** So many of a part, and the van on which they lie; null: in the warehouse. */
interface Arrived {
  part_no: string
  van_id: string | null
  qty: number
}

const arrivedFor = ({ backend }: Play, store: Store) =>
  backend.sql<Arrived>(
    `select p.part_no, van_id, sum(qty)::float as qty
     from rn_special_orders o join rn_products p on p.id::text = private.part_of(o.product_id, o.part_no, o.distributor_id)
     where account_id = $1 and fulfilled_at is not null and refused_at is null and invoice_id is null group by 1, 2`,
    [store.id],
  )

/** One step of a special order on its way to its store. */
async function bring(play: Play, store: Store, { part_no, van_id, qty }: Arrived): Promise<void> {
  const goods: Goods = { [part_no]: qty }
  const van = play.vans.find(({ id }) => id === van_id)
  // A driver brings what lies in the warehouse, and any part that he can take from its shelves instead. Only S lies nowhere but where it has arrived:
  // on a van, its rep has to bring it. Where there is no warehouse, a driver takes it from the van of the store's own rep.
  const isForRep = van && part_no === 'S' && (play.hasWarehouse || van !== store.van)
  if (store.isDriven && !isForRep) begin(play, 'at last a delivery', await deliver(play, store, goods))
  else if (!van) await askForLoad(play, store.van, {})
  else if (van === store.van) begin(play, 'at last a sale', await sell(play, { store, goods }))
  // Less was loaded than had arrived.
  else if (unitsAt(van, part_no) < qty) await askForLoad(play, van, { [part_no]: 20 })
  else {
    const sent = await transfer(play, van, store.van, goods)
    if (sent) begin(play, 'at last a transfer', sent)
    // The books hold less than the van does.
    else await count(play, van)
  }
}
