// An existing database is upgraded, or moved to another engine: whole or not at all. After that it is like one that was made anew.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterAll, beforeEach, expect, test } from 'vitest'
import { openEngine, type Engine } from '../../backend/engine.ts'
import { migrate, migrationsDir, seed } from '../../backend/migrate.ts'
import { copyRows } from '../../backend/move.ts'
import { faultsIn, release, releasedIn } from '../../backend/released.ts'
import { booksOf, copyMigrationsOf } from './books.ts'
import { freshEngine, testBackend } from './kit.ts'
import { aCall, aDistributor, aDocument, aRow, aStore, aTerritory, aVan, aWarehouse, type Row } from './make.ts'

const folder = mkdtempSync(join(tmpdir(), 'fieldhand-upgrade-'))
afterAll(() => rmSync(folder, { recursive: true }))

let dir = ''
beforeEach(() => {
  dir = join(mkdtempSync(join(folder, 'version-')), 'migrations')
})
const write = (name: string, text: string) => writeFileSync(join(dir, name), text)

/** All that a migration can make or change, but no rows. */
const shape = async ({ pool }: Engine) =>
  (
    await pool.query(`
      with ours as (select oid as space, nspname from pg_namespace where nspname in ('public', 'private', 'auth')),
      relations as (select c.* from pg_class c join ours on relnamespace = space)
      select 'relation' as what, oid::regclass::text as name, concat_ws(' ', relkind, relrowsecurity, reloptions, relacl) as text from relations
      union all select 'view', oid::regclass::text, pg_get_viewdef(oid) from relations where relkind = 'v'
      union all select 'index', oid::regclass::text, pg_get_indexdef(oid) from relations where relkind = 'i'
      union all
      select 'column', c.oid::regclass || '.' || attname,
             concat_ws(' ', attnum, format_type(atttypid, atttypmod), attnotnull, attgenerated, attacl, pg_get_expr(adbin, adrelid))
      from relations c join pg_attribute on attrelid = c.oid and attnum > 0 and not attisdropped left join pg_attrdef on (adrelid, adnum) = (attrelid, attnum)
      union all select 'constraint', conrelid::regclass || '.' || conname, pg_get_constraintdef(oid) from pg_constraint join ours on connamespace = space
      union all select 'trigger', tgrelid::regclass || '.' || tgname, concat(tgenabled, pg_get_triggerdef(oid)) from pg_trigger where not tgisinternal
      union all select 'policy', polrelid::regclass || '.' || polname,
             concat_ws(' ', polcmd, polpermissive, polroles, pg_get_expr(polqual, polrelid), pg_get_expr(polwithcheck, polrelid)) from pg_policy
      union all select 'function', oid::regprocedure::text, concat(pg_get_functiondef(oid), proacl) from pg_proc join ours on pronamespace = space
      where prokind <> 'a'
      union all select 'default rights', coalesce(nspname, ''), concat_ws(' ', defaclobjtype, defaclacl) from pg_default_acl left join ours on space = defaclnamespace
      order by 1, 2, 3`)
  ).rows

/** What pages can ask for: functions with their parameters, and the columns of tables and views. */
const asked = async ({ pool }: Engine): Promise<string[]> =>
  (
    await pool.query<{ name: string }>(`
      select concat(proname, '(', array_to_string(proargnames[1:pronargs], ', '), ')') as name from pg_proc
      where pronamespace = 'public'::regnamespace and prorettype <> 'trigger'::regtype and has_function_privilege('authenticated', oid, 'execute')
      union all
      select concat(attrelid::regclass, '.', attname) from pg_attribute join pg_class c on c.oid = attrelid
      where relnamespace = 'public'::regnamespace and relkind in ('r', 'v') and attnum > 0 and not attisdropped`)
  ).rows.map(({ name }) => name)

test('what was released stays as it is, and what is new comes after it', () => {
  expect(faultsIn()).toEqual([])

  mkdirSync(dir)
  write('001_ground.sql', 'create table stores (name text); -- one a row')
  write('002_calls.sql', 'create table calls ();')
  expect(faultsIn(dir)).toEqual([])
  release('1.0.0', dir)
  // A comment does nothing in a database.
  write('001_ground.sql', 'create table stores (name text);\n')
  write('20270104090000_notes.sql', 'alter table stores add note text;')
  expect(faultsIn(dir)).toEqual([])
  write('002_calls.sql', 'create table calls (day date);')
  write('0015_people.sql', 'create table people ();')
  const faults = [
    '002_calls.sql was released: put it back as it was, and write what changes into a new file.',
    '0015_people.sql comes before what was released: let `npx supabase migration new` name it.',
  ]
  expect(faultsIn(dir)).toEqual(faults)
  expect(() => release('1.1.0', dir)).toThrow(faults.join('\n'))
})

test('an upgrade that fails changes nothing, and one that lands ends where a new database begins', async () => {
  const released = releasedIn()
  const isReleased = (file: string) => !released.size || !file.endsWith('.sql') || released.has(file.split('/').at(-1)!)
  cpSync(migrationsDir, dir, { recursive: true, filter: isReleased })
  const standing = await freshEngine({ blank: true })
  expect((await migrate(standing.pool, dir)).fresh).toBe(true)
  await standing.pool.query(`insert into distributors (name) values ('North'), ('South')`)
  const [before, knownToPages] = [await shape(standing), await asked(standing)]
  expect(knownToPages).toContain('rn_sign(p_docs, p_ink, p_payment, p_submit)')
  const former = dir

  dir = `${former}-later`
  cpSync(migrationsDir, dir, { recursive: true })
  // A later migration that needs a type and keys of earlier ones.
  write(
    '99990101000000_price_matches.sql',
    `-- A new kind of request; nobody asked for it
    create table rn_price_matches (
      like private.request including all,
      distributor_id uuid not null references distributors,
      territory_id uuid not null,
      price numeric not null,
      foreign key (distributor_id, territory_id) references territories (distributor_id, id) on delete cascade
    );
    call private.request_table('rn_price_matches', 'territory', 'approve_time_off');
    call private.guard_figures('rn_price_matches');`,
  )
  const broken = `
    -- It comes; with semicolons that end nothing
    comment on table distributors is 'one; a row';
    create function word(n integer) returns text begin atomic
      select 'one;'; select case n when 1 then 'one' else 'many' end;
    end;
    alter table distributors
      add slogan text not null;`
  write('99990102000000_slogan.sql', broken)
  await expect(migrate(standing.pool, dir)).rejects.toThrow(
    'The database could not be brought up to date. 99990102000000_slogan.sql, line 7: column "slogan" of relation "distributors" contains null values\n' +
      'Nothing of it was changed: the former version of Fieldhand still works on it.',
  )
  // `npm start` has its own message for a full disk, so it gets the error as it is.
  write('99990102000000_slogan.sql', `do $$ begin raise 'no space left' using errcode = '53100'; end $$`)
  await expect(migrate(standing.pool, dir)).rejects.toMatchObject({ code: '53100' })
  expect(await shape(standing)).toEqual(before)
  expect(await migrate(standing.pool, former)).toEqual({ fresh: false, ran: [] })

  write('99990102000000_slogan.sql', broken.replace('not null', `not null default ''`))
  expect((await migrate(standing.pool, dir)).ran.slice(-2)).toEqual([
    '99990101000000_price_matches.sql',
    '99990102000000_slogan.sql',
  ])
  // Pages that were opened before the upgrade go on until they are loaded again. What only they ask for can be deleted in the release after.
  const known = await asked(standing)
  expect(knownToPages.filter(name => !known.includes(name))).toEqual([])
  const fresh = await freshEngine({ blank: true })
  await migrate(fresh.pool, dir)
  expect(await shape(standing)).toEqual(await shape(fresh))
  await Promise.all([standing.close(), fresh.close()])
})

test('an upgrade that is killed half way leaves the books to the former version, and the next one brings every row along', async () => {
  const server = process.env.DATABASE_URL
  const dataDir = join(folder, 'books')
  let books = server ? await freshEngine({ blank: true }) : await openEngine({ dataDir })
  copyMigrationsOf('1.0.0', dir)
  await migrate(books.pool, dir)
  await seed(books.pool)
  // `purchase_years` is left out: its sums have been made anew since, because they count calls now.
  const { rows: tables } = await books.pool.query<{ name: string; columns: string }>(`
    select attrelid::regclass::text as name, string_agg(quote_ident(attname), ', ' order by attnum) as columns
    from pg_attribute join pg_class c on c.oid = attrelid
    where relkind = 'r' and relnamespace in ('public'::regnamespace, 'private'::regnamespace, 'auth'::regnamespace) and attnum > 0 and not attisdropped
      and relname <> 'purchase_years'
    group by 1`)
  const rows = async () => {
    const all: [string, unknown][] = []
    for (const { name, columns } of tables) {
      const found = await books.pool.query(
        `select count(*), md5(string_agg(one, ' ' order by one)) from (select row(${columns})::text as one from ${name}) t`,
      )
      all.push([name, found.rows])
    }
    return all
  }
  const [before, written] = [await shape(books), await rows()]
  const former = dir

  dir = `${former}-later`
  cpSync(migrationsDir, dir, { recursive: true })
  // The checkpoint writes the half-done upgrade to the disk before the process is killed.
  write('99990101000000_cut.sql', `checkpoint; do $$ begin raise notice 'half way'; end $$`)
  const code = (name: string) => pathToFileURL(join(import.meta.dirname, '../../backend', name)).href
  write(
    'start.mjs',
    `import { openEngine } from '${code('engine.ts')}'
    import { migrate } from '${code('migrate.ts')}'
    const [url, dataDir, dir] = process.argv.slice(2)
    const { pool } = await openEngine({ url, dataDir })
    pool.on('connect', client => client.on('notice', ({ message }) => {
      if (message === 'half way') process.kill(process.pid, 'SIGKILL')
    }))
    await migrate(pool, dir)`,
  )
  const { rows: own } = await books.pool.query<{ name: string }>('select current_database() as name')
  const url = server ? Object.assign(new URL(server), { pathname: `/${own[0]!.name}` }).href : ''
  if (!server) await books.close()
  const start = spawn(process.execPath, ['--import', 'tsx', join(dir, 'start.mjs'), url, dataDir, dir], {
    stdio: 'inherit',
  })
  expect(await once(start, 'exit')).toEqual([null, 'SIGKILL'])
  if (!server) books = await openEngine({ dataDir })

  expect(await migrate(books.pool, former)).toEqual({ fresh: false, ran: [] })
  expect([await shape(books), await rows()]).toEqual([before, written])
  expect((await migrate(books.pool)).ran).toContain('044_turned_down.sql')
  expect(await rows()).toEqual(written)
  await books.close()
})

test('what keeps a database from being made is named: a mistake in a migration, or tables of somebody else', async () => {
  cpSync(migrationsDir, dir, { recursive: true })
  write('99990101000000_mistake.sql', 'alter table stores add note text;')
  const engine = await freshEngine({ blank: true })
  await expect(migrate(engine.pool, dir)).rejects.toThrow(/^99990101000000_mistake.sql, line 1: .* does not exist$/)
  await engine.pool.query('create table distributors ()')
  await expect(migrate(engine.pool)).rejects.toThrow("The database in DATABASE_URL can't be filled")
  await engine.close()
})

test('sheets that were turned in on 1.0.0 come up with what they said there', async () => {
  const standing = await booksOf('1.0.0')
  const sql = async (text: string) => (await standing.pool.query(text)).rows
  const own = 'select distributor_id, accounts.id'
  const signed = `'signed', true, '2026-09-02T15:00:00Z', '2026-09-02T16:00:00Z', '2026-09-02', '2026-09-04'`
  for (const text of [
    `insert into distributors (name) values ('North')`,
    `insert into rn_distributor_settings (distributor_id, periods_began_on) select id, '2026-08-29' from distributors`,
    `insert into territories (distributor_id, name) select id, '01' from distributors`,
    `insert into accounts (distributor_id, territory_id, name) select distributor_id, id, 'Alder Ford' from territories`,
    `insert into rn_products (distributor_id, part_no) select id, '500' from distributors`,
    `insert into rn_price_lists (distributor_id, name) select id, 'Retail' from distributors`,
    `insert into rn_price_list_items (distributor_id, price_list_id, product_id, price, effective_from)
     select l.distributor_id, l.id, p.id, 95.4, '2026-01-01' from rn_price_lists l, rn_products p`,
    `insert into rn_account_settings (distributor_id, account_id, price_list_id)
     select a.distributor_id, a.id, l.id from accounts a, rn_price_lists l`,
    `insert into rn_visits (distributor_id, account_id, visit_date, week_ending, source) ${own}, '2026-09-02', '2026-09-04', 'app' from accounts`,
    `insert into rn_invoices (distributor_id, account_id, kind, status, signed_on_paper, signed_at, delivered_at, doc_date, week_ending)
     ${own}, form, ${signed} from accounts, unnest('{product,oem}'::text[]) form`,
    `insert into rn_invoice_lines (distributor_id, invoice_id, part_no, product_id, qty, unit_price)
     select i.distributor_id, i.id, '500', p.id, 6, case i.kind when 'product' then 20 else 0 end from rn_invoices i, rn_products p`,
    `insert into rn_payments (distributor_id, account_id, invoice_id, method, amount, received_on, week_ending)
     select distributor_id, account_id, id, 'check', 50, '2026-09-02', '2026-09-04' from rn_invoices where kind = 'product'`,
    `insert into rn_spiff_runs (distributor_id, account_id, run_date, week_ending) ${own}, '2026-09-02', '2026-09-04' from accounts`,
    `insert into rn_spiff_lines (distributor_id, account_id, run_id, payee_name, method, paid)
     select distributor_id, account_id, id, 'Pat', way, 25 from rn_spiff_runs, unnest('{card,cash}'::text[]) way`,
    `insert into rn_week_checkins (distributor_id, territory_id, week_ending, submitted_at) select distributor_id, id, '2026-09-04', now() from territories`,
  ])
    await sql(text)
  const [before] = await sql(
    `select private.checkin_period('2026-08-29', '2026-09-07', '2026-08-29', '2026-09-04', array(select id from accounts)) as says`,
  )
  await migrate(standing.pool)
  await sql(`update rn_price_list_items set price = 120`)
  await sql(`delete from rn_visits`)
  const [after] = await sql(`select reading as says from private.sheet_readings`)
  const { accounts: _, left: __, ...said } = before.says
  expect([said.allInv.length, said.lines.length, said.spiff.length, said.visits.length]).toEqual([2, 2, 2, 1])
  expect(after.says).toMatchObject({ ...said, prices: [{ price: 95.4 }] })
  await standing.close()
})

test('what was copied for the bank on 1.1.0 is known afterwards, whatever somebody has put there', async () => {
  const standing = await booksOf('1.1.0')
  const sql = async (text: string) => (await standing.pool.query(text)).rows
  for (const text of [
    `insert into distributors (name) values ('North')`,
    `insert into territories (distributor_id, name) select id, unnest('{01,02,03,04}'::text[]) from distributors`,
    `insert into accounts (distributor_id, territory_id, name) select distributor_id, id, 'Alder Ford' from territories where name = '01'`,
    `insert into rn_account_employees (distributor_id, account_id, name, kind) select distributor_id, id, 'Pat', 'parts' from accounts`,
    `insert into rn_payout_copies (distributor_id, territory_id, week_ending, payouts)
     select t.distributor_id, t.id, '2026-10-09', case t.name
       when '01' then jsonb_build_array(jsonb_build_object('key', format('["%s","Spiff","card"]', e.id), 'payee', e.id, 'amt', 79.5),
                                        jsonb_build_object('key', format('["%s",null,"check"]', e.id), 'payee', e.id, 'amt', 5))
       when '02' then '"none"' when '03' then '[null]'
       else jsonb_build_array(jsonb_build_object('key', '[', 'payee', e.id, 'amt', 1), jsonb_build_object('payee', e.id, 'amt', 'x')) end
     from territories t, rn_account_employees e`,
  ])
    await sql(text)
  await migrate(standing.pool)
  const had = await sql(
    'select payout_type, method, amount::float, week_ending::text from private.bank_had order by amount',
  )
  expect(had.map(row => Object.values(row).join())).toEqual([',check,5,2026-10-09', 'Spiff,card,79.5,2026-10-09'])
  await standing.close()
})

test('special orders that were marked filled on 1.3.1 get a call if a driver serves their store and they still wait', async () => {
  const standing = await booksOf('1.3.1')
  const backend = await testBackend({ engine: standing })
  const { id: distributor_id } = await aDistributor(backend)
  const territory = await aTerritory(backend, distributor_id)
  const { id: territory_id } = territory
  await aRow(backend, 'rn_territory_settings', { distributor_id, territory_id, delivery_mode: 'rep_orders' })
  const warehouse = await aWarehouse(backend, distributor_id)
  const van = await aVan(backend, territory)
  await aRow(backend, 'rn_products', { distributor_id, part_no: 'X1' })
  const requested_by = crypto.randomUUID()
  const [approved_at, fulfilled_at] = ['2026-09-03T15:00Z', '2026-09-07T15:00Z']

  const storeOf = async (name: string, settings: Row = {}, more: Row = {}) => {
    const store = await aStore(backend, territory, { name, ...more })
    await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, is_delivery: true, ...settings })
    return store
  }
  const filled = ({ id: account_id }: Row, part_no: string, qty: number, more: Row = {}) =>
    aRow(backend, 'rn_special_orders', {
      distributor_id,
      account_id,
      part_no,
      qty,
      requested_by,
      requested_at: '2026-09-02T15:00Z',
      approved_at,
      fulfilled_at,
      ...more,
    })
  /** A signed document that has brought the store some X1. */
  const delivered = async (store: Row, qty: number, delivered_at: string, status = 'signed') => {
    const paper = await aDocument(backend, store, { status, created_at: delivered_at, delivered_at })
    await aRow(backend, 'rn_invoice_lines', { distributor_id, invoice_id: paper.id, part_no: 'x 1', qty })
    return { invoice_id: paper.id, invoiced_at: delivered_at }
  }

  const waits = await storeOf('waits')
  await filled(waits, 'X1', 2)
  await filled(waits, 'x1', 1)
  await filled(waits, 'Y1', 3)
  const { id: special_order_id } = await filled(waits, 'Z1', 1)
  await aRow(backend, 'rn_special_order_turndowns', { distributor_id, special_order_id, requested_by })
  const other = await storeOf('had another one, and a void document')
  await filled(other, 'X1', 4, await delivered(other, 4, '2026-09-08T15:00Z'))
  await delivered(other, 2, '2026-09-08T15:00Z', 'void')
  await delivered(other, 2, '2026-09-01T15:00Z')
  await filled(other, 'X1', 2)

  await filled(await storeOf('served by a van', { is_delivery: false }), 'X1', 2)
  await filled(await storeOf('retired', {}, { archived_at: fulfilled_at }), 'X1', 2)
  await filled(await storeOf('throw-away', { internal_kind: 'writeoff' }), 'X1', 2)
  await filled(await storeOf('on no territory', {}, { territory_id: null }), 'X1', 2)
  await filled(await storeOf('has turned it down'), 'X1', 2, { refused_at: fulfilled_at })
  await filled(await storeOf('gets it with a load'), 'X1', 2, { loaded_at: fulfilled_at })
  await filled(await storeOf('gets it off the van'), 'X1', 2, { van_id: van.id })
  await filled(await storeOf('had its call when it was approved'), 'X1', 2, { fulfilled_at: approved_at })
  const posted_at = '2026-09-09T15:00Z'
  const received = { distributor_id, location_id: warehouse.id, kind: 'order', status: 'posted', posted_at }
  await aRow(backend, 'rn_stock_docs', received)
  await filled(await storeOf('had its call when a stock order came'), 'X1', 2, { fulfilled_at: posted_at })
  const billed = await storeOf('was billed')
  await filled(billed, 'X1', 2, await delivered(billed, 2, '2026-09-08T15:00Z'))
  const unlinked = await storeOf('may have had it before it was marked')
  await filled(unlinked, 'X1', 2)
  await delivered(unlinked, 2, '2026-09-06T15:00Z')
  const open = await storeOf('has an open call')
  await filled(open, 'X1', 2)
  await aCall(backend, open, { status: 'open' })
  // Together, these are more than a line of a call can order.
  const endless = await storeOf('ordered too much')
  for (const qty of [600_000, 600_000]) await filled(endless, 'X1', qty)

  await migrate(standing.pool)
  const calls = await backend.sql(
    `select a.name, string_agg(part_no || ' ' || ordered::float, ', ' order by part_no) as orders
     from rn_visits v join accounts a on a.id = account_id left join rn_visit_lines on visit_id = v.id
     where v.status = 'open' group by a.name, v.id order by a.name`,
  )
  expect(calls).toEqual([
    { name: 'had another one, and a void document', orders: 'X1 2' },
    { name: 'has an open call', orders: null },
    { name: 'waits', orders: 'X1 3, Y1 3' },
  ])
  await backend.stop()
})

test('a function or a view that is copied from the written schema is the one that stands', async () => {
  const engine = await freshEngine()
  const before = await shape(engine)
  const written = join(migrationsDir, '../schema')
  for (const name of readdirSync(written, { recursive: true, encoding: 'utf8' })) {
    const text = name.endsWith('.sql') ? readFileSync(join(written, name), 'utf8') : ''
    if (!/^create (table|type)/m.test(text))
      await engine.pool.query(text).catch(error => expect.fail(`${name}: ${error}`))
  }
  expect(await shape(engine)).toEqual(before)
  await engine.close()
})

test('books move to another database with every row, and go on there', async () => {
  const [from, to] = [await freshEngine({ seeded: true }), await freshEngine()]
  const before = await shape(to)
  // This text was written before its column was guarded against long texts.
  await from.pool.query(`alter table rn_products drop constraint figures`)
  await from.pool.query(
    `update rn_products set description = repeat('.', 30000) where id = (select id from rn_products limit 1)`,
  )
  await from.pool.query(`call private.guard_figures('rn_products')`)
  const told: number[] = []
  await copyRows(from.pool, to.pool, percent => told.push(percent))
  expect([told.length > 5, told.at(-1)]).toEqual([true, 100])
  expect(await shape(to)).toEqual(before)
  const { rows: tables } = await from.pool.query<{ name: string }>(
    `select oid::regclass::text as name from pg_class where relkind = 'r' and relnamespace in ('public'::regnamespace, 'auth'::regnamespace)`,
  )
  for (const { name } of tables) {
    const rows = `select md5(string_agg(t::text, ' ' order by t::text)) as all from ${name} t`
    expect([name, (await to.pool.query(rows)).rows]).toEqual([name, (await from.pool.query(rows)).rows])
  }
  const next = `select nextval(pg_get_serial_sequence('rn_history_months', 'id')) > max(id) as free from rn_history_months`
  expect((await to.pool.query(next)).rows).toEqual([{ free: true }])
  await Promise.all([from.close(), to.close()])
})
