// Databases with the rows of `size.sql`. Filling one takes minutes, so it stays on its server until the schema or that file changes.
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import pg from 'pg'
import { openEngine, transaction } from '../../backend/engine.ts'
import { migrate, schemaText } from '../../backend/migrate.ts'

interface Size {
  territories: number
  /** In each territory. */
  stores: number
  /** In each week, each store has one call. */
  weeks: number
}

/**
 * Makes a database of that size unless the server has it, and answers its address. If the address of the server already names a database with our
 * tables, that one is used as it is. `kind` is part of the name, and only one database of each kind is kept.
 */
export async function filled(server: string, kind: string, size: Size): Promise<string> {
  const settings = Object.entries(size).map(([name, n]) => `set local size.${name} = ${n};\n`)
  const fill = settings.join('') + readFileSync(join(import.meta.dirname, 'size.sql'), 'utf8')
  const name = `fieldhand_${kind}_${createHash('sha256').update(schemaText()).update(fill).digest('hex').slice(0, 16)}`
  const at = (database: string) => Object.assign(new URL(server), { pathname: `/${database}` }).href
  const main = new pg.Client(server)
  await main.connect()
  try {
    const { rows: stands } = await main.query(`select from pg_class where oid = to_regclass('public.rn_visits')`)
    if (stands.length) return server
    const { rows } = await main.query<{ datname: string }>('select datname from pg_database where datname like $1', [
      `fieldhand\\_${kind}\\_%`,
    ])
    if (!rows.some(row => row.datname === name)) {
      for (const { datname } of rows) await main.query(`drop database ${datname}`)
      const draft = `${name}_draft`
      await main.query(`create database ${draft}`)
      const engine = await openEngine({ url: at(draft) })
      await migrate(engine.pool)
      await transaction(engine.pool, client => client.query(fill))
      await engine.pool.query('vacuum analyze')
      await engine.close()
      await main.query(`alter database ${draft} rename to ${name}`)
    }
    return at(name)
  } finally {
    await main.end()
  }
}
