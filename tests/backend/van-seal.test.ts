// What was sold without signal comes off the van that sold it, whoever sends its paper: the van's seal proves which one it was.
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { aShop, ask, now, press, type Shop } from './acts.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aRow, aTerritory, aVan, aWarehouse, type Row } from './make.ts'

let backend: TestBackend
let at: Shop
let south: Row
/** Works the territory that the store is moved to. */
let ned: Login

beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())
beforeEach(async () => {
  at = await aShop(backend)
  const { distributor_id } = at
  south = await aTerritory(backend, distributor_id, { name: 'South' })
  await aVan(backend, south)
  ned = await backend.login({ role: 'fieldhand', distributor_id, territory_id: south.id })
})

const sealOf = async ({ client }: Login, territory: Row): Promise<string | undefined> =>
  (await client.from('rn_van_seals').select('seal').eq('territory_id', territory.id).maybeSingle()).data?.seal
const handOver = () => backend.sql('update accounts set territory_id = $1 where id = $2', [south.id, at.store.id])

/** At least so many days ago: a day on which the clocks are set back has 25 hours. */
const daysAgo = (days: number) => new Date(Date.now() - days * 25 * 3600_000).toISOString()
const handedOut = async (days: number, holder?: Login): Promise<string> => {
  const text = 'select private.van_seal($1, (private.today($2) - $3::int)::text, $4) as seal'
  return (await backend.sql(text, [at.territory.id, at.distributor_id, days, holder?.id]))[0]!.seal
}

/** Lands paper for two units that the rep has sold for cash without signal. */
async function send(by: Login, p_seal?: string, signed_at = now()): Promise<string> {
  const { p_visit, p_save, p_docs } = press(at, at.rep, { '002310': 2 })
  const doc: Row = p_docs[0]!
  doc.ink = { signed_on_paper: true, signed_at, received_by: 'Pat' }
  doc.payment = {
    id: crypto.randomUUID(),
    method: 'cash',
    amount: 42.5,
    received_on: '2026-10-14',
    territory_id: at.territory.id,
  }
  doc.submit = { delivered_at: now(), delivered_by: at.rep.id, doc_date: '2026-10-14', week_ending: '2026-10-16' }
  await ask(by, 'rn_visit_save', { p_visit: p_save!.visit, p_lines: p_save!.lines })
  expect(await ask(by, 'rn_paper_land', { p_visit, p_docs, p_seal })).not.toHaveProperty('refused')
  return doc.head.id
}
/** The van whose goods a document has moved, how many, and the territory on whose sheet the money is. */
const booked = (id: string) =>
  backend.sql(
    `select t.name as van, array_agg(m.qty::int order by m.created_at, m.qty) as moved, sheet.name as sheet
    from rn_stock_moves m join rn_stock_locations l on l.id = m.location_id join territories t on t.id = l.territory_id
    join rn_payments p on p.invoice_id = m.invoice_id join territories sheet on sheet.id = p.territory_id
    where m.invoice_id = $1 group by t.name, sheet.name`,
    [id],
  )

test('goods leave the van that sold them though its store and its rep are elsewhere by now, and go back there', async () => {
  const seal = await sealOf(at.rep, at.territory)
  await handOver()
  await backend.sql('update profiles set retired_at = now() where id = $1', [at.rep.id])
  const id = await send(ned, seal)
  // The money is on the sheet of whoever calls on the store now.
  expect(await booked(id)).toEqual([{ van: 'North', moved: [-2], sheet: 'South' }])
  expect((await ned.client.from('rn_invoices').update({ status: 'void' }).eq('id', id)).error).toBeNull()
  expect(await booked(id)).toEqual([{ van: 'North', moved: [-2, 2], sheet: 'South' }])
})

const arrived = (lies: Row = {}) =>
  aRow(backend, 'rn_special_orders', {
    distributor_id: at.distributor_id,
    account_id: at.store.id,
    part_no: '002310',
    qty: 2,
    requested_by: at.rep.id,
    approved_at: now(),
    fulfilled_at: now(),
    ...lies,
  })

test('a special order that was sold off it is billed with that, and not once more', async () => {
  const special = await arrived({ van_id: at.van.id })
  const seal = await sealOf(at.rep, at.territory)
  await handOver()
  const id = await send(ned, seal)
  expect(await backend.sql('select invoice_id from rn_special_orders where id = $1', [special.id])).toEqual([
    { invoice_id: id },
  ])
  expect(await booked(id)).toEqual([{ van: 'North', moved: [-2], sheet: 'South' }])
})

test('a sale off it serves a special order, and takes none of what lies for it in the warehouse, though a driver serves the store by now', async () => {
  const { distributor_id } = at
  await aWarehouse(backend, distributor_id)
  const special = await arrived()
  await backend.sql(
    `insert into rn_account_settings (distributor_id, account_id, is_delivery) values ($1, $2, true)
     on conflict (account_id) do update set is_delivery = true`,
    [distributor_id, at.store.id],
  )
  await aRow(backend, 'rn_territory_settings', {
    distributor_id,
    territory_id: at.territory.id,
    delivery_mode: 'rep_orders',
  })
  const id = await send(at.rep, await sealOf(at.rep, at.territory))
  expect(await booked(id)).toEqual([{ van: 'North', moved: [-2], sheet: 'North' }])
  expect(await backend.sql('select invoice_id from rn_special_orders where id = $1', [special.id])).toEqual([
    { invoice_id: id },
  ])
})

test('whoever has another van by now takes nothing off it with new paper', async () => {
  const seal = await handedOut(1, at.rep)
  const vans = async (...days: number[]) => {
    const found = []
    for (const day of days) found.push((await booked(await send(ned, seal, daysAgo(day))))[0]!.van)
    return found
  }
  await handOver()
  // The seal is from yesterday, because the rep has had no signal since then.
  expect(await vans(1, 0)).toEqual(['North', 'North'])
  await backend.sql('update profiles set territory_id = $1 where id = $2', [south.id, at.rep.id])
  expect(await vans(1, 0)).toEqual(['North', 'South'])
})

test('nobody names a van without a seal that was handed out for it lately', async () => {
  const stranger = await aShop(backend)
  const own = (await sealOf(ned, south))!
  const good = (await sealOf(at.rep, at.territory))!
  await handOver()
  expect(await sealOf(ned, at.territory)).toBeUndefined()
  const seals: [string, string | undefined, string][] = [
    ['none', undefined, 'South'],
    ['of another van', own.replace(south.id, at.territory.id), 'South'],
    ['of another day', good.replace(/ \S+ /, ' 2999-01-01 '), 'South'],
    ['of another distributor', await sealOf(stranger.rep, stranger.territory), 'South'],
    ['no seal at all', "x'", 'South'],
    ['too old', await handedOut(61), 'South'],
    ['of somebody else', good.replace(at.rep.id, ned.id), 'South'],
    ['old', await handedOut(59), 'North'],
  ]
  for (const [what, seal, van] of seals)
    expect([what, await booked(await send(ned, seal, daysAgo(what === 'old' ? 59 : 0)))]).toMatchObject([
      what,
      [{ van }],
    ])

  // A seal only names a van. It doesn't open a store that the login can't reach.
  const { p_visit, p_docs } = press(at, at.rep, { '002310': 2 })
  expect(await ask(at.rep, 'rn_paper_land', { p_visit, p_docs, p_seal: good })).toHaveProperty('refused')
})
