/*
 * Checks what the database engine promises: a failed transaction is undone whole, acknowledged
 * rows outlive a killed process, a damaged folder is refused, long statements end, and a database
 * from other migrations is told apart. The tests on transactions, addresses and time limits share
 * one backend, which is started once. The others open engines of their own, because they kill,
 * damage or alter what they work on. Tables made in the shared backend stay there for the tests
 * that follow.
 */
import { spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { pathToFileURL } from 'node:url'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openEngine, transaction } from '../../backend/engine.ts'
import { migrate } from '../../backend/migrate.ts'
import { freshEngine, testBackend, type TestBackend } from './kit.ts'

let backend: TestBackend
beforeAll(async () => {
  backend = await testBackend()
})
// If the start fails, `backend` is still undefined, and the optional call keeps a second error
// from covering the first.
afterAll(() => backend?.stop())

/** Makes a process keep a second folder as a power cut would leave the first: it has only what somebody waited for. */
const keepDisk = (folder: string, disk: string) => `
  import fs from 'node:fs'
  import { syncBuiltinESMExports } from 'node:module'
  const names = new Map()
  const { openSync, fsyncSync } = fs
  fs.openSync = (path, ...how) => {
    const file = openSync(path, ...how)
    names.set(file, String(path))
    return file
  }
  fs.fsyncSync = file => {
    fsyncSync(file)
    const name = names.get(file)
    if (!name?.startsWith('${folder}/') || !fs.existsSync('${disk}') || !fs.statSync(name).isFile()) return
    const draft = '${disk}/draft'
    fs.copyFileSync(name, draft)
    fs.renameSync(draft, name.replace('${folder}', '${disk}'))
  }
  syncBuiltinESMExports()`

test('a failing transaction leaves nothing behind and the next one runs', async () => {
  await backend.sql('create table tried (n integer check (n > 0))')
  await expect(
    transaction(backend.pool, async client => {
      // This row is valid by itself, so only the rollback that the next insert causes can take it
      // away.
      await client.query('insert into tried values (1)')
      await client.query('insert into tried values (-1)')
    }),
  ).rejects.toThrow('tried_n_check')
  await transaction(backend.pool, client => client.query('insert into tried values (2)'))
  expect(await backend.sql('select n from tried')).toEqual([{ n: 2 }])
})

test('an address that is too long is refused in words that a page may read', async () => {
  // The origin header is checked because a browser hides an answer without it from a page of
  // another origin, message included.
  const answer = await fetch(`${backend.url}/rest/v1/territories?id=in.(${'x'.repeat(70_000)})`)
  expect([answer.status, answer.headers.get('access-control-allow-origin'), (await answer.json()).message]).toEqual([
    431,
    '*',
    'The address of this request is too long.',
  ])
})

test('neither a killed process nor a power cut loses what was said to be written', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'fieldhand-killed-'))
  const [killed, cut] = [join(dir, 'db'), join(dir, 'disk')]
  const writer = join(dir, 'writer.mjs')
  // The writer prints a number only after its insert was answered, so each printed number stands
  // for a row that has to survive. The copy before insert 30 gives `cut` its starting point, since
  // the replaced `fsyncSync` copies nothing until that folder exists.
  writeFileSync(
    writer,
    `
    import { cpSync } from 'node:fs'
    import { openEngine } from '${pathToFileURL(join(import.meta.dirname, '../../backend/engine.ts')).href}'
    const { pool } = await openEngine({ dataDir: '${killed}' })
    await pool.query('create table landed (n int)')
    for (let n = 1; ; n++) {
      if (n === 30) cpSync('${killed}', '${cut}', { recursive: true })
      await pool.query('insert into landed values ($1)', [n])
      console.log(n)
    }`,
  )
  // Loaded ahead of the writer, so the `fs` functions are replaced before the engine opens its
  // first file.
  const disk = `data:text/javascript,${encodeURIComponent(keepDisk(killed, cut))}`
  const child = spawn(process.execPath, ['--import', 'tsx', '--import', disk, writer], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let said = 0
  // The loop ends when the killed child's output closes. Lines that were already in the pipe are
  // still read, so `said` may end above 50.
  for await (const line of createInterface(child.stdout)) {
    said = Number(line)
    if (said === 50) child.kill('SIGKILL')
  }
  expect(said).toBeGreaterThanOrEqual(50)
  for (const dataDir of [killed, cut]) {
    const engine = await openEngine({ dataDir })
    const { rows } = await engine.pool.query('select count(*)::int as rows, max(n) as last from landed')
    // The last row may be higher than `said`, because the kill can fall between an insert and its
    // printing. Equal count and maximum then rule out gaps: rows 1 to 53 without 40 would give 52
    // and 53.
    expect(rows[0].last, dataDir).toBeGreaterThanOrEqual(said)
    expect(rows[0].rows).toBe(rows[0].last)
    await engine.close()
  }
  rmSync(dir, { recursive: true })
})

test('a damaged folder is named, never made anew', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'fieldhand-damaged-'))
  const dataDir = join(dir, 'db')
  // What a start left that was cut off while it made the database.
  mkdirSync(`${dataDir}.new`)
  writeFileSync(join(`${dataDir}.new`, 'PG_VERSION'), '')
  const first = await openEngine({ dataDir })
  await first.pool.query('create table kept ()')
  await first.close()
  // One file at a time is moved away and put back, so each refusal has a single cause and the
  // folder is whole again at the end.
  for (const file of ['PG_VERSION', 'global/pg_control']) {
    renameSync(join(dataDir, file), join(dir, 'away'))
    await expect(openEngine({ dataDir })).rejects.toThrow(`The database in ${dataDir} can't be opened`)
    renameSync(join(dir, 'away'), join(dataDir, file))
  }
  const again = await openEngine({ dataDir })
  // `to_regclass` gives null for an unknown table, so a database made anew by one of the refused
  // starts would show here as false.
  expect((await again.pool.query(`select to_regclass('kept') is not null as there`)).rows).toEqual([{ there: true }])
  await again.close()
  rmSync(dir, { recursive: true })
})

test('a statement that runs too long is ended, and nobody waits for it', async () => {
  const limited = (sql: string) =>
    transaction(backend.pool, async client => {
      // `set local` ends with the transaction, so the limit doesn't stay on the pooled connection.
      await client.query(`set local statement_timeout = '300ms'`)
      return client.query(sql)
    })
  const started = Date.now()
  for (const sql of [
    'select count(*) from generate_series(1, 100000000)',
    'do $$ begin for i in 1..1000000000 loop end loop; end $$',
  ]) {
    await expect(limited(sql)).rejects.toMatchObject({
      code: '57014',
      message: 'canceling statement due to statement timeout',
    })
  }
  expect(Date.now() - started).toBeLessThan(30_000)
  // While this statement runs, everything else is served.
  let served = 0
  // The catch turns the expected failure into a value that the race below can recognise.
  const long = limited('select count(*) from generate_series(1, 100000000)').catch(() => 'ended')
  while ((await Promise.race([long, fetch(backend.url)])) !== 'ended') served += 1
  // One of the requests may be answered only when the long statement ends.
  expect(served).toBeGreaterThan(1)
  // A statement without a time limit goes on for as long as it needs.
  expect(await backend.sql('select count(*)::int as n from generate_series(1, 2000000)')).toEqual([{ n: 2_000_000 }])
})

test('a database made from another text of the migrations is recognised', async () => {
  const engine = await freshEngine()
  const { pool } = engine
  expect(await migrate(pool)).toEqual({ fresh: false, ran: [] })
  await pool.query('revoke select on distributors from authenticated')
  await expect(migrate(pool)).rejects.toThrow('This database was put back without the rights')
  // The right is still missing here, yet the owner is what gets named, so that finding goes first.
  await pool.query('alter table distributors owner to service_role')
  await expect(migrate(pool)).rejects.toThrow('This database belongs to service_role.')
  // Owner and right are both put back, so that the next refusal can only come from the changed
  // mark.
  await pool.query('alter table distributors owner to current_user')
  await pool.query('grant select on distributors to authenticated')
  await pool.query(`update supabase_migrations.schema_migrations set mark = 'other' where version = '005'`)
  await expect(migrate(pool)).rejects.toThrow('This database was made by another version of Fieldhand')
  // Somebody goes back to an older version after an upgrade.
  await pool.query(`comment on schema supabase_migrations is '99.1.0'`)
  // The mark of 005 still differs, but the newer version in the schema's comment decides the
  // message.
  await expect(migrate(pool)).rejects.toThrow(
    'Go on with 99.1.0, or put back the backup that you made before the upgrade.',
  )
  await engine.close()
})
