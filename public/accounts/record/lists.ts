// Saves a store's people and contacts. Each list is shown whole, but only changed fields are written: the rest stays as others have changed it.
import {
  isLive,
  NO_SIGNAL,
  possibleValues,
  rnFetchAll,
  saveRows,
  sayValueNow,
  type FormRow,
  type Row,
} from '../../data/index.ts'
import { client, refusal } from '../../page/index.ts'
import { norm } from '../../session/index.ts'
import { idFor } from '../../theme/index.ts'
import { EMP_COLS } from '../people/roster.ts'
import { page } from '../state.ts'

/** The table of a store's contacts, or of its people. */
type List = 'rn_account_contacts' | 'rn_account_employees'

/** A person or contact as a card shows them. The card makes the id of a new one, so that sending it twice makes only one row. */
export interface ListLine {
  id: string
}

/** What messages call each column. */
const columnLabels: Record<string, string> = { ...EMP_COLS, role_label: 'Title', kind: 'Group' }

/**
 * Writes what differs between `now` and `known`, and deletes the rows that are only in `known`. Returns the list as it is stored afterwards, with
 * what others have added. `along`: columns that are written only together with a changed one.
 */
export async function saveList<L extends List>(
  list: L,
  account_id: string,
  now: ListLine[],
  known: ListLine[],
  along: (line: ListLine) => Partial<Row<L>> = () => ({}),
): Promise<{ rows: Row<L>[] } | { why: string }> {
  // To the compiler people are contacts, too: the two tables share the columns that are used here.
  const tableName = list as 'rn_account_contacts'
  const table = () => client.from(tableName)
  const rowsAnswer = await rnFetchAll(() => table().select('*').eq('account_id', account_id), ['sort', 'id'])
  if (!isLive(rowsAnswer)) return { why: rowsAnswer.error?.message ?? NO_SIGNAL }
  // The rows on file, by id.
  const stored = new Map(rowsAnswer.data.map(row => [row.id, row]))

  const { distributor_id } = page.ME!
  // The last place in the stored list. New lines go behind it.
  let lastSort = Math.max(-1, ...rowsAnswer.data.map(({ sort }) => sort ?? -1))
  const rows = now.map(({ id, ...line }) => ({
    key: { id },
    now: line,
    known: known.find(one => one.id === id),
    along: along({ id, ...line }),
    rest: { account_id, distributor_id, sort: stored.get(id)?.sort ?? ++lastSort },
  }))
  const removedRows = known.filter(({ id }) => stored.has(id) && !now.some(line => line.id === id))
  // The rows to write, and those to delete: their `now` is null.
  const all = [...rows, ...removedRows.map(({ id, ...line }) => ({ key: { id }, now: null, known: line }))]
  // The person's name for a message, as it is on file: on the card it may have been typed over.
  const nameOf = (id: unknown) => {
    const line = stored.get(id as string) ?? [...known, ...now].find(one => one.id === id)
    return (possibleValues((line as Partial<Row<L>> | undefined)?.name)[0] as string | null | undefined) ?? 'somebody'
  }
  const written = await saveRows(client, tableName, all as FormRow<typeof tableName>[], (field, stands, { id }) =>
    sayValueNow(columnLabels[field] ?? field, stands, nameOf(id)),
  )
  const why = refusal(written, 0)
  if (why !== null) return { why }
  for (const row of written.data!) stored.set(row.id, row)

  for (const { id } of removedRows) stored.delete(id)
  return { rows: [...stored.values()] as unknown as Row<L>[] }
}

/**
 * Gives the lines that a workbook adds an id made from the account and the line's name, so that two people who import it at once add nothing twice.
 * If another line on file has that id, because it had this name once, the new line keeps the id that it came with.
 */
export function alikeForAll<L extends ListLine>(
  account: string,
  lines: L[],
  stored: ListLine[],
  nameOf: (line: L) => string,
): L[] {
  const taken = new Set(stored.map(({ id }) => id))
  return lines.map(line => {
    const id = idFor(`${account} ${norm(nameOf(line))}`)
    return taken.has(line.id) || taken.has(id) ? line : { ...line, id }
  })
}
