// A warehouse that buys what the application suggests, week after week. A van loads what it is told to load, stores buy from it, and drivers bring
// other stores their goods. The warehouse may neither run empty nor fill up with what nobody needs.
import type { TestBackend } from '../backend/kit.ts'
import {
  aCall,
  aDistributor,
  aDocument,
  aGrant,
  aRow,
  aStore,
  aTerritory,
  aVan,
  aWarehouse,
  type Row,
} from '../backend/make.ts'
import { orderLines, type Demand } from '../../public/order/lines.ts'
import { weeks } from '../../public/order/weeks.ts'
import { rnAddDays } from '../../public/session/index.ts'
import { dice } from './dice.ts'

/** How many units are in a case, and how many a store usually takes with a call. Q is billed by its maker, and so goes on OEM slips. */
const parts = { A: [12, 10], B: [4, 3], Q: [6, 5] } as const
type Part = keyof typeof parts
const names = Object.keys(parts) as Part[]

/** Answers how many weeks were played. Throws where the warehouse runs empty or has far too much, with all that it bought and gave away. */
export async function playPurchases(backend: TestBackend, seed: number, length: number): Promise<number> {
  const throws = dice(seed)
  const takes = (part: Part) => Math.round(parts[part][1] * (0.5 + throws()))
  const log: string[] = []

  const { id: distributor_id } = await aDistributor(backend)
  await aRow(backend, 'rn_distributor_settings', { distributor_id, document_prefix: 'VOD' })
  await aGrant(backend, distributor_id, 'warehouse_manager', 'build_stock_order')
  const warehouse = await aWarehouse(backend, distributor_id)
  const territory = await aTerritory(backend, distributor_id)
  const van = await aVan(backend, territory)
  await aRow(backend, 'rn_territory_settings', {
    distributor_id,
    territory_id: territory.id,
    delivery_mode: 'rep_orders',
  })
  const keeper = await backend.login({ role: 'warehouse_manager', distributor_id })
  const rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id })
  const products: Row = {}
  for (const part_no of names) {
    const more = { case_qty: parts[part_no][0], oem: part_no === 'Q' ? 'Northfield' : null }
    products[part_no] = (await aRow(backend, 'rn_products', { distributor_id, part_no, ...more })).id
  }
  const stores: { store: Row; isDriven: boolean }[] = []
  for (const isDriven of [false, false, true]) {
    const store = await aStore(backend, territory)
    await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, is_delivery: isDriven })
    for (const part_no of names)
      await aRow(backend, 'rn_account_products', {
        distributor_id,
        account_id: store.id,
        part_no,
        product_id: products[part_no],
      })
    stores.push({ store, isDriven })
  }

  /** What a place has of each part. */
  const holds = async ({ id }: Row): Promise<Record<Part, number>> => {
    const rows = await backend.sql(
      'select part_no, sum(qty)::float as qty from rn_stock_moves where location_id = $1 group by 1',
      [id],
    )
    return { A: 0, B: 0, Q: 0, ...Object.fromEntries(rows.map(({ part_no, qty }) => [part_no, qty])) }
  }
  /** A call at which the store ordered these goods. */
  const called = (store: Row, visit_date: string, goods: Row, status = 'complete') =>
    aCall(backend, store, { visit_date, week_ending: visit_date, status }).then(async call => {
      for (const [part_no, ordered] of Object.entries(goods))
        await aRow(backend, 'rn_visit_lines', {
          distributor_id,
          visit_id: call.id,
          part_no,
          product_id: products[part_no],
          ordered,
        })
      return call
    })

  const begin = '2026-01-05'
  for (const { store } of stores) {
    for (let i = 1; i <= 6; i++)
      await called(store, rnAddDays(begin, -7 * i), Object.fromEntries(names.map(part => [part, parts[part][1]])))
    for (let week = 0; week < length + 3; week++)
      await aRow(backend, 'rn_planned_calls', {
        distributor_id,
        territory_id: territory.id,
        account_id: store.id,
        planned_on: rnAddDays(begin, 7 * week + 2),
      })
  }

  async function buy(day: string): Promise<void> {
    const ahead = weeks(day)
    const windows: Demand[][] = []
    for (const { from, days } of ahead) {
      const asked = { p_territory: territory.id, p_from: from, p_days: days, p_pct: 1 }
      windows.push((await keeper.client.rpc('rn_stock_order_suggest', asked).throwOnError()).data)
    }
    const warehouseStock = new Map(Object.entries(await holds(warehouse)))
    const lines = orderLines(
      { territories: [{ name: '', windows }], specials: [], warehouseStock, isWhole: true },
      ahead,
      [],
    )
    const p_lines = lines.map(({ part_no, order }) => ({
      part_no,
      product_id: products[part_no],
      qty: Number(order),
    }))
    log.push(`${day}: bought ${p_lines.map(({ part_no, qty }) => `${part_no} ${qty}`).join(', ') || 'nothing'}`)
    if (!p_lines.length) return
    const placed = { p_notes: '', p_lines, p_specials: [] }
    const { data: p_doc } = await keeper.client.rpc('rn_stock_order_place', placed).throwOnError()
    const asked = await backend.sql(
      'select id, qty_requested::float as qty from rn_stock_doc_lines where stock_doc_id = $1',
      [p_doc],
    )
    await keeper.client.rpc('rn_stock_order_receive', { p_doc, p_received: asked as never }).throwOnError()
  }

  async function load(day: string): Promise<void> {
    const asked = { p_territory: territory.id, p_from: day, p_days: 5, p_pct: 1 }
    const rows = (await rep.client.rpc('rn_suggest_load', asked).throwOnError()).data as unknown as Row[]
    if (!rows.length) return
    const ticket = await aRow(backend, 'rn_stock_docs', {
      distributor_id,
      location_id: van.id,
      counterparty_location_id: warehouse.id,
      kind: 'load',
      status: 'draft',
    })
    for (const { part_no, load_qty: qty } of rows)
      await aRow(backend, 'rn_stock_doc_lines', {
        distributor_id,
        stock_doc_id: ticket.id,
        part_no,
        product_id: products[part_no],
        qty_requested: qty,
        qty_received: qty,
      })
    await backend.sql(`update rn_stock_docs set status = 'posted' where id = $1`, [ticket.id])
    log.push(`${day}: loaded ${rows.map(({ part_no, load_qty }) => `${part_no} ${load_qty}`).join(', ')}`)
  }

  /** A store orders about as much as usual, as far as the goods are there. They are sold from the van, or brought by a driver. */
  async function call({ store, isDriven }: (typeof stores)[number], day: string): Promise<void> {
    const there = await holds(isDriven ? warehouse : van)
    const goods = Object.fromEntries(
      names.map(part => [part, Math.min(takes(part), Math.max(0, there[part]))]).filter(([, qty]) => qty),
    )
    const { id: visit_id } = await called(store, day, goods, 'open')
    for (const kind of ['product', 'oem']) {
      const own = Object.entries(goods).filter(([part]) => (part === 'Q') === (kind === 'oem'))
      if (!own.length) continue
      const { id } = await aDocument(backend, store, { visit_id, kind, ...(isDriven && { status: 'ordered' }) })
      for (const [part_no, qty] of own)
        await aRow(backend, 'rn_invoice_lines', {
          distributor_id,
          invoice_id: id,
          part_no,
          product_id: products[part_no],
          qty,
        })
      for (const status of isDriven ? ['signed'] : ['issued', 'signed'])
        await backend.sql('update rn_invoices set status = $2 where id = $1', [id, status])
    }
  }

  try {
    for (let week = 0; week < length; week++) {
      const monday = rnAddDays(begin, 7 * week)
      await buy(monday)
      const most = await holds(warehouse)
      await load(monday)
      for (const store of stores) await call(store, rnAddDays(monday, 2))
      const least = await holds(warehouse)
      log.push(`${monday}: ${names.map(part => `${part} ${most[part]} to ${least[part]}`).join(', ')}`)
      for (const part of names) {
        const [size, usual] = parts[part]
        if (least[part] <= 0) throw new Error(`The warehouse has no ${part}.`)
        // At most what all stores can take in three weeks, and one case more: only whole cases are bought.
        if (most[part] > 3 * stores.length * 1.5 * usual + size)
          throw new Error(`The warehouse has too much of ${part}.`)
      }
    }
  } catch (error) {
    throw new Error([`Purchases ${seed}:`, ...log, String(error)].join('\n  '), { cause: error })
  }
  return length
}
