// Finds out which of the store's arrived special orders this call's paper can bill: those that the rep or a driver has at hand.
import { grouped } from '../../theme/index.ts'
import { isSpecial, keyOf } from '../catalogue.ts'
import { isBesideOlder, type Special } from '../paper/owed.ts'
import { isDriven, isThrowCall, page, type Arrival, type Line, type Paper } from '../state.ts'

const sumQty = (all: { qty: number }[] = []): number => all.reduce((units, { qty }) => units + Number(qty), 0)

/**
 * Who can hand over a special order that has arrived: the rep if it is on the rep's van, a driver if it is in the warehouse. If the distributor keeps
 * no stock of a warehouse, nobody knows where it is, so either can. The database has the same rule (`private.is_at_hand`).
 */
export function whoHandsOver({ loaded_at, van_id }: Arrival): { rep: boolean; driver: boolean } {
  // A driver brings nothing that is on a load ticket: it goes onto a van first.
  const [isOnVan, isInBuilding] = [van_id === page.STOCK_LOC, isDriven() && !van_id && !loaded_at]
  const byEither = !page.HAS_WAREHOUSE && (isOnVan || isInBuilding)
  return { rep: isOnVan || byEither, driver: isInBuilding || byEither }
}

/**
 * Whether the person who hands over a paper's goods has this special order at hand: a driver if `forDelivery` is true, the rep if it is false, either
 * of them if it is undefined.
 */
function isAtHand(arrival: Arrival, forDelivery?: boolean): boolean {
  const { rep, driver } = whoHandsOver(arrival)
  return forDelivery === undefined ? rep || driver : forDelivery ? driver : rep
}

export const isTurnDownApproved = ({ turndown }: Pick<Arrival, 'turndown'>): boolean => turndown?.status === 'approved'

/** Whether the store has turned the goods down since this call was saved. The saved order still has them, so they come off it. */
export const wasTurnedDownSince = ({ turndown }: Arrival): boolean =>
  !!turndown && Date.parse(turndown.requested_at) > Date.parse(page.VISIT?.heard_until ?? page.VISIT?.updated_at ?? '')

/** Whether this call's paper bills an arrived special order. Documents in `toUpdate` don't count, because they will be updated. */
const isBilled = ({ invoice_id }: Arrival, toUpdate: Paper[] = []): boolean =>
  !!invoice_id && !toUpdate.some(({ id }) => id === invoice_id)

/**
 * Whether this call's paper bills an arrived special order, or can do so now. Once a call is over, it can't: goods that arrive go onto the store's
 * next call, even if the rep has opened the finished one again for a second set of documents.
 */
function isBillable(arrival: Arrival, forDelivery?: boolean, toUpdate?: Paper[]): boolean {
  if (isBilled(arrival, toUpdate)) return true
  const isOver = !arrival.invoice_id && (page.READONLY || page.PAPER.some(doc => isBesideOlder(doc, page.PAPER)))
  return !isOver && !isTurnDownApproved(arrival) && isAtHand(arrival, forDelivery)
}

/** For each part, one entry that stands for its arrived special orders: `all` are those that it stands for, and `qty` is their units together. */
const byPart = (arrived: Arrival[]): Map<string, Arrival & { all: Arrival[] }> =>
  new Map(
    [...grouped(arrived, ({ part_no }) => keyOf(part_no))].map(([key, all]) => {
      // The entry stands for the special orders that are still to be billed. If there are none, it stands for those on this call's paper or, if there
      // are none of these either, for those that the store has turned down.
      const wanted = all.filter(({ turndown }) => !turndown)
      const shown = [wanted.filter(({ invoice_id }) => !invoice_id), wanted, all].find(some => some.length)!
      return [key, { ...shown[0]!, qty: sumQty(shown), all: shown }]
    }),
  )

/** The arrived special orders that this call's paper can bill, by part. Those that were handed over already are left out. */
export const arrivals = (forDelivery?: boolean) =>
  byPart(page.ARRIVED.filter(one => isBillable(one, forDelivery) && !one.isHanded))

/** What has arrived of a part and can be billed by this call; null if nothing has. */
export const arrivedFor = ({ part_no }: Pick<Line, 'part_no'>) => arrivals().get(keyOf(part_no)) ?? null

/** What has arrived of a part, but can't be billed by this call, because it is on another van for instance. */
export const awayFor = ({ part_no }: Pick<Line, 'part_no'>) =>
  byPart(page.ARRIVED.filter(one => !isBillable(one))).get(keyOf(part_no)) ?? null

/**
 * Whether a line orders a part that no van carries. On a throw-away account no line does, because only goods that are in stock already are written
 * off.
 */
const ordersSpecial = (line: Pick<Line, 'part_no' | 'ordered'>): boolean =>
  (line.ordered ?? 0) > 0 && isSpecial(line) && !isThrowCall()

/** Whether a line orders a part that no van carries, and of which nothing has arrived that this paper can bill. The paper leaves such a line off. */
export const isAwaited = (line: Pick<Line, 'part_no' | 'ordered'>, forDelivery?: boolean): boolean =>
  ordersSpecial(line) && !arrivals(forDelivery).has(keyOf(line.part_no))

/** For each ordered part that no van carries: how many units have arrived, and how many are still to come (`Special`). */
export function specialsOf(
  lines: Pick<Line, 'part_no' | 'ordered'>[],
  forDelivery?: boolean,
  toUpdate?: Paper[],
  arrived = page.ARRIVED,
): Map<string, Special> {
  const billable = arrived.filter(one => isBillable(one, forDelivery, toUpdate))
  // Once a turn-down is approved, the goods don't count as on their way: if the rep orders the part again, it is requested again. On a finished call
  // nothing is ordered again.
  const closed = page.READONLY ? [] : arrived.filter(isTurnDownApproved)
  const ids = new Set([...billable, ...closed].map(({ id }) => id))
  // What was requested, or has arrived where this paper can't bill it, by the special order's id.
  const coming = new Map([...page.ASKED, ...arrived].filter(({ id }) => !ids.has(id)).map(one => [one.id, one]))
  const isAway = (one: Arrival) => isBilled(one, toUpdate) && !isAtHand(one, forDelivery)
  // Answers a function that takes a part's key, and tells how many units of the part are in `all`.
  const counterOf = (all: { part_no: string; qty: number }[]) => {
    const parts = grouped(all, ({ part_no }) => keyOf(part_no))
    return (key: string) => sumQty(parts.get(key))
  }
  // Goods that the store is about to turn down are used last: a rep who orders the part all the same gets them if there is nothing else.
  const isLast = (one: Arrival) => !!one.turndown && !isBilled(one, toUpdate)
  const unitsHere = counterOf(billable.filter(one => !isAway(one) && !isLast(one)))
  const unitsLast = counterOf(billable.filter(isLast))
  const unitsAway = counterOf(billable.filter(isAway))
  const unitsAsked = counterOf([...coming.values()])
  return new Map(
    lines.filter(ordersSpecial).map(({ part_no }) => {
      const key = keyOf(part_no)
      return [key, { here: unitsHere(key), away: unitsAway(key), asked: unitsAsked(key), last: unitsLast(key) }]
    }),
  )
}
