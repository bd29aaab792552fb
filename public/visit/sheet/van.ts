// Says under a part what the van holds of it, by how much the order exceeds that, and whether a special order of it has arrived.
import { tidy } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { isOem, isSpecial, keyOf } from '../catalogue.ts'
import { shortWhen } from '../figures.ts'
import { soldSinceStock } from '../held/jobs.ts'
import { isLocked, isOnOpenPaper, lockedFor, owedOf, paperOf, type Owed } from '../paper/status.ts'
import { arrivedFor, awayFor, whoHandsOver } from '../requests/arrivals.ts'
import { isDriven, page, type Line } from '../state.ts'

/** What the van holds of a part now; undefined if nobody has counted it there. */
function unitsOnVan(part_no: string): number | undefined {
  const onHand = page.AVAIL.get(keyOf(part_no))
  return onHand === undefined ? undefined : onHand - soldSinceStock(keyOf(part_no), page.VISIT?.id ?? null)
}

/** How many units the van lacks to serve these lines, which are all of one part. */
function unitsLacking(lines: Owed[]): number {
  const onHand = lines[0] && unitsOnVan(lines[0].line.part_no)
  return onHand === undefined ? 0 : Math.max(0, lines.reduce((sum, { qty }) => sum + qty, 0) - onHand)
}

/**
 * The units of a part that are still to come from the van: ordered, and on no document. Special orders don't count. Neither does a part on a document
 * that can still change: more of it goes there, too, and the van is checked when that is signed.
 */
const owedFromVan = ({ part_no }: Pick<Line, 'part_no'>): Owed[] =>
  owedOf(
    page.LINES.filter(
      line =>
        (line.ordered ?? 0) > 0 && keyOf(line.part_no) === keyOf(part_no) && !isSpecial(line) && !isOnOpenPaper(line),
    ),
  )

/**
 * How many units the van lacks for a line. Of two lines of one part, the first one gets what the van holds before the second. A part that was never
 * counted on the van is never short.
 */
export function shortBy(line: Line): number {
  const lines = owedFromVan(line)
  const at = lines.findIndex(one => one.line === line)
  return Math.min(lines[at]?.qty ?? 0, unitsLacking(lines.slice(0, at + 1)))
}

/**
 * Whether the van is short of a part by more than the distributor allows. If the allowance could not be read, the database checks it before anybody
 * signs. OEM parts may always be short.
 */
export const isTooShort = (part: Pick<Line, 'part_no'>): boolean =>
  page.ALLOW_SHORT !== null && !isOem(part) && unitsLacking(owedFromVan(part)) > page.ALLOW_SHORT

/** What a rep can do when the van holds more than its stock says. */
export const countHint = (): string =>
  page.MAY_COUNT ? "correct the van's count" : 'ask your distributor to open a count'

/** Says that a special order of the part has arrived, and who brings it, with a button to turn it down. */
function arrivalLine(line: Line): Markup | null {
  // What has arrived of the part and can be billed by this call.
  const billable = arrivedFor(line)
  const arrival = billable ?? awayFor(line)
  if (!arrival) return null
  // If this call has billed the part, too, the other visit's special order is a later one.
  if (arrival.billedElsewhere) return paperOf(line) ? null : html`special order billed on another visit`
  if (arrival.turndown) {
    const state = arrival.turndown.status === 'approved' ? 'closed' : 'waiting for approval in Requests'
    // The rep may have ordered the part all the same. Then it stays on this invoice.
    return html`special order turned down — ${state}${!line.ordered && '; off this invoice'}`
  }
  const qty = tidy(Number(arrival.qty))
  const isFixed = page.READONLY || lockedFor(line)
  // Some of the arrived units may be in the warehouse, and others on the van.
  const inWarehouse = arrival.all.filter(one => !one.invoice_id && !whoHandsOver(one).rep)
  const warehouseUnits = inWarehouse.reduce((sum, one) => sum + Number(one.qty), 0)
  const whereItIs = !billable
    ? 'not on this van yet'
    : inWarehouse.length === arrival.all.length
      ? 'in the warehouse, goes out with the delivery'
      : inWarehouse.length
        ? `${tidy(warehouseUnits)} in the warehouse, ${tidy(Number(arrival.qty) - warehouseUnits)} on the van`
        : !arrival.invoice_id && !whoHandsOver(arrival).driver && isDriven() && isSpecial(line)
          ? 'on the van, goes on your own invoice'
          : 'goes on this invoice'
  return html`<span class="${billable ? 'good' : 'gold'}">special order arrived — ${qty} filled ${shortWhen(arrival.fulfilled_at)}, ${whereItIs}</span>
    ${billable && !line.ordered && !isFixed && html`<button type="button" class="btn sm" data-arrived>Order ${qty}</button> left at 0, it stays waiting for them`}
    ${
      !page.READONLY &&
      !isLocked() &&
      html`<button type="button" class="btn sm" data-turndown
      title="The customer does not want it: off this invoice now, and the order closes once approved">Turn down…</button>`
    }`
}

/** What stands under a part's number: how many the van holds, and whether a special order has arrived. */
export function availLine(line: Line): Markup {
  const arrival = arrivalLine(line)
  if (isSpecial(line))
    return (
      arrival ??
      html`<span class="gold">special order — ${page.REQS_ERROR ? 'could not check whether it has arrived' : 'not on the van'}</span>`
    )
  if (!page.AVAIL.size) return html`${arrival}`
  const onHand = unitsOnVan(line.part_no)
  if (onHand === undefined) return html`<i>not counted</i> ${arrival}`
  const short = shortBy(line)
  return html`van ${tidy(onHand)}${short > 0 && html`<span class="gold"> — short ${tidy(short)}</span>`} ${arrival}`
}
