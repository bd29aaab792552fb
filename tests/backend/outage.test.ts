// A database that is away: every address says so, and answers again by itself.
import { mkdtempSync, renameSync, rmSync } from 'node:fs'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { openEngine, type Engine } from '../../backend/engine.ts'
import { newKeys } from '../../backend/keys.ts'
import { migrate } from '../../backend/migrate.ts'
import { startBackend, type Backend } from '../../backend/server.ts'
import { freshEngine } from './kit.ts'

const keys = newKeys()
const folder = mkdtempSync(join(tmpdir(), 'fieldhand-outage-'))
const db = join(folder, 'db')
let engine: Engine
let backend: Backend

beforeAll(async () => {
  engine = process.env.DATABASE_URL ? await freshEngine() : await openEngine({ dataDir: db })
  await migrate(engine.pool)
  backend = await startBackend({ engine, keys })
  await engine.pool.query(`
    create function full_disk() returns void language plpgsql as $$ begin raise 'no space left' using errcode = '53100'; end $$`)
})
afterAll(async () => {
  await backend.close()
  await engine.close()
  rmSync(folder, { recursive: true })
})
beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => {}))
afterEach(() => void vi.restoreAllMocks())

const ask = (path: string, body?: object, { url } = backend) =>
  fetch(`${url}${path}`, {
    method: body ? 'POST' : 'GET',
    headers: { apikey: keys.secret, authorization: `Bearer ${keys.secret}`, origin: 'http://localhost:1' },
    ...(body ? { body: JSON.stringify(body) } : {}),
  })

const every: [string, object?][] = [
  ['/auth/v1/health'],
  ['/rest/v1/territories'],
  ['/rest/v1/rpc/rn_can', { cap: 'invoice' }],
  ['/auth/v1/recover', { email: 'ann@example.com' }],
  ['/auth/v1/token?grant_type=password', { email: 'ann@example.com', password: 'counting' }],
  ['/functions/v1/admin-users', { action: 'grantable' }],
]

/** Takes the database away and answers how to bring it back. */
async function takeAway(): Promise<() => Promise<void>> {
  if (!process.env.DATABASE_URL) {
    // Without a place for its log the engine stops for good, as on a full disk.
    await engine.pool.query('select pg_switch_wal()')
    renameSync(join(db, 'pg_wal'), join(folder, 'pg_wal'))
    await engine.pool.query('create table unwritten ()').catch(() => {})
    return async () => renameSync(join(folder, 'pg_wal'), join(db, 'pg_wal'))
  }
  const {
    rows: [here],
  } = await engine.pool.query('select current_database() as name')
  const name = here.name as string
  const other = await openEngine({
    url: Object.assign(new URL(process.env.DATABASE_URL), { pathname: '/postgres' }).href,
  })
  await other.pool.query(`alter database ${name} allow_connections false`)
  await other.pool.query('select pg_terminate_backend(pid) from pg_stat_activity where datname = $1', [name])
  return async () => {
    await other.pool.query(`alter database ${name} allow_connections true`)
    await other.close()
  }
}

test('a database that can’t be reached is an outage at every address, until it is back', async () => {
  const said = vi.spyOn(console, 'error').mockImplementation(() => {})
  const bringBack = await takeAway()
  for (const [path, body] of [...every, ...every]) {
    const answer = await ask(path, body)
    expect([answer.status, answer.headers.get('access-control-allow-origin')], path).toEqual([
      503,
      'http://localhost:1',
    ])
    expect(await answer.json()).toMatchObject({ code: 'PGRST000', message: expect.any(String) })
  }
  expect(said).toHaveBeenCalledOnce()
  await bringBack()
  const statuses = await Promise.all(every.map(async ([path, body]) => (await ask(path, body)).status))
  expect(statuses).toEqual([200, 200, 200, 200, 400, 401])
  expect((await engine.pool.query(`select to_regclass('unwritten') as found`)).rows).toEqual([{ found: null }])
})

test('so is a database without room for what is written', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  expect((await ask('/rest/v1/rpc/full_disk', {})).status).toBe(503)
  // The disk has room again, and the backend notices that by itself.
  expect((await ask('/rest/v1/territories')).status).toBe(200)
})

/** The address of the database through a line that can die as a machine does: nothing comes, and nobody says goodbye. */
async function deadly(): Promise<{ url: string; kill: () => void; close: () => void }> {
  const server = new URL(process.env.DATABASE_URL!)
  const lines = new Set<Socket>()
  const proxy = createServer(line => {
    const other = connect(Number(server.port || 5432), server.hostname)
    for (const end of [line, other]) lines.add(end.on('error', () => {}))
    line.pipe(other).pipe(line)
  })
  await new Promise<void>(done => proxy.listen(0, '127.0.0.1', done))
  const { rows } = await engine.pool.query<{ name: string }>('select current_database() as name')
  const { port } = proxy.address() as AddressInfo
  return {
    url: Object.assign(new URL(server), { hostname: '127.0.0.1', port: String(port), pathname: `/${rows[0]!.name}` })
      .href,
    kill: () => lines.forEach(end => end.unpipe().pause()),
    close: () => {
      proxy.close()
      for (const end of lines) end.destroy()
    },
  }
}

test.runIf(process.env.DATABASE_URL)('a machine that has vanished is given up within seconds', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const line = await deadly()
  const far = await openEngine({ url: line.url })
  const served = await startBackend({ engine: far, keys })
  const all = () =>
    Promise.all(
      Array.from(
        { length: 30 },
        async (_, i) => (await ask(`/rest/v1/territories?limit=${i}`, undefined, served)).status,
      ),
    )
  expect(new Set(await all())).toEqual(new Set([200]))
  line.kill()
  const since = Date.now()
  await all()
  // All connections to the vanished machine are given up by now, and new ones work.
  expect(new Set(await all())).toEqual(new Set([200]))
  expect(Date.now() - since).toBeLessThan(25_000)
  line.kill()
  const stopped = Date.now()
  await served.close()
  await far.close()
  expect(Date.now() - stopped).toBeLessThan(10_000)
  line.close()
})

test.runIf(process.env.DATABASE_URL)('whoever waits for a locked table keeps nobody from the others', async () => {
  const holder = await engine.pool.connect()
  await holder.query('begin; lock table rn_visits')
  const since = Date.now()
  const waiting = Array.from({ length: 60 }, () => ask('/rest/v1/rn_visits'))
  expect((await Promise.race([...waiting, ask('/rest/v1/territories')])).status).toBe(200)
  const answers = await Promise.all(waiting)
  expect(Date.now() - since).toBeLessThan(30_000)
  expect(new Set(answers.map(({ status }) => status))).toEqual(new Set([500]))
  expect(await answers[0]!.json()).toMatchObject({ message: 'The database is busy just now. Try again in a moment.' })
  await holder.query('rollback')
  holder.release()
  expect((await ask('/rest/v1/rn_visits')).status).toBe(200)
})
