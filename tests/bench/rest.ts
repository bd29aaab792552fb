// How much longer a read takes through our REST service than the same SQL takes when it is sent to the database directly.
import { signToken } from '../../backend/auth/tokens.ts'
import type { Call } from '../../backend/http.ts'
import { newKeys } from '../../backend/keys.ts'
import { restService } from '../../backend/rest/index.ts'
import { freshEngine } from '../backend/kit.ts'
import type { Finding, Wanted } from './run.ts'

/**
 * `query` and `sql` of an entry have to ask for the same rows in the same order, since the answers
 * are compared as text before anything is timed.
 */
const reads = [
  {
    name: '1000 rows',
    query: 'select=*&order=id&limit=1000',
    sql: 'select * from bench_lines order by id limit 1000',
    values: [],
  },
  {
    name: 'one row',
    query: 'select=*&id=eq.500',
    sql: 'select * from bench_lines where id = $1 limit 1000',
    values: ['500'],
  },
]

export async function benchRest(isWanted: Wanted): Promise<Finding[]> {
  const engine = await freshEngine()
  try {
    // The 3,000 rows mix numbers, UUIDs, text, dates, booleans and nulls, so that turning various
    // types into JSON is part of the work. The wide read takes a third of them.
    await engine.pool
      .query(`create table bench_lines as select n as id, gen_random_uuid() as line, gen_random_uuid() as visit_id,
      'PART-' || n as part_no, 'Brake cleaner, 12 × 400 ml' as name, n % 24 as on_hand, (n % 7) * 1.25 as price, date '2026-01-01' + n % 90 as day,
      now() as updated_at, n % 3 = 0 as done, null::text as note from generate_series(1, 3000) n`)
    // With the key, `id=eq.500` can use an index instead of reading the whole table.
    await engine.pool.query('alter table bench_lines add primary key (id)')
    // The token below names this role, which has no right to a new table by itself.
    await engine.pool.query('grant select on bench_lines to authenticated')
    await engine.pool.query('analyze bench_lines')
    const keys = newKeys()
    const rest = await restService({ pool: engine.pool, keys })
    // `exp` counts seconds, while `Date.now()` counts milliseconds. The token lasts an hour.
    const token = signToken({ role: 'authenticated', exp: Date.now() / 1000 + 3600 }, keys.signing)
    // The service is called as a function, so neither a socket nor the reading of HTTP is in the
    // measured time.
    const call = (query: string): Call => ({
      method: 'GET',
      path: '/bench_lines',
      query,
      headers: { authorization: `Bearer ${token}` },
      body: Buffer.alloc(0),
      from: '',
    })

    const found = []
    for (const { name, query, sql, values } of reads.filter(read => isWanted(`REST: ${read.name}`))) {
      // Postgres builds the JSON here too, so the ratio shows what the service adds and not what
      // JSON costs. `coalesce` is for no rows, where `json_agg` gives null.
      const text = `select coalesce(json_agg(r), '[]')::text as body from (${sql}) r`
      const direct = async () => (await engine.pool.query<{ body: string }>(text, values)).rows[0]!.body
      const served = async () => (await rest(call(query))).body
      // The texts have to be equal to the character, spaces included. This also runs both ways
      // once before the clock starts.
      if ((await served()) !== (await direct())) throw new Error(`The two ways to read ${name} differ.`)
      found.push({ name: `REST: ${name}`, ratio: await compare(served, direct), limit: 1.5 })
    }
    return found
  } finally {
    await engine.close()
  }
}

/** How many times as long `one` takes as `other`. They take turns, so that a busy machine slows both alike. */
async function compare(one: () => Promise<unknown>, other: () => Promise<unknown>): Promise<number> {
  const times: [number[], number[]] = [[], []]
  for (let turn = 0; turn < 400; turn++) {
    // Each call is awaited before the next one starts, so the two never compete with each other.
    for (const [i, work] of [one, other].entries()) {
      const start = performance.now()
      await work()
      times[i]!.push(performance.now() - start)
    }
  }
  // Sorted, the 201st of 400 times stands for each way. Being a median, it is hardly moved by a
  // few slow turns or by the first ones.
  const [a, b] = times.map(list => list.sort((x, y) => x - y)[list.length / 2]!)
  return a! / b!
}
