// What the ledger says is on board, and what a full van carries.
import { isLive, rnFetchAll } from '../../data/index.ts'
import { client, newest } from '../../page/index.ts'
import { byBill, canonOf, keyOf, loadProducts } from '../parts.ts'
import { changed, page, type OnHand } from '../state.ts'

/** Two spellings of one product are one balance. */
function merged(
  rows: { part_no: string | null; on_hand: number | null; last_moved: string | null }[],
): Map<string, OnHand> {
  const hand = new Map<string, OnHand>()
  for (const { part_no, on_hand, last_moved } of rows) {
    const part = part_no ?? ''
    const there = hand.get(keyOf(part))
    if (!there) {
      hand.set(keyOf(part), { part_no: canonOf(part), on_hand: Number(on_hand ?? 0), last_moved })
    } else {
      there.on_hand += Number(on_hand ?? 0)
      if ((last_moved ?? '') > (there.last_moved ?? '')) there.last_moved = last_moved
    }
  }
  return hand
}

const load = newest(
  (place: string) =>
    Promise.all([
      rnFetchAll(
        () =>
          client.from('rn_stock_on_hand').select('location_id, part_no, on_hand, last_moved').eq('location_id', place),
        ['location_id', 'part_no'],
      ),
      rnFetchAll(
        () => client.from('rn_van_par').select('id, part_no, par').eq('location_id', place),
        ['location_id', 'part_no'],
      ),
      loadProducts(),
    ]),
  async ([hand, levels, unknown]) => {
    const failed = [hand, levels].find(answer => !isLive(answer))
    page.UNREAD = failed ? (failed.error?.message ?? 'no signal') : (unknown?.message ?? '')
    if (!hand.error) {
      const all = merged(hand.data)
      page.HAND = [...all.values()].sort(byBill)
      page.VANQTY = new Map([...all].map(([key, { on_hand }]) => [key, on_hand]))
    }
    if (!levels.error) page.PAR = new Map(levels.data.map(level => [keyOf(level.part_no), level]))
    await changed('hand')
    return !page.UNREAD
  },
)

/** Answers why the stock could not be read live; the figures of the last time stay. Sheets that post differences stand on this. */
export async function readHand(): Promise<string | null> {
  if (!page.LOC) return 'This territory has no inventory location on file.'
  await load(page.LOC.id)
  return page.UNREAD || null
}
