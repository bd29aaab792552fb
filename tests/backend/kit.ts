// A backend of its own for each test file: the real server on an empty database, and logins made at a stroke.
import { createHash, randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createClient, type SupabaseClient } from '@supabase/supabase-js'
import pg from 'pg'
import { signToken } from '../../backend/auth/tokens.ts'
import { openEngine, type Engine } from '../../backend/engine.ts'
import { newKeys, type Keys } from '../../backend/keys.ts'
import { migrate, schemaText, seed, seedText } from '../../backend/migrate.ts'
import { startBackend, type Backend, type BackendOptions } from '../../backend/server.ts'
import { emptyEngine } from './spare.ts'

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

export interface TestBackend extends Pick<Backend, 'url' | 'serve'> {
  keys: Keys
  pool: pg.Pool
  /** Runs SQL as the owner, past all row rules, and answers its rows. */
  sql<Row = Record<string, any>>(text: string, values?: unknown[]): Promise<Row[]> // oxlint-disable-line typescript/no-explicit-any
  /** A client as a page has it, signed in as a new login with this profile. */
  login(person: Person): Promise<Login>
  /** Somebody of the demonstration distributor, by first name: `rae`, `ann` … Only with `seeded`. */
  person(name: string): Promise<Login>
  /** A client without a session. */
  anon: SupabaseClient
  stop(): Promise<void>
}

export interface Login {
  id: string
  email: string
  token: string
  client: SupabaseClient
}

/**
 * The name of a prepared database, which changes with the schema. The dates of the seed count from today, so a database that holds it also has the
 * distributor's day in its name.
 */
function nameOf(seeded: boolean): string {
  const mark = createHash('sha256')
    .update(schemaText() + (seeded ? seedText() : ''))
    .digest('hex')
    .slice(0, 16)
  const day = new Date().toLocaleDateString('en-CA', { timeZone: 'America/Denver' }).replaceAll('-', '')
  return seeded ? `fieldhand_seeded_${day}_${mark}` : `fieldhand_${mark}`
}

/** Does this copy hold the seed of an earlier day? */
const isStale = (name: string) => name.startsWith('fieldhand_seeded_') && name.slice(0, 25) < nameOf(true).slice(0, 25)

/** Makes the databases that tests start from, once for each state of the schema and, with the seed in it, for each day. */
export async function prepare(): Promise<void> {
  const current = [await prepared(false), await prepared(true)].map(name => `${name}.tar`)
  if (server) return
  // Another run may still use a copy that was made within the hour. Its use isn't noted on the file, because a file that changes can't be read on.
  for (const name of readdirSync(cache).filter(one => !current.includes(one))) {
    const file = join(cache, name)
    if (Date.now() - (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0) > 3_600_000)
      rmSync(file, { force: true })
  }
}

async function prepared(seeded: boolean): Promise<string> {
  const name = nameOf(seeded)
  const fill = async (engine: Engine) => {
    await migrate(engine.pool)
    if (seeded) await seed(engine.pool)
  }
  if (server) {
    await onServer(async client => {
      await client.query('select pg_advisory_lock(4711)')
      const { rows } = await client.query<{ datname: string }>('select datname from pg_database')
      if (rows.some(row => row.datname === name)) return
      for (const { datname } of rows) if (isStale(datname)) await client.query(`drop database ${datname}`)
      const draft = `${name}_draft`
      await client.query(`drop database if exists ${draft}`)
      await client.query(`create database ${draft}`)
      const engine = await openEngine({ url: at(draft) })
      await fill(engine).finally(() => engine.close())
      await client.query(`alter database ${draft} rename to ${name}`)
    })
    return name
  }
  const file = join(cache, `${name}.tar`)
  if (existsSync(file)) return name
  const engine = await openEngine()
  try {
    await fill(engine)
    mkdirSync(cache, { recursive: true })
    // Without a checkpoint, every backend that starts from this copy would repeat all that happened since the last one.
    await engine.pool.query('checkpoint')
    const draft = `${file}.${process.pid}`
    writeFileSync(draft, Buffer.from(await (await engine.dump!()).arrayBuffer()))
    renameSync(draft, file)
  } finally {
    await engine.close()
  }
  return name
}

const at = (database: string) => Object.assign(new URL(server!), { pathname: `/${database}` }).href

async function onServer(work: (client: pg.Client) => Promise<unknown>): Promise<void> {
  const client = new pg.Client(at('postgres'))
  await client.connect()
  await work(client).finally(() => client.end())
}

/** A database of its own for the caller; a `blank` one has no tables yet. */
export async function freshEngine({ seeded = false, blank = false } = {}): Promise<Engine> {
  const template = blank ? 'template1' : await prepared(seeded)
  if (!server) return openEngine(blank ? {} : { from: join(cache, `${template}.tar`) })
  const name = `t_${randomUUID().replaceAll('-', '')}`
  await onServer(client => client.query(`create database ${name} template ${template}`))
  const engine = await openEngine({ url: at(name) })
  return {
    pool: engine.pool,
    async close() {
      await engine.close()
      await onServer(client => client.query(`drop database ${name} with (force)`))
    },
  }
}

/** A backend for tests. With `seeded`, its database has the demonstration distributor. An `engine` that is passed in is closed with the backend. */
export async function testBackend({
  seeded = false,
  engine: given,
  ...options
}: Partial<BackendOptions> & { seeded?: boolean } = {}): Promise<TestBackend> {
  const engine = given ?? (await (seeded || server ? freshEngine({ seeded }) : emptyEngine(freshEngine)))
  const keys = newKeys()
  const backend = await startBackend({ engine, keys, ...options })
  const client = (token?: string) =>
    createClient(backend.url, keys.publishable, {
      ...(token ? { accessToken: async () => token } : {}),
      auth: { persistSession: false, autoRefreshToken: false },
      // Nothing here listens for changes, and Node 20 brings no WebSocket for the part of the client that would.
      realtime: { transport: class {} as never },
    })
  const sql: TestBackend['sql'] = async (text, values) => (await engine.pool.query(text, values)).rows
  const signedIn = (id: string, email: string): Login => {
    const token = signToken(
      { role: 'authenticated', sub: id, email, aud: 'authenticated', exp: Math.floor(Date.now() / 1000) + 3600 },
      keys.signing,
    )
    return { id, email, token, client: client(token) }
  }
  return {
    url: backend.url,
    serve: backend.serve,
    keys,
    pool: engine.pool,
    sql,
    anon: client(),
    async login(person) {
      const id = randomUUID()
      const email = person.email ?? `${person.role ?? 'nobody'}.${id.slice(0, 13)}@example.com`
      await sql('insert into auth.users (id, email, email_confirmed_at) values ($1, $2, now())', [id, email])
      if (person.role) {
        const columns = { id, email, ...person }
        const names = Object.keys(columns)
        await sql(
          `insert into profiles (${names.join(', ')}) values (${names.map((_, i) => `$${i + 1}`).join(', ')})`,
          Object.values(columns),
        )
      }
      return signedIn(id, email)
    },
    async person(name) {
      const [known] = await sql<{ id: string; email: string }>(
        `select id, email from auth.users where email like $1 || '@%'`,
        [name],
      )
      if (!known) throw new Error(`Nobody here is called ${name}.`)
      return signedIn(known.id, known.email)
    },
    async stop() {
      await backend.close()
      await engine.close()
    },
  }
}
