// Reads too large for one request. An answer holds at most 1000 rows and doesn't say that there are more, so growing tables are read in pages.

import { RN_CACHEABLE } from './cacheable.ts'

/** An error as the database answers it, or with only a message if nothing answered. */
export interface ReadError {
  message: string
  code?: string
  details?: string | null
  hint?: string | null
}

/** The error message of a request that nothing answered. */
export const NO_SIGNAL = 'No signal'

/** How a read ended: with the backend's answer, with the device's copy (`statusText` is `cached`), or with an error. */
export interface ReadResult {
  error: { message: string } | null
  statusText: string
}

/** Whether an answer comes from the backend itself. The device's copy may be shown and worked on, but nothing is decided by it. */
export const isLive = ({ error, statusText }: ReadResult): boolean => !error && statusText !== 'cached'

interface Answer<Row> {
  data: Row[] | null
  error: ReadError | null
  statusText: string
}

/** What a query needs so that `rnFetchAll` can read it page by page. */
interface PagedQuery<Row> extends PromiseLike<Answer<Row>> {
  method?: string
  url?: URL
  order(column: string, options?: { ascending?: boolean }): PagedQuery<Row>
  gt(column: string, value: unknown): PagedQuery<Row>
  range(from: number, to: number): PromiseLike<Answer<Row>>
}

/** The type of the rows that a query answers. */
type RowOf<Query> = Query extends PromiseLike<{ data: (infer Row)[] | null }> ? Row : never

/** How many rows are read with one request. */
const pageSize = 1000

/**
 * Whether each page begins after the last id of the page before. That is quick; to begin at a row number, the database has to work out all rows
 * before it. Tables that the device copies are read by row number all the same: a copy is found by the request's address, which must not depend on
 * what was read.
 */
const pagesById = ({ method, url }: PagedQuery<unknown>) =>
  method === 'GET' && !!url && !url.searchParams.has('order') && !RN_CACHEABLE.includes(url.pathname.split('/').pop()!)

/**
 * The request by which `rnFetchAll` reads a page of a query. `key`: the columns by which the rows are sorted. `from`: the number of the page's first
 * row.
 */
export function pageOf<Query extends PromiseLike<{ data: unknown[] | null }>>(
  query: Query,
  key: string | string[] = 'id',
  from = 0,
): PromiseLike<Answer<RowOf<Query>>> {
  let sorted = query as unknown as PagedQuery<RowOf<Query>>
  for (const column of [key].flat()) sorted = sorted.order(column, { ascending: true })
  return sorted.range(from, from + pageSize - 1)
}

/**
 * Every row of a query, which `make` builds again for each page. `key`: the columns that tell the rows apart, by which they are sorted. Never throws:
 * a failed page ends the read with its error.
 */
export async function rnFetchAll<
  Query extends PromiseLike<{ data: unknown[] | null; error: ReadError | null; statusText: string }>,
>(
  make: () => Query,
  key: string | string[] = 'id',
): Promise<{ data: RowOf<Query>[]; error: ReadError | null; statusText: string }> {
  const rows: RowOf<Query>[] = []
  /** Whether each page begins after the last id, and not at a row number (`pagesById`). */
  let isById = false
  /** Reads a page. `ahead`: how many pages to skip after the rows that are already here. */
  async function page(ahead: number): Promise<Answer<RowOf<Query>>> {
    try {
      let query = make() as unknown as PagedQuery<RowOf<Query>>
      let from = rows.length + ahead * pageSize
      isById = String(key) === 'id' && pagesById(query)
      const last = (rows.at(-1) as { id?: unknown } | undefined)?.id
      if (last !== undefined && isById) {
        query = query.gt('id', last)
        from = 0
      }
      return await pageOf(query, key, from)
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error)
      return { data: null, error: { message }, statusText: '' }
    }
  }
  // If one page comes from the device's copy, the whole read counts as a copy.
  let statusText = ''
  for (;;) {
    // Pages are read several at a time, to save waiting. Nobody knows how many there are, so each round asks for as many as have been read so far.
    const pagesAtOnce = isById ? 1 : Math.max(1, rows.length / pageSize)
    for (const { data, error, statusText: said } of await Promise.all(
      Array.from({ length: pagesAtOnce }, (_, i) => page(i)),
    )) {
      if (statusText !== 'cached') statusText = said
      if (error) return { data: rows, error, statusText }
      rows.push(...(data ?? []))
      if ((data?.length ?? 0) < pageSize) return { data: rows, error: null, statusText }
    }
  }
}

/** Splits a list. Ids are sent in the address, which has room for only so many. */
export const batches = <T>(list: T[], size = 150): T[][] =>
  Array.from({ length: Math.ceil(list.length / size) }, (_, i) => list.slice(i * size, (i + 1) * size))

/** Every row for these ids, in as many requests as it takes. Rows are in order only within each request. */
export async function forIds<Row, Answer extends ReadResult & { data: Row[] }>(
  ids: string[],
  read: (some: string[]) => Promise<Answer>,
  size?: number,
): Promise<ReadResult & { data: Answer['data'] }> {
  const answers = await Promise.all(batches(ids, size).map(read))
  const error = answers.find(answer => answer.error)?.error ?? null
  return { data: answers.flatMap(({ data }) => data), error, statusText: answers.every(isLive) ? '' : 'cached' }
}
