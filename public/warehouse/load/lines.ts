// The lines of a load, and the quantities typed on them. Unsaved ones are kept until the page is left, also while another load is open.
import { rnFetchAll, type Row } from '../../data/index.ts'
import { client, keepUnsaved } from '../../page/index.ts'
import { numberIn, tidy } from '../../session/index.ts'
import { page, type Load } from '../state.ts'

/** What the warehouse has noted on a line. Lines with `added_at` were added after the ticket was written, and are pulled separately. */
type WarehouseNotes = Pick<Row<'rn_stock_doc_lines'>, 'note' | 'added_at' | 'pulled_at' | 'pulled_by'>

/** A line of a load, with what the warehouse has noted on it and typed. */
export interface PullLine extends Row<'rn_pull_queue_lines'>, WarehouseNotes {
  pulled_by_name: string | null
  /** The text in the Pulled box. Blank means that nothing was said, 0 that none was pulled. */
  pulled: string
  /** The quantity on file. `qty_received` is the one that was on file when somebody began to type. */
  onFile: number | null
}

/** Typed quantities that are not saved yet, by line, with the quantity that was on file when they were typed. */
const TYPED = new Map<string, Pick<PullLine, 'stock_doc_id' | 'pulled' | 'qty_received'>>()
/** The lines whose typed quantities came back with the page, on loads that were not opened since. */
const BACK = new Set<string>()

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
/** Whether a second person has checked the load, or its goods are on the van already. */
export const isSigned = ({ status, verified_at }: Load): boolean => status === 'posted' || !!verified_at
/** Whether there are typed quantities that would be lost with the page. Those of a load that is signed or gone by now can't be saved any more. */
export const hasUnsavedQtys = (): boolean =>
  [...TYPED.values()].some(
    ({ stock_doc_id, pulled }) =>
      pulled.trim() !== '' && page.QUEUE.some(load => load.id === stock_doc_id && !isSigned(load)),
  )

const unsaved = keepUnsaved(
  () => page.ME?.id ?? null,
  () => (hasUnsavedQtys() ? [...TYPED] : null),
)

/** Whether typed quantities of these lines came back with the page. Answers that once. */
export const areBack = (lines: PullLine[]): boolean =>
  lines.filter(line => BACK.delete(line.id) && isTyped(line)).length > 0

/** A load with blank quantities can't be signed. Answers what to fill in first, or '' if there is nothing. */
export function whyBlank(lines: PullLine[]): string {
  const blank = lines.filter(line => typedQty(line) === null).map(({ bill_no }) => bill_no)
  return blank.length ? `Type what you pulled for ${blank.join(', ')} first — 0 is fine if none of it was there.` : ''
}
/** Whether the line was added after the load ticket was written, and is not marked as pulled yet. */
export const isUnpulledAddition = ({ added_at, pulled_at }: PullLine): boolean => !!added_at && !pulled_at

/** Keeps what is typed on a line, also while another load is open. What is on file needn't be kept. */
export function keepTyped(line: PullLine): void {
  const { id, stock_doc_id, pulled, qty_received } = line
  if (typedQty(line) === firstQty(line)) TYPED.delete(id)
  else TYPED.set(id, { stock_doc_id, pulled, qty_received })
}

/** Drops what was typed on a line that can't be changed any more, or not by this login. */
export function dropTyped(line: PullLine): void {
  TYPED.delete(line.id)
  line.qty_received = line.onFile
  line.pulled = tidy(firstQty(line))
}

/** Drops what was typed on lines that were taken off this load since. `lines`: those that it still has. */
export function dropGone(load: string, lines: PullLine[]): void {
  for (const [id, { stock_doc_id }] of TYPED)
    if (stock_doc_id === load && !lines.some(line => line.id === id)) TYPED.delete(id)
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
  for (const [id, typed] of unsaved.take() ?? []) {
    TYPED.set(id, typed)
    BACK.add(id)
  }
  const names = await readNames(new Set(notesAnswer.data.flatMap(({ pulled_by }) => pulled_by ?? [])))
  const lines = linesAnswer.data.map((line): PullLine => {
    const { note = null, added_at = null, pulled_at = null, pulled_by = null } = notes.get(line.id) ?? {}
    const pulled_by_name = (pulled_by && names.get(pulled_by)) || null
    const read = {
      ...line,
      note,
      added_at,
      pulled_at,
      pulled_by,
      pulled_by_name,
      pulled: '',
      onFile: line.qty_received,
    }
    read.pulled = tidy(firstQty(read))
    // If somebody else has saved another quantity since this one was typed, the next save says so.
    const typed = TYPED.get(line.id)
    if (typed && (typed.pulled.trim() === '' || numberIn(typed.pulled) !== line.qty_received))
      Object.assign(read, typed)
    keepTyped(read)
    return read
  })
  return { lines, unread: linesAnswer.error?.message ?? '', isWhole: !notesAnswer.error }
}
