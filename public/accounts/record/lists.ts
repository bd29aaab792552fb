// A store's lists are saved whole, and yet by the row: what was changed here is laid over what is stored by now.
import { isLive, lots, NO_SIGNAL, rnFetchAll, type Row } from '../../data/index.ts'
import { client, refusal, removal } from '../../page/index.ts'
import { norm } from '../../session/index.ts'
import { idFor } from '../../theme/index.ts'
import { page } from '../state.ts'

type List = 'rn_account_contacts' | 'rn_account_employees'

/** A row as it stands on a card. Its id is made there, so that however often it is sent it is the same row. */
export interface Line {
  id: string
}

/** Ids that went out from here: they may have landed without an answer. */
const sent = new Set<string>()

/**
 * Writes the rows that differ from how they stood, then deletes those that stood here and were taken off. Answers the list as it
 * is stored now, with what others have added. `along` are columns that only go with a row that is written.
 */
export async function saveList<L extends List>(
  list: L,
  account_id: string,
  now: Line[],
  was: Line[],
  along: (line: Line) => Partial<Row<L>> = () => ({}),
): Promise<{ rows: Row<L>[] } | { why: string }> {
  // One of them stands for all: they share the columns that are named here.
  const table = () => client.from(list as 'rn_account_contacts')
  const reading = await rnFetchAll(() => table().select('*').eq('account_id', account_id), ['sort', 'id'])
  if (!isLive(reading)) return { why: reading.error?.message ?? NO_SIGNAL }
  const stored = new Map(reading.data.map(row => [row.id, row]))
  const before = new Map(was.map(line => [line.id, line]))
  const kept = new Set(now.map(({ id }) => id))

  let last = Math.max(-1, ...reading.data.map(({ sort }) => sort ?? -1))
  const changed = now
    .filter(line => JSON.stringify(line) !== JSON.stringify(before.get(line.id)))
    .map(line => ({
      ...merged(line, before.get(line.id), stored.get(line.id)),
      ...along(line),
      account_id,
      distributor_id: page.ME!.distributor_id!,
      sort: stored.get(line.id)?.sort ?? ++last,
      updated_at: new Date().toISOString(),
    }))
  if (changed.length) {
    for (const { id } of changed) sent.add(id)
    const written = await table()
      .upsert(changed as unknown as Row<'rn_account_contacts'>[])
      .select()
    const why = refusal(written, changed.length)
    if (why !== null) return { why }
    for (const row of written.data!) stored.set(row.id, row)
  }

  const gone = [...stored.keys()].filter(id => (before.has(id) || sent.has(id)) && !kept.has(id))
  for (const some of lots(gone)) {
    const left = () => table().select('id').in('id', some)
    const why = await removal(await table().delete().in('id', some).select('id'), some.length, left)
    if (why !== null) return { why }
    for (const id of some) stored.delete(id)
  }
  return { rows: [...stored.values()] as unknown as Row<L>[] }
}

/**
 * What a workbook adds to a store's list has the same ids wherever it is imported: two who do so at once add nobody twice. Whoever has such
 * an id already goes by another name now, and is somebody else.
 */
export function alikeForAll<L extends Line>(
  account: string,
  lines: L[],
  stored: Line[],
  nameOf: (line: L) => string,
): L[] {
  const taken = new Set(stored.map(({ id }) => id))
  return lines.map(line => {
    const id = idFor(`${account} ${norm(nameOf(line))}`)
    return taken.has(line.id) || taken.has(id) ? line : { ...line, id }
  })
}

/** Columns that nobody touched here stay as somebody else may have left them. */
function merged<T extends Line>(line: T, before: Line | undefined, stored: Line | undefined): T {
  if (!before || !stored) return line
  const untouched = Object.entries(before)
    .filter(([column, value]) => line[column as keyof T] === value)
    .map(([column]) => column)
  return { ...line, ...Object.fromEntries(untouched.map(column => [column, stored[column as keyof Line]])) }
}
