// What is too much for one request. An answer holds at most 1000 rows and does not say that it stopped: whatever grows is read in pages.

import { RN_CACHEABLE } from './cacheable.ts'

export interface ReadError {
  message: string
  code?: string
  details?: string | null
  hint?: string | null
}

/** What the error of a request reads that nothing answered. */
export const NO_SIGNAL = 'No signal'

/** What an answer says of itself. A read has three outcomes, and "none" is only one of them. */
export interface Reading {
  error: { message: string } | null
  statusText: string
}

/** Whether the backend has just said so. The device's copy may be drawn and worked on, but nothing is decided by it. */
export const isLive = ({ error, statusText }: Reading): boolean => !error && statusText !== 'cached'

interface Answer<Row> {
  data: Row[] | null
  error: ReadError | null
  statusText: string
}

interface PagedQuery<Row> extends PromiseLike<Answer<Row>> {
  method?: string
  url?: URL
  order(column: string, options?: { ascending?: boolean }): PagedQuery<Row>
  gt(column: string, value: unknown): PagedQuery<Row>
  range(from: number, to: number): PromiseLike<Answer<Row>>
}

type RowOf<Query> = Query extends PromiseLike<{ data: (infer Row)[] | null }> ? Row : never

const pageSize = 1000

/**
 * Whether each page can begin behind the last row of the one before. Asked by its number instead, a page has the database work out all
 * rows before it. The device finds its copies by the whole address, though, which must not hang on what was read.
 */
const goesById = ({ method, url }: PagedQuery<unknown>) =>
  method === 'GET' && !!url && !url.searchParams.has('order') && !RN_CACHEABLE.includes(url.pathname.split('/').pop()!)

/** Every row of a query that `make` builds anew for each page. Never throws: a failed page ends the read with its error. */
export async function rnFetchAll<
  Query extends PromiseLike<{ data: unknown[] | null; error: ReadError | null; statusText: string }>,
>(
  make: () => Query,
  key: string | string[] = 'id',
): Promise<{ data: RowOf<Query>[]; error: ReadError | null; statusText: string }> {
  const rows: RowOf<Query>[] = []
  let isById = false
  /** The page that begins so many pages behind what is here. */
  async function page(ahead: number): Promise<Answer<RowOf<Query>>> {
    try {
      let query = make() as unknown as PagedQuery<RowOf<Query>>
      let from = rows.length + ahead * pageSize
      isById = String(key) === 'id' && goesById(query)
      const last = (rows.at(-1) as { id?: unknown } | undefined)?.id
      if (last !== undefined && isById) {
        query = query.gt('id', last)
        from = 0
      }
      for (const column of [key].flat()) query = query.order(column, { ascending: true })
      return await query.range(from, from + pageSize - 1)
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error)
      return { data: null, error: { message }, statusText: '' }
    }
  }
  // One page out of the device's copy makes the whole reading one.
  let statusText = ''
  for (;;) {
    // One after the other, each would be a wait of its own. Nobody knows how many there are: so as many as are here by now.
    const atOnce = isById ? 1 : Math.max(1, rows.length / pageSize)
    for (const { data, error, statusText: said } of await Promise.all(
      Array.from({ length: atOnce }, (_, i) => page(i)),
    )) {
      if (statusText !== 'cached') statusText = said
      if (error) return { data: rows, error, statusText }
      rows.push(...(data ?? []))
      if ((data?.length ?? 0) < pageSize) return { data: rows, error: null, statusText }
    }
  }
}

/** Lists of ids travel in the address, which holds only so much. */
export const lots = <T>(list: T[], size = 150): T[][] =>
  Array.from({ length: Math.ceil(list.length / size) }, (_, i) => list.slice(i * size, (i + 1) * size))

/** Every row for these ids, in as many requests as their number needs; the order within each holds. */
export async function forIds<Row, Answer extends Reading & { data: Row[] }>(
  ids: string[],
  read: (some: string[]) => Promise<Answer>,
  size?: number,
): Promise<Reading & { data: Answer['data'] }> {
  const answers = await Promise.all(lots(ids, size).map(read))
  const error = answers.find(answer => answer.error)?.error ?? null
  return { data: answers.flatMap(({ data }) => data), error, statusText: answers.every(isLive) ? '' : 'cached' }
}
