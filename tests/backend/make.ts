// Rows that many tests stand on, written as the owner. Each function answers the row as the database has it.
import type { TestBackend } from './kit.ts'

export type Row = Record<string, any> // oxlint-disable-line typescript/no-explicit-any

let made = 0

export async function aRow(backend: TestBackend, table: string, values: Row): Promise<Row> {
  const names = Object.keys(values)
  const places = names.map((_, i) => `$${i + 1}`)
  const [row] = await backend.sql(`insert into ${table} (${names.join(', ')}) values (${places.join(', ')}) returning *`, Object.values(values))
  return row!
}

export const aDistributor = (backend: TestBackend, values: Row = {}) =>
  aRow(backend, 'distributors', { name: `Distributor ${++made}`, ...values })

export const aTerritory = (backend: TestBackend, distributor_id: string, values: Row = {}) =>
  aRow(backend, 'territories', { distributor_id, name: `${++made}`, ...values })

export const aStore = (backend: TestBackend, { id: territory_id, distributor_id }: Row, values: Row = {}) =>
  aRow(backend, 'accounts', { distributor_id, territory_id, name: `Store ${++made}`, ...values })

/** Grants capabilities to a role of the distributor. */
export async function aGrant(backend: TestBackend, distributor_id: string, role: string, ...capabilities: string[]): Promise<void> {
  for (const capability of capabilities) await aRow(backend, 'rn_role_capabilities', { distributor_id, role, capability })
}

export const aVan = (backend: TestBackend, { id: territory_id, distributor_id, name }: Row) =>
  aRow(backend, 'rn_stock_locations', { distributor_id, territory_id, kind: 'territory', name })

export const aWarehouse = (backend: TestBackend, distributor_id: string) =>
  aRow(backend, 'rn_stock_locations', { distributor_id, kind: 'warehouse', name: 'Warehouse' })

export const aCall = (backend: TestBackend, { id: account_id, territory_id, distributor_id }: Row, values: Row = {}) =>
  aRow(backend, 'rn_visits', { distributor_id, account_id, territory_id, visit_date: '2026-03-02', week_ending: '2026-03-06', source: 'app', ...values })

/** A document written past all guards, in whatever status `values` names. */
export const aDocument = (backend: TestBackend, { id: account_id, territory_id, distributor_id }: Row, values: Row = {}) =>
  aRow(backend, 'rn_invoices', { distributor_id, account_id, territory_id, kind: 'product', doc_date: '2026-03-02', week_ending: '2026-03-06', ...values })

/** Runs `meanwhile` while a login's statement has been carried out elsewhere and is not committed yet. */
export async function whileUncommitted<T>(
  backend: TestBackend, login: { id: string }, text: string, values: unknown[], meanwhile: () => PromiseLike<T>,
): Promise<T> {
  const client = await backend.pool.connect()
  try {
    await client.query('begin')
    await client.query(`select set_config('request.jwt.claims', $1, true)`, [JSON.stringify({ sub: login.id, role: 'authenticated' })])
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
