// The section "Not on this grid": asks what becomes of lines of a commission report for whose service the grid has no column.
import { tell } from '../../../page/index.ts'
import { money, tidy } from '../../../session/index.ts'
import { html, type Markup } from '../../../theme/index.ts'
import { accountWith, page, type Product } from '../../state.ts'
import { insertColumn, showColumn } from '../columns/columns.ts'
import { noteNewValues } from '../draft.ts'
import { oemBrand } from '../makers.ts'
import { redraw, spiff, type UnplacedLine } from '../state.ts'
import { question } from './answer.ts'
import { addCount, addPay, shelfRate } from './place.ts'

const productOf = ({ product_id }: UnplacedLine): Product | undefined =>
  page.PRODUCTS.find(({ id }) => id === product_id)

/**
 * What a new column would pay for one service with the line's product. Null where there can't be such a column: the product or its rate is unknown,
 * or the product has a column already, which is hidden.
 */
function newColumnRate(line: UnplacedLine): number | null {
  const product = productOf(line)
  const isHidden = spiff.COLUMNS.some(
    ({ staff_group, product_id }) => staff_group === line.group && product_id === line.product_id,
  )
  return (product && !isHidden && (shelfRate(line.group, product) ?? line.rate)) || null
}

function lineRow(line: UnplacedLine, i: number): Markup {
  const { person, group, part_no, name, qty, amount, brand, choice } = line
  const rate = newColumnRate(line)
  return html`<tr>
    <td>${person.name || '(unnamed)'}<small>${group}</small></td>
    <td>${part_no} ${name}</td>
    <td class="n">${tidy(qty)}</td>
    <td class="n">${money(amount)} ${brand}</td>
    <td class="below">${question({
      id: `spLine_${i}`,
      label: `What to do with ${name} of ${person.name}`,
      rowMark: html` data-unplaced="${i}"`,
      choice,
      options: [
        ['', '— choose —'],
        ...(rate !== null && rate > 0 ? [['col', `Add a column for it at ${money(rate)}`] as const] : []),
        ['pay', `Pay the report’s ${money(amount)}`],
        ['leave', 'Leave it out'],
      ],
    })}</td>
  </tr>`
}

export const unplacedSection = (): Markup | false =>
  spiff.DMS_UNPLACED.length > 0 &&
  html`<fieldset class="report">
    <h3>Not on this grid</h3>
    <p class="sub">The report pays these and this grid has no column for them. Add a column and the count goes in it; or pay the report’s own figure; or leave it out.</p>
    <div class="scroll"><table class="stacks" data-nosort>
      <thead><tr><th>Who</th><th>Part</th><th class="n">Qty</th><th class="n">Report</th><th class="below">What to do</th></tr></thead>
      <tbody>${spiff.DMS_UNPLACED.map(lineRow)}</tbody>
    </table></div>
  </fieldset>`

/** The id of each new column, so that sending it again makes none twice. */
const newColumnIds = new WeakMap<UnplacedLine, string>()

/** Adds a column for a line's product. All lines of the group for that product go into it, whoever they are for. */
async function placeInColumn(line: UnplacedLine): Promise<void> {
  const account = accountWith(spiff.FOR)
  const product = productOf(line)
  const rate = newColumnRate(line)
  if (!account || !product || rate === null) return
  const id = newColumnIds.get(line) ?? crypto.randomUUID()
  newColumnIds.set(line, id)
  const { group, product_id } = line
  const values = { id, staff_group: group, rate, payout_type: oemBrand(product.oem), product_id }
  const { column, why } = await insertColumn(account, values)
  // Another account shows by now. The new column shows when its own account is read again.
  if (spiff.FOR !== account.id) return
  if (!column) {
    // The column was added meanwhile for another line with the same product, and this line's count went into it, too.
    if (!spiff.DMS_UNPLACED.includes(line)) return
    await redraw('card')
    return tell('spiffMsg', why)
  }
  showColumn(column)
  const isFor = (other: UnplacedLine) => other.group === group && other.product_id === product_id
  for (const { person, qty } of spiff.DMS_UNPLACED.filter(isFor)) addCount(person, column, qty)
  spiff.DMS_UNPLACED = spiff.DMS_UNPLACED.filter(other => !isFor(other))
  await noteNewValues()
}

/**
 * Does what was chosen for a line: `col` adds a column for it, `pay` pays the commission report's amount as a sum, and `leave` leaves the line out.
 */
export async function applyAnswer(line: UnplacedLine): Promise<void> {
  const { choice } = line
  if (choice === 'col') return placeInColumn(line)
  if (choice === 'pay') {
    const { person, group, amount, brand } = line
    addPay(person, group, { spiff: brand ? 0 : amount, oem: brand ? amount : 0, brand })
  }
  if (!choice) return
  spiff.DMS_UNPLACED = spiff.DMS_UNPLACED.filter(other => other !== line)
  await noteNewValues()
}
