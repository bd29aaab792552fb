// Puts special orders that have arrived onto the call's order, and takes those off that the store has turned down.
import { inDoubt } from '../../data/index.ts'
import { rnCanonRow, toThousandth } from '../../session/index.ts'
import { assign, grouped } from '../../theme/index.ts'
import { isSpecial, keyOf } from '../catalogue.ts'
import { offShelfLine, suggestedOrder } from '../lines.ts'
import { isLocked, owedOf } from '../paper/status.ts'
import { page, type Arrival, type Line } from '../state.ts'
import { arrivals } from './arrivals.ts'

/**
 * Puts arrived special orders onto the order, if nothing of the part is ordered yet. A saved 0 stays, because the rep has decided so. To be called
 * before `markSheetSaved`, or the sheet would seem to have unsaved changes.
 */
export function arrivedFill(): void {
  if (page.READONLY || isLocked()) return
  for (const [key, { part_no, description, qty, turndown }] of arrivals()) {
    const line = page.LINES.find(one => keyOf(one.part_no) === key)
    if (turndown || (line && line.ordered !== null)) continue
    const filled = { ordered: Number(qty), arrivedFill: Number(qty) }
    if (line) {
      assign(line, filled)
      continue
    }
    const product = rnCanonRow(part_no)
    const label = description ?? product?.description ?? null
    page.LINES.push({
      ...offShelfLine(product?.part_no ?? part_no, product?.id ?? null, label, page.LINES.length),
      ...filled,
      edited: true,
    })
  }
}

const unitsOf = (all: { qty: number }[]): number => all.reduce((sum, { qty }) => sum + Number(qty), 0)

/**
 * Takes turned-down goods (`gone`) off the call's order, except units that the store gets from other arrived goods, or that a document bills. If vans
 * carry the part, it comes off only if exactly the turned-down units are ordered, and the shelf needs none. `order` writes a line's new quantity.
 */
export function takeOffOrder(
  gone: Arrival[],
  order = (line: Line, ordered: number): void =>
    void assign(line, isSpecial(line) ? { ordered, edited: true } : { ordered: ordered || null, edited: false }),
): void {
  // The call's lines as the server has them.
  const saved = (page.VISIT?.known?.rows ?? []) as Partial<Line>[]
  // `orders`: the turned-down special orders of one part.
  for (const [key, orders] of grouped(gone, ({ part_no }) => keyOf(part_no))) {
    const lines = page.LINES.filter(line => keyOf(line.part_no) === key && line.ordered! > 0)
    for (const line of lines) line.arrivedFill = 0
    const ordered = lines.reduce((sum, line) => sum + line.ordered!, 0)
    // How many units of the part have still to come off the order.
    let toTakeOff =
      lines.some(isSpecial) || (ordered === unitsOf(orders) && !lines.some(suggestedOrder)) ? unitsOf(orders) : 0
    // What the call owes is computed as though the turn-down were approved already.
    const arrived = page.ARRIVED.map(one =>
      orders.some(({ id }) => id === one.id) ? { ...one, turndown: { ...one.turndown!, status: 'approved' } } : one,
    )
    // The documents that bill the turned-down goods. `owedOf` leaves them out, so what they bill can come off the order, too.
    const toUpdate = page.PAPER.filter(({ id }) => orders.some(({ invoice_id }) => invoice_id === id))
    const unbilled = owedOf(lines, toUpdate, undefined, arrived)
    for (const { line, qty, isToRequest } of unbilled) {
      const off = isToRequest === isSpecial(line) ? Math.min(toTakeOff, qty) : 0
      toTakeOff -= off
      if (!off) continue
      order(line, toThousandth(line.ordered! - off))
      // The server still has the old quantity, which counts without the turned-down goods. If the rep types it again, it has to be saved anew to
      // count with them.
      for (const row of saved) if (row.id === line.id) row.ordered = inDoubt(row.ordered, line.ordered)
    }
  }
}

/**
 * Takes back what `arrivedFill` has put on the order, if the store has turned the goods down since, or another call has billed them: the order is what
 * the shelf lacks again. What the rep has typed or saved stays, and so does everything while the special orders can't be read. Answers the lines that
 * have changed.
 */
function takeBackFilled(): Line[] {
  if (page.REQS_ERROR) return []
  const wanted = new Set(page.ARRIVED.filter(({ turndown }) => !turndown).map(({ part_no }) => keyOf(part_no)))
  const filled = page.LINES.filter(
    line => line.arrivedFill && line.ordered === line.arrivedFill && !wanted.has(keyOf(line.part_no)),
  )
  for (const line of filled) assign(line, { ordered: suggestedOrder(line), arrivedFill: 0, edited: false })
  return filled
}

/** Takes goods off the order that the store has turned down (`gone`), and what the page had filled in for goods that are gone. */
export function takeOffUnwanted(gone: Arrival[]): void {
  const filled = takeBackFilled()
  takeOffOrder(gone.filter(({ part_no }) => !filled.some(line => keyOf(line.part_no) === keyOf(part_no))))
}
