// Counting a place, and comparing the books of all places with their shelves.
import { randomUUID } from 'node:crypto'
import type { Row } from '../../backend/make.ts'
import { partOf, parts, send, spellingsOf, unitsAt, type Goods, type Place, type Play } from './play.ts'

/** What the books of a place say. */
async function booksOf({ backend }: Play, { id }: Place): Promise<Goods> {
  const rows = await backend.sql(
    'select part_no, sum(qty)::float as qty from rn_stock_moves where location_id = $1 group by 1',
    [id],
  )
  const books: Goods = {}
  for (const { part_no, qty } of rows) books[partOf(part_no)] = (books[partOf(part_no)] ?? 0) + qty
  return books
}

/** Some parts of a place are counted: from then on its books have to say what lies there. */
export async function count(play: Play, place: Place): Promise<string> {
  const counted = parts.filter(() => play.chance(0.6))
  const p_id = randomUUID()
  const { data } = await place.by.client.from('rn_stock_on_hand').select('part_no, on_hand').eq('location_id', place.id)
  const p_lines = counted.map(part_no => {
    const rows = data!.filter(row => spellingsOf(part_no).includes(row.part_no))
    return {
      part_no,
      counted: unitsAt(place, part_no),
      seen: Object.fromEntries(rows.map(row => [row.part_no, row.on_hand])),
    }
  })
  const { moved } = (await send(play, () =>
    place.by.client.rpc('rn_count_post', { p_id, p_location: place.id, p_lines }),
  )) as Row
  if (moved) throw new Error(`A count says that stock has moved: ${JSON.stringify(moved)}`)
  const books = await booksOf(play, place)
  for (const part of counted) {
    place.uncounted.delete(part)
    if (books[part] !== unitsAt(place, part))
      throw new Error(`${part} was counted as ${unitsAt(place, part)}, and ${books[part]} are on file.`)
  }
  return `${counted.map(part => `${part} ${unitsAt(place, part)}`).join(', ')} at ${place.name}`
}

/** Throws where the books say otherwise than the shelf, and nothing pending explains it. */
export async function compare(play: Play): Promise<void> {
  for (const place of play.places) {
    const books = await booksOf(play, place)
    const isPending = (part: string) =>
      play.pending.some(({ goods, places }) => places.includes(place) && part in goods)
    for (const part of parts)
      if (!place.uncounted.has(part) && !isPending(part) && (books[part] ?? 0) !== unitsAt(place, part))
        throw new Error(`${place.name} has ${unitsAt(place, part)} of ${part}, and ${books[part] ?? 0} are on file.`)
  }
  if (play.hasWarehouse) await compareFree(play)
}

/** Of what lies in the warehouse, all is free that has not arrived there for a store. */
async function compareFree({ backend, distributor_id, warehouse }: Play): Promise<void> {
  const free = await backend.sql(
    `with special as (
       select o.*, private.part_of(product_id, part_no, distributor_id) as part from rn_special_orders o
       where distributor_id = $1 and fulfilled_at is not null and refused_at is null
     ), fetched as (
       -- A pulled delivery takes the oldest orders first, wherever they lie. \`goes\`: how many it takes for this one.
       select s.*, (select coalesce(sum(l.qty), 0) from rn_invoice_lines l
                    where l.invoice_id = i.id and private.part_of(l.product_id, l.part_no, $1) = part)
         - sum(s.qty) over (partition by i.id, part order by fulfilled_at, s.id) + s.qty as goes
       from special s join rn_invoices i on i.id = invoice_id and pulled_at is not null
     ), waits as (
       select part, qty from special where van_id is null
       union all
       select part, -greatest(0, least(qty, goes)) from fetched where van_id is null
       union all
       select part, -least(s.qty, coalesce(qty_received, qty_requested))
       from special s join rn_stock_doc_lines l on l.special_order_id = s.id join rn_stock_docs d on d.id = l.stock_doc_id
       where s.van_id is null and d.status = 'draft' and private.left_at(d, l) is not null
     )
     select p.part_no, private.free_stock($2, p.id::text, $1)::float as qty,
       (select coalesce(sum(qty), 0)::float from waits where part = p.id::text) as waits
     from rn_products p where distributor_id = $1`,
    [distributor_id, warehouse.id],
  )
  for (const { part_no, qty, waits } of free) {
    const lie = unitsAt(warehouse, part_no)
    if (!warehouse.uncounted.has(part_no) && qty !== lie - waits)
      throw new Error(`${lie} of ${part_no} lie in the warehouse, ${waits} for stores, and ${qty} are free.`)
  }
}
