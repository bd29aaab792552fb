// Writes the sheet into the ledger: a document, and a movement for each part that it changes. The ids are made here and go with every
// press, so that an answer that was lost moves nothing twice.
import { isLive, rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { exactly } from '../figures.ts'
import { keyOf, prodOf } from '../parts.ts'
import { page, type CountRow } from '../state.ts'

export interface Entry {
  kind: 'count' | 'receipt'
  notes: string
  reason: 'count' | 'purchase'
  /** What a row changes. */
  due: (row: CountRow) => number
  /** What its movement tells besides. */
  about?: (row: CountRow, moved: number) => { counted: number | null; expected: number }
}

interface Paper {
  id: string
  /** By part, and by how much of it had moved before. */
  moves: Map<string, string>
  /** A press has begun to write it. */
  isBegun: boolean
  /** Something is to move with it: without that it tells of a count that never was. */
  isDue: boolean
}

const fresh = (): Paper => ({ id: crypto.randomUUID(), moves: new Map(), isBegun: false, isDue: false })
let paper = fresh()

const docs = () => client.from('rn_stock_docs')
/** A document that has moved something stays. */
const takeBack = () => docs().delete().eq('id', paper.id).select('id')

export const inWords = ({ status, error }: { status: number; error: { message: string } | null }): string =>
  status ? error!.message : `${error!.message}. Press again when you are back in signal: nothing is written twice.`

/** Answers why the ledger does not have all of it yet. */
export async function enter(entry: Entry): Promise<string | null> {
  const { id: location_id, distributor_id } = page.LOC!
  const again = paper.isBegun
  if (again) {
    // The figures may be others by now, and the document says how many they are.
    const gone = await takeBack()
    if (gone.error) return inWords(gone)
  }
  Object.assign(paper, { isBegun: true, isDue: page.ROWS.some(row => entry.due(row) !== 0) })
  const made = await docs().insert({
    id: paper.id,
    distributor_id,
    location_id,
    kind: entry.kind,
    status: 'posted',
    created_by: page.ME!.id,
    posted_at: new Date().toISOString(),
    notes: entry.notes,
  })
  if (made.error && made.error.code !== '23505') return inWords(made)
  const why = await move(entry, again)
  if (!why) paper = fresh()
  return why
}

async function move(entry: Entry, again: boolean): Promise<string | null> {
  const { id: location_id, distributor_id } = page.LOC!
  const { id: stock_doc_id, moves } = paper
  const moved = new Map<string, number>()
  if (again) {
    const there = await rnFetchAll(() =>
      client.from('rn_stock_moves').select('part_no, qty').eq('stock_doc_id', stock_doc_id),
    )
    if (!isLive(there)) return there.error?.message ?? 'no signal'
    for (const { part_no, qty } of there.data) moved.set(keyOf(part_no), (moved.get(keyOf(part_no)) ?? 0) + Number(qty))
  }
  const missing = page.ROWS.flatMap(row => {
    const key = keyOf(row.part_no)
    const before = moved.get(key) ?? 0
    const qty = exactly(entry.due(row) - before)
    if (!qty) return []
    const mark = `${key} ${before}`
    if (!moves.has(mark)) moves.set(mark, crypto.randomUUID())
    return [
      {
        id: moves.get(mark)!,
        distributor_id,
        location_id,
        product_id: prodOf(row.part_no)?.id ?? null,
        part_no: row.part_no,
        qty,
        reason: entry.reason,
        stock_doc_id,
        created_by: page.ME!.id!,
        ...entry.about?.(row, before),
      },
    ]
  })
  if (!missing.length) return null
  const written = await client
    .from('rn_stock_moves')
    .upsert(missing, { onConflict: 'id', ignoreDuplicates: true })
    .select('id')
  if (written.error) {
    // A document that moves nothing would tell of a count that never was.
    if (written.status) await takeBack()
    return inWords(written)
  }
  // Fewer than were sent: an earlier press has landed only now.
  return written.data.length < missing.length ? move(entry, true) : null
}

/** Somebody left the sheet before it was known whether it had been posted. Answers what became of it; none of it can land any more. */
export async function lookForEarlier(): Promise<{ words: string } | { why: string }> {
  if (!paper.isBegun) return { words: '' }
  const gone = paper.isDue ? await takeBack() : null
  const there = await docs().select('notes').eq('id', paper.id).maybeSingle()
  const failed = gone?.error ?? there.error
  if (failed) return { why: failed.message }
  paper = fresh()
  return { words: there.data ? `The one before went through after all: ${there.data.notes}.` : '' }
}
