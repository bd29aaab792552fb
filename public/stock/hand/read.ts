// Reads what is on board according to the stock ledger, and the stock levels, which say what a full van carries.
import { isLive, rnFetchAll, type Row } from '../../data/index.ts'
import { client, newest } from '../../page/index.ts'
import { byBill, canonOf, keyOf, loadProducts } from '../parts.ts'
import { changed, page, type OnHand } from '../state.ts'

/** What the ledger holds of a part under one spelling of its number. */
export type Balance = Pick<Row<'rn_stock_on_hand'>, 'part_no' | 'on_hand' | 'last_moved'>

/** Adds up what the ledger holds of a product under several spellings. */
function byProduct(rows: Balance[]): Map<string, OnHand> {
  const hand = new Map<string, OnHand>()
  for (const { part_no, on_hand, last_moved } of rows) {
    const [part, qty] = [part_no ?? '', Number(on_hand ?? 0)]
    const there = hand.get(keyOf(part))
    if (!there) {
      hand.set(keyOf(part), { part_no: canonOf(part), on_hand: qty, last_moved, seen: { [part]: qty } })
    } else {
      there.on_hand += qty
      there.seen[part] = qty
      if ((last_moved ?? '') > (there.last_moved ?? '')) there.last_moved = last_moved
    }
  }
  return hand
}

const readBalances = (place: string) =>
  rnFetchAll(
    () => client.from('rn_stock_on_hand').select('location_id, part_no, on_hand, last_moved').eq('location_id', place),
    ['location_id', 'part_no'],
  )

const readLevels = (place: string) =>
  rnFetchAll(
    () => client.from('rn_van_par').select('id, part_no, par').eq('location_id', place),
    ['location_id', 'part_no'],
  )

/** Reads the stock and its levels. `said`: the stock as the answer to a save has told it. Then it isn't read again. */
const load = newest(
  (place: string, said?: Balance[]) =>
    Promise.all([
      said ? { data: said, error: null, statusText: '' } : readBalances(place),
      said ? null : readLevels(place),
      loadProducts(),
    ]),
  async ([hand, levels, catalogueError]) => {
    // The first answer that didn't come from the server: an error, or the device's copy.
    const failed = [hand, levels].find(answer => answer && !isLive(answer))
    page.UNREAD = failed ? (failed.error?.message ?? 'no signal') : (catalogueError?.message ?? '')
    if (!hand.error) {
      const all = byProduct(hand.data)
      page.HAND = [...all.values()].sort(byBill)
      page.VANQTY = new Map([...all].map(([key, { on_hand }]) => [key, on_hand]))
    }
    if (levels && !levels.error) page.PAR = new Map(levels.data.map(level => [keyOf(level.part_no), level]))
    if (levels && isLive(levels)) await changed('levels')
    await changed('hand')
    return !page.UNREAD
  },
)

/**
 * Reads the stock. Answers null, or why it could not be read from the server: then the old figures stay on the screen, but no count may start from
 * them.
 */
export async function readHand(): Promise<string | null> {
  if (!page.LOC) return 'This territory has no inventory location on file.'
  await load(page.LOC.id)
  return page.UNREAD || null
}

/** Called when a stock level was just saved. If the stock is being read, it is read once more, because the answer may have the old level. */
export const outdateHand = (): void => load.outdate()

/** Reads the stock as soon as there is signal again. */
export const readHandLater = (): void => load.later(page.LOC!.id)

/** Shows the stock as it came with the answer to a save, such as a posted count. */
export const showHand = (hand: Balance[]): Promise<void> => load(page.LOC!.id, hand)

/** Reads how many parts of the van were counted since the distributor has called for a count. */
export async function readCounted(): Promise<void> {
  if (!page.LOC || !page.COUNT_OPEN) return
  const counts = client.from('rn_stock_moves').select('part_no').eq('location_id', page.LOC.id).eq('reason', 'count')
  const { data } = await counts.gt('occurred_at', page.COUNT_OPEN.opened_at)
  page.COUNTED = new Set(data?.map(({ part_no }) => keyOf(part_no))).size
}
