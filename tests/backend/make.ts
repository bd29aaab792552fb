// Rows that many tests stand on, written as the owner. Each function answers the row as the database has it.
import type { Login, TestBackend } from './kit.ts'

export type Row = Record<string, any> // oxlint-disable-line typescript/no-explicit-any

export type Answer = PromiseLike<{ data: Row[] | null; error: { message: string } | null }>

/** The first row that came back, or the sentence of a refusal; undefined when no row did. */
// oxlint-disable-next-line typescript/no-explicit-any
export async function said(work: Answer): Promise<any> {
  const { data, error } = await work
  return error ? error.message : data![0]
}

let made = 0

export async function aRow(backend: TestBackend, table: string, values: Row): Promise<Row> {
  const names = Object.keys(values)
  const places = names.map((_, i) => `$${i + 1}`)
  const [row] = await backend.sql(
    `insert into ${table} (${names.join(', ')}) values (${places.join(', ')}) returning *`,
    Object.values(values),
  )
  return row!
}

export const aDistributor = (backend: TestBackend, values: Row = {}) =>
  aRow(backend, 'distributors', { name: `Distributor ${++made}`, ...values })

export const aTerritory = (backend: TestBackend, distributor_id: string, values: Row = {}) =>
  aRow(backend, 'territories', { distributor_id, name: `${++made}`, ...values })

export const aStore = (backend: TestBackend, { id: territory_id, distributor_id }: Row, values: Row = {}) =>
  aRow(backend, 'accounts', { distributor_id, territory_id, name: `Store ${++made}`, ...values })

/** Grants capabilities to a role of the distributor. */
export async function aGrant(
  backend: TestBackend,
  distributor_id: string,
  role: string,
  ...capabilities: string[]
): Promise<void> {
  for (const capability of capabilities)
    await aRow(backend, 'rn_role_capabilities', { distributor_id, role, capability })
}

export const aVan = (backend: TestBackend, { id: territory_id, distributor_id, name }: Row) =>
  aRow(backend, 'rn_stock_locations', { distributor_id, territory_id, kind: 'territory', name })

export const aWarehouse = (backend: TestBackend, distributor_id: string) =>
  aRow(backend, 'rn_stock_locations', { distributor_id, kind: 'warehouse', name: 'Warehouse' })

export const aCall = (backend: TestBackend, { id: account_id, territory_id, distributor_id }: Row, values: Row = {}) =>
  aRow(backend, 'rn_visits', {
    distributor_id,
    account_id,
    territory_id,
    visit_date: '2026-03-02',
    week_ending: '2026-03-06',
    source: 'app',
    ...values,
  })

/** A document written past all guards, in whatever status `values` names. */
export const aDocument = (
  backend: TestBackend,
  { id: account_id, territory_id, distributor_id }: Row,
  values: Row = {},
) =>
  aRow(backend, 'rn_invoices', {
    distributor_id,
    account_id,
    territory_id,
    kind: 'product',
    doc_date: '2026-03-02',
    week_ending: '2026-03-06',
    ...values,
  })

/** Where the stock that is kept differs from what all movements come to. */
export async function wrongStock(backend: TestBackend): Promise<Row[]> {
  const kept = 'select location_id, part_no, qty, last_moved, known from private.stock'
  const anew = `select location_id, part_no, sum(qty), max(occurred_at) filter (where qty <> 0), bool_or(private.tells_stock(reason, qty)) from rn_stock_moves group by 1, 2`
  return backend.sql(`(${kept} except ${anew}) union all (${anew} except ${kept})`)
}

/** The draft invoice and OEM slip of a call that ordered 6 of one part and a case of another, with the count lines they were raised from. */
export async function draftPaper(backend: TestBackend, store: Row, call: Row): Promise<{ invoice: Row; slip: Row }> {
  const { distributor_id } = store
  const dates = { visit_id: call.id, doc_date: call.visit_date, week_ending: call.week_ending }
  const drafted = async (kind: string, line: Row) => {
    const { part_no, qty } = line
    const [counted] = await backend.sql('select id from rn_visit_lines where visit_id = $1 and part_no = $2', [
      call.id,
      part_no,
    ])
    const { id: visit_line_id } =
      counted ?? (await aRow(backend, 'rn_visit_lines', { distributor_id, visit_id: call.id, part_no, ordered: qty }))
    const document = await aDocument(backend, store, { ...dates, kind })
    await aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id: document.id, visit_line_id, ...line })
    return document
  }
  return {
    invoice: await drafted('product', { part_no: '002310', qty: 6, unit_price: 20, unit_incentive: 1.25 }),
    slip: await drafted('oem', { part_no: '500', qty: 12, oem: true }),
  }
}

export interface Counter {
  distributor_id: string
  territory: Row
  van: Row
  store: Row
  call: Row
  invoice: Row
  slip: Row
  rep: Login
}

/** A rep at a store's counter: the call is saved, its paper raised and not signed yet, and the van holds 10 of the part that is billed. */
export async function aCounter(backend: TestBackend, settings: Row = {}): Promise<Counter> {
  const { id: distributor_id } = await aDistributor(backend)
  await aRow(backend, 'rn_distributor_settings', {
    distributor_id,
    document_prefix: 'VOD',
    short_van_allowance: 2,
    ...settings,
  })
  for (const role of ['fieldhand', 'distributor_admin']) await aGrant(backend, distributor_id, role, 'invoice')
  const territory = await aTerritory(backend, distributor_id, { name: 'North' })
  const van = await aVan(backend, territory)
  await aRow(backend, 'rn_stock_moves', {
    distributor_id,
    location_id: van.id,
    part_no: '002310',
    qty: 10,
    reason: 'count',
  })
  const rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id, name: 'Rae' })
  const store = await aStore(backend, territory, { name: 'Main St. Motors' })
  const call = await aCall(backend, store, { visit_date: '2026-10-14', week_ending: '2026-10-16', visited_by: rep.id })
  return { distributor_id, territory, van, store, call, rep, ...(await draftPaper(backend, store, call)) }
}

/** Runs `meanwhile` while a login's statement has been carried out elsewhere and is not committed yet. */
export async function whileUncommitted<T>(
  backend: TestBackend,
  login: { id: string },
  text: string,
  values: unknown[],
  meanwhile: () => PromiseLike<T>,
): Promise<T> {
  const client = await backend.pool.connect()
  try {
    await client.query('begin')
    await client.query(`select set_config('request.jwt.claims', $1, true)`, [
      JSON.stringify({ sub: login.id, role: 'authenticated' }),
    ])
    await client.query('set local role authenticated')
    await client.query(text, values)
    const later = Promise.resolve(meanwhile())
    await new Promise(resolve => setTimeout(resolve, 200))
    await client.query('commit')
    client.release()
    return await later
  } catch (error) {
    client.release(true)
    throw error
  }
}
