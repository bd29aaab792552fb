// Every request that the pages' code can build is sent here once. Otherwise a page could be the first to find that the database refuses it.
import { expect, test } from 'vitest'
import { anything, asked, type Asked, type Step } from './asked.ts'
import { testBackend } from './kit.ts'
import { aDistributor } from './make.ts'

/** The client itself, and helpers that add to a request which they are handed. Such a request is read in the file that hands it over. */
const handed = new Set([
  'public/accounts/equipment/acts.ts',
  'public/checkin/period/read.ts',
  'public/dashboard/read.ts',
  'public/data/client.ts',
  'public/data/save-rows.ts',
])

/**
 * Refusals of requests that the database has understood: no row is there, a function refuses the made-up arguments, or the code adds the filter
 * elsewhere.
 */
const understood = new Set(['PGRST116', 'P0001', '22023', '23502', '21000'])

const values: Record<string, string> = {
  uuid: '00000000-0000-0000-0000-000000000000',
  date: '2026-01-01',
  'timestamp with time zone': '2026-01-01T00:00:00Z',
  boolean: 'true',
  text: 'a',
}

const pathOf = ({ at }: Asked) => at.split(':')[0]!
const isNamed = ({ steps: [begin] }: Asked) => !!begin!.args[0] && begin!.args[0] !== anything

/** A step's arguments, with a value that fits its column wherever the code does not say which. */
function filled({ method, args }: Step, fitting: (column: string) => string): unknown[] {
  const [first, ...rest] = args as [string, ...unknown[]]
  const row = (columns: string[], value: (column: string) => string | null) =>
    Object.fromEntries((columns.length ? columns : ['id']).map(column => [column, value(column)]))
  switch (method) {
    case 'insert':
    case 'upsert':
      return [[], ...rest.filter(options => !Object.values(options as object).includes(anything))]
    case 'select':
      return first === anything ? ['*'] : args
    case 'update':
      return [row(args[0] as string[], () => null)]
    case 'match':
      return [row(first === anything ? [] : Object.keys(first), fitting)]
    case 'in':
      return [first, [fitting(first)]]
    case 'or': {
      const [{ referencedTable: other = '' } = {}] = rest as { referencedTable?: string }[]
      const there = (column: string) => fitting(other ? `${other}.${column}` : column)
      return [
        first.replaceAll(/(\w+)(\.\w+\.)\0/g, (_, column: string, is: string) => column + is + there(column)),
        ...rest,
      ]
    }
    case 'range':
      return [0, 9]
    case 'rpc':
      return [first, JSON.parse(JSON.stringify(rest[0] ?? {}).replaceAll(JSON.stringify(anything), 'null'))]
    default:
      return args.map(value => (typeof value === 'string' && value.includes(anything) ? fitting(first) : value))
  }
}

test('what pages ask, the backend answers', async () => {
  const all = asked()
  const unclear = all.filter(one => !isNamed(one) && !handed.has(pathOf(one)))
  expect(unclear, 'The code does not say which table is asked: give its name a type').toEqual([])

  const backend = await testBackend()
  try {
    const { id } = await aDistributor(backend)
    const { client } = await backend.login({ role: 'admin', distributor_id: String(id) })
    const columns = await backend.sql<{ name: string; type: string }>(
      `select table_name || '.' || column_name as name, data_type as type from information_schema.columns where table_schema = 'public'`,
    )
    const types = new Map(columns.map(({ name, type }) => [name, type]))

    const refused: string[] = []
    const once = new Map(all.filter(one => !handed.has(pathOf(one))).map(one => [JSON.stringify(one.steps), one]))
    for (const [what, { at, steps }] of once) {
      const table = String(steps[0]!.args[0])
      const fitting = (column: string) =>
        values[types.get(column.includes('.') ? column : `${table}.${column}`) ?? ''] ?? '1'
      const { error } = await steps
        .filter(({ method }) => method !== 'abortSignal')
        // oxlint-disable-next-line typescript/no-explicit-any
        .reduce<any>((request, step) => request[step.method](...filled(step, fitting)), client)
      if (error && !understood.has(error.code)) refused.push(`${at} ${error.message} ${what}`)
    }
    expect(refused).toEqual([])
    expect(once.size).toBeGreaterThan(500)
  } finally {
    await backend.stop()
  }
})
