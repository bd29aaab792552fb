// Special orders: a store asks for a part, and may turn it down once it has arrived.
import { randomUUID } from 'node:crypto'
import type { Row } from '../../backend/make.ts'
import { now, spellingsOf, parts, type Goods, type Pending, type Play } from './play.ts'

/** Requests some of a part for a store. */
export async function orderSpecially(play: Play): Promise<Pending> {
  const { id: account_id, van } = play.oneOf(play.stores)
  const part = play.oneOf(parts)
  const qty = 1 + play.below(5)
  const id = randomUUID()
  const part_no = play.oneOf(spellingsOf(part))
  const order = { id, distributor_id: play.distributor_id, account_id, requested_by: van.by.id, qty, part_no }
  await van.by.client.from('rn_special_orders').insert(order).throwOnError()
  play.specials += qty
  return toDecide(play, id, 'rn_special_orders', { [part]: qty })
}

/** A store doesn't want any more what has arrived for it. Answers undefined where nothing has, or where nobody has to approve it. */
export async function turnDown(play: Play): Promise<Pending | undefined> {
  const { backend, distributor_id, stores } = play
  const arrived = await backend.sql(
    `select id, account_id, part_no, qty::float from rn_special_orders o
     where distributor_id = $1 and status = 'fulfilled' and invoice_id is null and refused_at is null
       and not exists (select from rn_special_order_turndowns where special_order_id = o.id and status = 'requested')
     order by requested_at, qty`,
    [distributor_id],
  )
  if (!arrived.length) return
  const { id: special_order_id, account_id, part_no, qty } = play.oneOf(arrived)
  const { by } = stores.find(store => store.id === account_id)!.van
  const request = { id: randomUUID(), distributor_id, account_id, special_order_id, requested_by: by.id }
  const { data } = await by.client.from('rn_special_order_turndowns').insert(request).select('status').throwOnError()
  if (data[0]!.status === 'approved') return
  return toDecide(play, request.id, 'rn_special_order_turndowns', { [part_no]: qty })
}

/** A request in `table`, which waits for the administrator. */
function toDecide({ admin }: Play, id: string, table: string, goods: Goods): Pending {
  const decide = async (values: Row) => {
    await admin.client.from(table).update(values).eq('id', id).throwOnError()
  }
  return {
    id,
    goods,
    places: [],
    next: [
      ['approved', () => decide({ approved_at: now() })],
      ['approved', () => decide({ approved_at: now() })],
      ['declined', () => decide({ declined_at: now() })],
    ],
  }
}
