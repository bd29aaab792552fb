// What a call still owes: what it orders, less what its paper bills and what was requested as special orders. Goods that come back are counted apart.
// The database computes it in the same way (`private.owed`) and has the last word. This works without signal, too.
import { toThousandth } from '../../session/index.ts'

/** What a line orders. `part`: the part's key (`keyOf`). */
export interface Ordered {
  part: string
  /** Negative for goods that come back. */
  ordered: number
}

/** The units of a part that no van carries, for the paper that is being made. */
export interface Special {
  /** Units that have arrived, and that the paper being made bills or can bill. */
  here: number
  /** Units that other paper of the call bills, because somebody else hands them over: a driver, if the rep's own invoice is being made. */
  away: number
  /**
   * Units that were requested, and haven't arrived or lie where the paper being made can't bill them. Infinitely many once the distributor has
   * declined the request, so that the part isn't requested again.
   */
  asked: number
  /** Units that have arrived, but that the store is about to turn down. */
  last: number
}

/** The kind of a document, and whether it repeats an older one. */
export interface DocKind {
  /** `product` for an invoice, `oem` for an OEM slip, `credit` for a credit memo. */
  kind: string
  /** Set if a throw-away account writes off machines (`equipment`) or promotional goods (`promo`): each kind has an invoice of its own. */
  product_kind?: string | null
  /** The rep has chosen to make this document beside an older one for the same goods. */
  again?: boolean
}

export const isSameKind = (a: DocKind, b: DocKind): boolean =>
  a.kind === b.kind && (a.product_kind ?? 'product') === (b.product_kind ?? 'product')

/**
 * Whether a document was made beside an older one for the same goods, and the older one still stands. The newer one then doesn't count as billing
 * them. `all`: the documents that aren't void, oldest first.
 */
export const isBesideOlder = <Doc extends DocKind>(doc: Doc, all: Doc[]): boolean =>
  !!doc.again && all.slice(0, all.indexOf(doc)).some(older => isSameKind(older, doc))

/** Names a part with its direction, because goods that come back are counted apart. */
const directionKey = (part: string, qty: number): string => `${qty < 0 ? 'back' : 'out'} ${part}`

/** For each line, how many units are still to be billed, and how many to be requested as special orders. */
export function owed(
  lines: Ordered[],
  billed: { part: string; qty: number }[],
  specials = new Map<string, Special>(),
): { bill: number; ask: number }[] {
  // How many units are on paper, by their part and whether they go out or come back.
  const onPaper = new Map<string, number>()
  for (const { part, qty } of billed) {
    const key = directionKey(part, qty)
    onPaper.set(key, (onPaper.get(key) ?? 0) + Math.abs(qty))
  }
  // How many units the lines before the current one order, by their part and whether they go out or come back.
  const counted = new Map<string, number>()
  // The units of a part are numbered through all of its lines: this line has those after `from`, up to `to`.
  return lines.map(({ part, ordered }) => {
    const key = directionKey(part, ordered)
    const from = counted.get(key) ?? 0
    const to = from + Math.abs(ordered)
    counted.set(key, to)
    // Of all units that are ordered of the part, the first `done` are on paper.
    const done = onPaper.get(key) ?? 0
    const special = ordered > 0 ? specials.get(part) : undefined
    // Units on other paper than the one being made, because somebody else hands them over (`away`).
    const brought = Math.min(done, special?.away ?? 0)
    // Of all units that are ordered of the part, the first `done` are on paper, and the next ones, up to `ready`, can be billed now.
    const ready = special ? Math.max(done, special.here + brought) : Infinity
    // The part's ordered units after the first `ready`, up to `served`, were requested, or go out with other paper (`away`).
    const served = special ? ready + special.asked + special.away - brought : Infinity
    // The part's ordered units after the first `served`, up to `all`, are goods that the store is about to turn down. Those after `all` have still to
    // be requested.
    const all = served + (special?.last ?? 0)
    const overlap = (start: number, end: number) => Math.max(0, Math.min(to, end) - Math.max(from, start))
    return {
      bill: toThousandth(Math.sign(ordered) * (overlap(done, ready) + overlap(served, all))),
      ask: toThousandth(overlap(all, Infinity)),
    }
  })
}
