// The lines of a load, and the quantities typed on them. Unsaved ones are kept until the page is left, also while another load is open.
import { rnFetchAll, type Row } from '../../data/index.ts'
import { client, numberIn } from '../../page/index.ts'
import { tidy } from '../../session/index.ts'

/** What the warehouse has noted on a line. Lines with `added_at` were added after the ticket was written, and are pulled separately. */
type WarehouseNotes = Pick<Row<'rn_stock_doc_lines'>, 'note' | 'added_at' | 'pulled_at' | 'pulled_by'>

/** A line of a load, with what the warehouse has noted on it and typed. */
export interface PullLine extends Row<'rn_pull_queue_lines'>, WarehouseNotes {
  pulled_by_name: string | null
  /** The text in the Pulled box. Blank means that nothing was said, 0 that none was pulled. */
  pulled: string
}

/** Typed quantities that are not saved yet, by line. */
const TYPED = new Map<string, string>()

/** What the Pulled box of a line begins with: the saved quantity, or else all that was requested. */
const firstQty = ({ qty_received, qty_requested }: PullLine) => qty_received ?? qty_requested

/** The typed quantity, to the thousandth as in the database. Null if the box is blank or holds no number. */
export function typedQty({ pulled }: PullLine): number | null {
  const said = numberIn(pulled)
  return said === null ? null : Number(tidy(said))
}
/** The typed quantity, where a blank box counts as 0. */
export const pulledQty = (line: PullLine): number => typedQty(line) ?? 0

/** Whether less was pulled than requested. A blank box says nothing, and isn't short. */
export const isShort = (line: PullLine): boolean => (typedQty(line) ?? Infinity) < line.qty_requested
/** Whether the line has a typed quantity that is not saved yet. */
export const isTyped = ({ id }: PullLine): boolean => TYPED.has(id)
/** Whether there are typed quantities that would be lost with the page. */
export const hasUnsavedQtys = (): boolean => [...TYPED.values()].some(typed => numberIn(typed) !== null)
/** A load with blank quantities can't be signed. Answers what to fill in first, or '' if there is nothing. */
export function whyBlank(lines: PullLine[]): string {
  const blank = lines.filter(line => typedQty(line) === null).map(({ bill_no }) => bill_no)
  return blank.length ? `Type what you pulled for ${blank.join(', ')} first — 0 is fine if none of it was there.` : ''
}
/** Whether the line was added after the load ticket was written, and is not marked as pulled yet. */
export const isUnpulledAddition = ({ added_at, pulled_at }: PullLine): boolean => !!added_at && !pulled_at

/** Keeps what is typed on a line, also while another load is open. What is on file needn't be kept. */
export function keepTyped(line: PullLine): void {
  if (typedQty(line) === firstQty(line)) TYPED.delete(line.id)
  else TYPED.set(line.id, line.pulled)
}

/** Drops what was typed on a line that can't be changed any more, or not by this login. */
export function dropTyped(line: PullLine): void {
  TYPED.delete(line.id)
  line.pulled = tidy(firstQty(line))
}

const personName = async (id: string) => (await client.rpc('rn_person_name', { p_id: id })).data

/** Reads people's names. Answers them by the people's ids. */
async function readNames(people: Set<string>): Promise<Map<string, string | null>> {
  return new Map(await Promise.all([...people].map(async id => [id, await personName(id)] as const)))
}

/** Reads the lines of a load. `unread`: why that failed, or ''. `isWhole`: whether the warehouse's notes on the lines were read, too. */
export async function readLines(load: string) {
  const [linesAnswer, notesAnswer] = await Promise.all([
    rnFetchAll(() => client.from('rn_pull_queue_lines').select('*').eq('stock_doc_id', load), ['sort', 'id']),
    rnFetchAll(() =>
      client.from('rn_stock_doc_lines').select('id, note, added_at, pulled_at, pulled_by').eq('stock_doc_id', load),
    ),
  ])
  const notes = new Map(notesAnswer.data.map(line => [line.id, line]))
  const names = await readNames(new Set(notesAnswer.data.flatMap(({ pulled_by }) => pulled_by ?? [])))
  const lines = linesAnswer.data.map((line): PullLine => {
    const { note = null, added_at = null, pulled_at = null, pulled_by = null } = notes.get(line.id) ?? {}
    const pulled_by_name = (pulled_by && names.get(pulled_by)) || null
    const read = { ...line, note, added_at, pulled_at, pulled_by, pulled_by_name, pulled: '' }
    read.pulled = TYPED.get(line.id) ?? tidy(firstQty(read))
    keepTyped(read)
    return read
  })
  return { lines, unread: linesAnswer.error?.message ?? '', isWhole: !notesAnswer.error }
}
