// What a call still owes: what it orders less what its paper bills, never below nothing. The database reckons the same way (`private.owed`) and has
// the last word; this holds without signal, too.
import { exactly } from '../../session/index.ts'

export interface Ordered {
  part: string
  /** Below nothing it comes back. */
  ordered: number
}

/**
 * Of a part that no van carries: how many are here for this call, how many its paper has that lie with others, who bring the rest of them, and how
 * many more are on their way; without end where that was declined. `last`: how many are here that their store is about to turn down.
 */
export interface Special {
  here: number
  away: number
  asked: number
  last: number
}

export interface Bill {
  kind: string
  product_kind?: string | null
  /** Made a second time by consent. */
  again?: boolean
}

export const isSameKind = (a: Bill, b: Bill): boolean =>
  a.kind === b.kind && (a.product_kind ?? 'product') === (b.product_kind ?? 'product')

/** While older paper of its kind stands, what was made a second time doesn't count. `all`: what is not void, oldest first. */
export const isAgain = <Doc extends Bill>(doc: Doc, all: Doc[]): boolean =>
  !!doc.again && all.slice(0, all.indexOf(doc)).some(older => isSameKind(older, doc))

const keyOf = (part: string, qty: number): string => `${qty < 0 ? 'back' : 'out'} ${part}`

/** Of each line how many are to be billed, and how many to be asked for. */
export function owed(
  lines: Ordered[],
  billed: { part: string; qty: number }[],
  specials = new Map<string, Special>(),
): { bill: number; ask: number }[] {
  const onPaper = new Map<string, number>()
  for (const { part, qty } of billed) {
    const key = keyOf(part, qty)
    onPaper.set(key, (onPaper.get(key) ?? 0) + Math.abs(qty))
  }
  const counted = new Map<string, number>()
  return lines.map(({ part, ordered }) => {
    const key = keyOf(part, ordered)
    const from = counted.get(key) ?? 0
    const to = from + Math.abs(ordered)
    counted.set(key, to)
    const done = onPaper.get(key) ?? 0
    const special = ordered > 0 ? specials.get(part) : undefined
    const brought = Math.min(done, special?.away ?? 0)
    const ready = special ? Math.max(done, special.here + brought) : Infinity
    const served = special ? ready + special.asked + special.away - brought : Infinity
    const all = served + (special?.last ?? 0)
    const between = (start: number, end: number) => Math.max(0, Math.min(to, end) - Math.max(from, start))
    return {
      bill: exactly(Math.sign(ordered) * (between(done, ready) + between(served, all))),
      ask: exactly(between(all, Infinity)),
    }
  })
}
