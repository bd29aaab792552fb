// Posts the count sheet to the stock ledger, in one request. Its id stays the same until there is an answer, so that stock is not moved twice when
// Post is pressed again after a lost answer.
import { whyNot } from '../../data/index.ts'
import { client, unanswered } from '../../page/index.ts'
import { numberIn } from '../../session/index.ts'
import { assign } from '../../theme/index.ts'
import { readCounted, showHand, type Balance } from '../hand/read.ts'
import { billOf, keyOf } from '../parts.ts'
import { page, type CountMode } from '../state.ts'
import { withSign } from './modes.ts'

/** The backend's answer to a posting. A `status` of 0 means that nothing answered. */
interface Answer {
  status: number
  error: { message: string } | null
  data: unknown
}

/** The name under which `unanswered` keeps the id of a posting until there is an answer. */
const actName = (mode: CountMode) => [mode, page.LOC!.id, page.ME!.id].join(' ')

/** The id under which a sheet for this use was posted, as long as there is no answer; else null. */
export const unansweredId = (mode: CountMode): string | null => unanswered.id(actName(mode))
/** Notes that a sheet for this use was posted under this id, and that the page may not have heard of the answer. */
export const noteUnanswered = (mode: CountMode, id: string): void => unanswered.note(actName(mode), id)

/** Posts the count sheet with this request. Answers what the database has answered, or, as text, why the sheet is not posted. */
export async function post<Said>(request: (id: string) => PromiseLike<Answer>): Promise<Said | string> {
  const answer = await unanswered.send(actName(page.COUNT_MODE), request)
  return answer.error ? whyNot('Failed', answer.error.message) : (answer.data as Said)
}

/** The database's answer to a count. */
interface CountAnswer {
  /** Parts whose stock has changed since the sheet was opened, and by how much: then nothing was posted. Null if the count is posted. */
  moved: { part_no: string; by: number }[] | null
  /** The stock of the counted van or warehouse, as it is now. */
  hand: Balance[]
}

/** Makes what the stock ledger holds now the expected quantities on the count sheet. */
export function updateExpected(): void {
  const hand = new Map(page.HAND.map(one => [keyOf(one.part_no), one]))
  for (const row of page.ROWS) {
    const { on_hand = 0, seen = {} } = hand.get(keyOf(row.part_no)) ?? {}
    assign(row, { expected: on_hand, seen })
  }
}

/** Posts a count. Answers null, or why it is not posted. */
export async function enterCount(): Promise<string | null> {
  const rows = page.ROWS.map(({ part_no, counted, seen }) => ({ part_no, counted: numberIn(counted), seen }))
  const said = await post<CountAnswer>(id =>
    client.rpc('rn_count_post', { p_id: id, p_location: page.LOC!.id, p_lines: rows }),
  )
  if (typeof said === 'string') return said
  if (!said.moved) await readCounted()
  await showHand(said.hand)
  if (!said.moved) return null
  updateExpected()
  const parts = said.moved.map(({ part_no, by }) => `${billOf(part_no)} ${withSign(by)}`).join(', ')
  return `Not posted yet — stock has moved since this sheet was opened: ${parts}. Check those counts, then post again.`
}

/** The database's answer when goods from the supplier are posted. */
interface ReceiptAnswer {
  /** The posted quantities, by part. They may be those of an earlier press, which got no answer. */
  received: Record<string, number>
  /** The stock of the van or warehouse that has received the goods, as it is now. */
  hand: Balance[]
}

/** Posts goods that the supplier has brought. Answers the posted quantities by part, or, as text, why nothing was posted. */
export async function enterReceipt(
  lines: { part_no: string; qty: number }[],
): Promise<ReceiptAnswer['received'] | string> {
  const said = await post<ReceiptAnswer>(id =>
    client.rpc('rn_receipt_post', { p_id: id, p_location: page.LOC!.id, p_lines: lines }),
  )
  if (typeof said === 'string') return said
  await showHand(said.hand)
  return said.received
}

/**
 * Finds out what became of an earlier sheet for the same use (`mode`), if the person had left it before its posting was answered. `words`: that it
 * was posted, or ''. `why`: the error, if the page can't find out.
 */
export async function lookForEarlier(mode: CountMode): Promise<{ words: string } | { why: string }> {
  const id = unanswered.id(actName(mode))
  const { data, error } = id
    ? await client.from('rn_stock_docs').select('notes').eq('id', id).maybeSingle()
    : { data: null, error: null }
  if (error) return { why: error.message }
  if (data) unanswered.answered(actName(mode))
  return { words: data ? `Your earlier try went through after all: ${data.notes}.` : '' }
}
