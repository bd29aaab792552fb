// Special orders that have arrived for the store: once they are at hand they are ordinary product, and go on its next invoice.
import { grouped } from '../../theme/index.ts'
import { isSpecial, keyOf } from '../catalogue.ts'
import { isAgain, type Special } from '../paper/owed.ts'
import { isDriven, isThrowCall, page, type Arrival, type Line, type Paper } from '../state.ts'

const sum = (all: { qty: number }[] = []): number => all.reduce((units, { qty }) => units + Number(qty), 0)

/**
 * Who hands it over: the rep what lies on his van, a driver what lies in the building. Without a warehouse nobody knows where it lies, and either
 * will do. The database has the same rule (`private.is_at_hand`).
 */
export function handsOf({ loaded_at, van_id }: Arrival): { rep: boolean; driver: boolean } {
  // What is on a load ticket goes to a van first.
  const [isOnVan, isInBuilding] = [van_id === page.STOCK_LOC, isDriven() && !van_id && !loaded_at]
  const byEither = !page.HAS_WAREHOUSE && (isOnVan || isInBuilding)
  return { rep: isOnVan || byEither, driver: isInBuilding || byEither }
}

/** With whoever makes this paper; without `forDelivery` with either. */
function liesWith(arrival: Arrival, forDelivery?: boolean): boolean {
  const { rep, driver } = handsOf(arrival)
  return forDelivery === undefined ? rep || driver : forDelivery ? driver : rep
}

export const isClosed = ({ turndown }: Pick<Arrival, 'turndown'>): boolean => turndown?.status === 'approved'

/** Turned down since this call was saved: its saved order still counts these goods in, so they come off it. */
export const isOff = ({ turndown }: Arrival): boolean =>
  !!turndown && Date.parse(turndown.requested_at) > Date.parse(page.VISIT?.heard_until ?? page.VISIT?.updated_at ?? '')

/** On this call's paper, but for what is written `anew`. */
const isBilled = ({ invoice_id }: Arrival, anew: Paper[] = []): boolean =>
  !!invoice_id && !anew.some(({ id }) => id === invoice_id)

/**
 * On this call's paper, or to be billed on it by whoever has it.
 * After a call is over an arrival goes with the next one, also where a second set of paper opens it again.
 */
function isHere(arrival: Arrival, forDelivery?: boolean, anew?: Paper[]): boolean {
  if (isBilled(arrival, anew)) return true
  const isOver = !arrival.invoice_id && (page.READONLY || page.PAPER.some(doc => isAgain(doc, page.PAPER)))
  return !isOver && !isClosed(arrival) && liesWith(arrival, forDelivery)
}

/** By part, those of one part together. */
const byPart = (arrived: Arrival[]): Map<string, Arrival & { all: Arrival[] }> =>
  new Map(
    [...grouped(arrived, ({ part_no }) => keyOf(part_no))].map(([key, all]) => {
      // What is still to be billed comes before what is on this call's paper, or was turned down.
      const wanted = all.filter(({ turndown }) => !turndown)
      const shown = [wanted.filter(({ invoice_id }) => !invoice_id), wanted, all].find(some => some.length)!
      return [key, { ...shown[0]!, qty: sum(shown), all: shown }]
    }),
  )

export const arrivals = (forDelivery?: boolean) =>
  byPart(page.ARRIVED.filter(one => isHere(one, forDelivery) && !one.isHanded))

export const arrivedFor = ({ part_no }: Pick<Line, 'part_no'>) => arrivals().get(keyOf(part_no)) ?? null

/** It has arrived, and lies where no paper of this call gets it from. */
export const awayFor = ({ part_no }: Pick<Line, 'part_no'>) =>
  byPart(page.ARRIVED.filter(one => !isHere(one))).get(keyOf(part_no)) ?? null

/** What is thrown away has been here. */
const isAsked = (line: Pick<Line, 'part_no' | 'ordered'>): boolean =>
  (line.ordered ?? 0) > 0 && isSpecial(line) && !isThrowCall()

/** Ordered from the distributor and not at hand: that is a request, and never goes on paper. */
export const isAwaited = (line: Pick<Line, 'part_no' | 'ordered'>, forDelivery?: boolean): boolean =>
  isAsked(line) && !arrivals(forDelivery).has(keyOf(line.part_no))

/** Of the parts that no van carries, what is here and what is on its way. */
export function specialsOf(
  lines: Pick<Line, 'part_no' | 'ordered'>[],
  forDelivery?: boolean,
  anew?: Paper[],
  arrived = page.ARRIVED,
): Map<string, Special> {
  const known = arrived.filter(one => isHere(one, forDelivery, anew))
  // Whoever orders anew what is closed asks for it. A finished call orders nothing anew.
  const closed = page.READONLY ? [] : arrived.filter(isClosed)
  const ids = new Set([...known, ...closed].map(({ id }) => id))
  const coming = new Map([...page.ASKED, ...arrived].filter(({ id }) => !ids.has(id)).map(one => [one.id, one]))
  const isAway = (one: Arrival) => isBilled(one, anew) && !liesWith(one, forDelivery)
  const unitsOf = (all: { part_no: string; qty: number }[]) => {
    const parts = grouped(all, ({ part_no }) => keyOf(part_no))
    return (key: string) => sum(parts.get(key))
  }
  // Whoever orders all the same what is about to be turned down gets it where nothing else does.
  const isLast = (one: Arrival) => !!one.turndown && !isBilled(one, anew)
  const here = unitsOf(known.filter(one => !isAway(one) && !isLast(one)))
  const last = unitsOf(known.filter(isLast))
  const away = unitsOf(known.filter(isAway))
  const asked = unitsOf([...coming.values()])
  return new Map(
    lines.filter(isAsked).map(({ part_no }) => {
      const key = keyOf(part_no)
      return [key, { here: here(key), away: away(key), asked: asked(key), last: last(key) }]
    }),
  )
}
