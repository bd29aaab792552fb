// A backend of its own for each test file: the real server on a fresh database, and logins made at a stroke.
import { createHash, randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, openAsBlob, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createClient, type SupabaseClient } from '@supabase/supabase-js'
import pg from 'pg'
import { signToken } from '../../backend/auth/tokens.ts'
import { openEngine, type Engine } from '../../backend/engine.ts'
import { newKeys, type Keys } from '../../backend/keys.ts'
import { migrate, schemaText } from '../../backend/migrate.ts'
import { startBackend, type BackendOptions } from '../../backend/server.ts'

const server = process.env.DATABASE_URL
const cache = join(import.meta.dirname, '../.cache')

export interface Person {
  role?: string
  distributor_id?: string | null
  territory_id?: string | null
  dealer_id?: string | null
  name?: string | null
  email?: string
  emp_id?: string | null
  retired_at?: string | null
}

export interface TestBackend {
  url: string
  keys: Keys
  pool: pg.Pool
  /** Runs SQL as the owner, past all row rules, and answers its rows. */
  sql<Row = Record<string, any>>(text: string, values?: unknown[]): Promise<Row[]> // oxlint-disable-line typescript/no-explicit-any
  /** A client as a page has it, signed in as a new login with this profile. */
  login(person: Person): Promise<Login>
  /** A client without a session. */
  anon: SupabaseClient
  stop(): Promise<void>
}

export interface Login { id: string, email: string, token: string, client: SupabaseClient }

/** The name that a schema's database goes by: another schema, another name. */
const schemaMark = () => createHash('sha256').update(schemaText()).digest('hex').slice(0, 16)

/** Makes the database that every test starts from, once for each state of the schema. */
export async function prepare(): Promise<void> {
  const mark = schemaMark()
  if (server) {
    const name = `fieldhand_${mark}`
    await onServer(async client => {
      await client.query('select pg_advisory_lock(4711)')
      if ((await client.query('select from pg_database where datname = $1', [name])).rowCount) return
      const draft = `${name}_draft`
      await client.query(`drop database if exists ${draft}`)
      await client.query(`create database ${draft}`)
      const engine = await openEngine({ url: at(draft) })
      await migrate(engine.pool).finally(() => engine.close())
      await client.query(`alter database ${draft} rename to ${name}`)
    })
    return
  }
  const file = join(cache, `${mark}.tar`)
  if (existsSync(file)) return
  const engine = await openEngine()
  try {
    await migrate(engine.pool)
    mkdirSync(cache, { recursive: true })
    const draft = `${file}.${process.pid}`
    writeFileSync(draft, Buffer.from(await (await engine.dump!()).arrayBuffer()))
    renameSync(draft, file)
  } finally {
    await engine.close()
  }
}

const at = (database: string) => Object.assign(new URL(server!), { pathname: `/${database}` }).href

async function onServer(work: (client: pg.Client) => Promise<unknown>): Promise<void> {
  const client = new pg.Client(at('postgres'))
  await client.connect()
  await work(client).finally(() => client.end())
}

/** A database of its own for the caller. */
export async function freshEngine(): Promise<Engine> {
  await prepare()
  if (!server) return openEngine({ from: await openAsBlob(join(cache, `${schemaMark()}.tar`)) })
  const name = `t_${randomUUID().replaceAll('-', '')}`
  await onServer(client => client.query(`create database ${name} template fieldhand_${schemaMark()}`))
  const engine = await openEngine({ url: at(name) })
  return {
    pool: engine.pool,
    async close() {
      await engine.close()
      await onServer(client => client.query(`drop database ${name} with (force)`))
    },
  }
}

export async function testBackend(options: Partial<BackendOptions> = {}): Promise<TestBackend> {
  const engine = await freshEngine()
  const keys = newKeys()
  const backend = await startBackend({ engine, keys, ...options })
  const client = (token?: string) => createClient(backend.url, keys.publishable, {
    ...(token ? { accessToken: async () => token } : {}),
    auth: { persistSession: false, autoRefreshToken: false },
    // Nothing here listens for changes, and Node 20 brings no WebSocket for the part of the client that would.
    realtime: { transport: class {} as never },
  })
  const sql: TestBackend['sql'] = async (text, values) => (await engine.pool.query(text, values)).rows
  return {
    url: backend.url, keys, pool: engine.pool, sql, anon: client(),
    async login(person) {
      const id = randomUUID()
      const email = person.email ?? `${person.role ?? 'nobody'}.${id.slice(0, 8)}@example.com`
      await sql('insert into auth.users (id, email, email_confirmed_at) values ($1, $2, now())', [id, email])
      if (person.role) {
        const columns = { id, email, ...person }
        const names = Object.keys(columns)
        await sql(`insert into profiles (${names.join(', ')}) values (${names.map((_, i) => `$${i + 1}`).join(', ')})`, Object.values(columns))
      }
      const token = signToken({ role: 'authenticated', sub: id, email, aud: 'authenticated', exp: Math.floor(Date.now() / 1000) + 3600 }, keys.signing)
      return { id, email, token, client: client(token) }
    },
    async stop() {
      await backend.close()
      await engine.close()
    },
  }
}
