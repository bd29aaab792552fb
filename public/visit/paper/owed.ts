// What a call still owes: what it orders less what its paper bills, never below nothing. The database reckons the same way (`private.owed`) and has
// the last word; this holds without signal, too.
export interface Ordered {
  part: string
  /** Below nothing it comes back. */
  ordered: number
  /** No van carries it and none has arrived: it is asked for, not billed. */
  isAwaited: boolean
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

/** Of each line how many are left. `asked`: by part, what the distributor has been asked for; without end where that was declined. */
export function owed(
  lines: Ordered[],
  billed: { part: string; qty: number }[],
  asked = new Map<string, number>(),
): number[] {
  const settled = new Map<string, number>()
  const settle = (key: string, qty: number) => settled.set(key, (settled.get(key) ?? 0) + qty)
  for (const { part, qty } of billed) settle(keyOf(part, qty), Math.abs(qty))
  for (const part of new Set(lines.filter(({ isAwaited }) => isAwaited).map(line => line.part)))
    settle(keyOf(part, 1), asked.get(part) ?? 0)
  return lines.map(({ part, ordered }) => {
    const key = keyOf(part, ordered)
    const done = Math.min(Math.abs(ordered), settled.get(key) ?? 0)
    settle(key, -done)
    return ordered - Math.sign(ordered) * done
  })
}
