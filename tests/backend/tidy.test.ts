// What the embedded engine does in the background. A Postgres server has its own ways.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { openEngine, type Engine } from '../../backend/engine.ts'

let engine: Engine
beforeAll(async () => {
  engine = await openEngine()
})
afterAll(() => engine.close())

const rows = async (sql: string) => (await engine.pool.query<Record<string, unknown>>(sql)).rows

/** How much log a start after a power cut would have to repeat. */
const log = async () =>
  Number((await rows('select pg_current_wal_lsn() - redo_lsn as bytes from pg_control_checkpoint()'))[0]!.bytes)

test('in a quiet moment what has grown is looked through and the log is cut', async () => {
  await engine.pool.query(`
    create table brought (n int, name text);
    insert into brought select n, repeat('x', 100) from generate_series(1, 200000) n`)
  expect(await log()).toBeGreaterThan(20_000_000)
  // Each of these queries is a request, too, and puts off the next quiet moment.
  await vi.waitFor(
    async () => {
      expect(await rows(`select reltuples from pg_class where relname = 'brought'`)).toEqual([{ reltuples: 200_000 }])
      expect(await log()).toBeLessThan(16_000_000)
    },
    { interval: 4000, timeout: 120_000 },
  )
})

test('whoever comes meanwhile does not wait for its end', async () => {
  await engine.pool.query(`
    create function endless(n int) returns int immutable language plpgsql as $$
    begin
      while current_setting('tried.endless', true) = 'on' loop end loop;
      return n;
    end $$;
    create table slow (n int, name text);
    create index on slow (endless(n));
    insert into slow select n, repeat('x', 100) from generate_series(1, 20000) n;
    set tried.endless = on`)
  await vi.waitFor(() => expect(engine.pool.idleCount).toBe(0), { timeout: 60_000 })
  expect(await rows(`select 1 as here`)).toEqual([{ here: 1 }])
  await engine.pool.query('drop table slow')
})

test('whoever comes right before it is not ended in its place', async () => {
  const { pool } = engine
  await pool.query(`create table late as select n, repeat('x', 100) from generate_series(1, 20000) n`)
  const ask = pool.query.bind(pool)
  const answer = new Promise((done, failed) => {
    pool.query = ((text: string, values?: unknown[]) => {
      const told = ask(text, values)
      // The engine is just finding out which table has grown, and would vacuum it next. This statement comes in before that.
      if (text.includes('relpages')) {
        pool.query = ask
        ask(`do $$ begin while clock_timestamp() < now() + interval '2 s' loop end loop; end $$`).then(done, failed)
      }
      return told
    }) as typeof ask
  })
  await expect(answer).resolves.toMatchObject({ command: 'DO' })
})

test('on a day without a quiet moment the log still ends', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const dir = mkdtempSync(join(tmpdir(), 'fieldhand-busy-'))
  const busy = await openEngine({ dataDir: join(dir, 'db') })
  const written = async () =>
    Number(
      (await busy.pool.query('select pg_current_wal_lsn() - redo_lsn as n from pg_control_checkpoint()')).rows[0].n,
    )
  await busy.pool.query(`create table much as select n, repeat('x', 500) from generate_series(1, 250000) n`)
  expect(await written()).toBeGreaterThan(128 * 2 ** 20)
  vi.advanceTimersByTime(11_000)
  await vi.waitFor(async () => expect(await written()).toBeLessThan(2 ** 20), { timeout: 60_000 })
  await busy.close()
  rmSync(dir, { recursive: true })
})
