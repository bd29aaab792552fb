// Works out costs and prices on the open account's shelf, with the labor rate and markup that the settings form shows, saved or not.
import { isUnread } from '../../page/index.ts'
import { boxText, FIELDS, rnPct } from '../settings/fields.ts'
import { controlOf } from '../settings/form.ts'
import { page, settingsOf } from '../state.ts'
import { keyOf, shelf, type Line } from './lines.ts'
import { laborRow, num, priceRow, totalService, type LaborRow, type PriceRow, type Rates } from './pricing.ts'

/** The account's labor rate or markup as the settings form shows it. While that can't be read, such as 60+5, it is the one on file. */
export function rateText(column: 'labor_rate' | 'markup'): string {
  const box = controlOf('f_', column)
  const field = FIELDS.find(one => one.column === column)!
  return isUnread(box) ? boxText(field, settingsOf(page.CURRENT?.id)) : box.value
}

/** The account's labor rate and markup, saved or not. */
export function ratesNow(): Rates {
  const value = rateText('markup')
  const [percent, saved] = [num(value), num(settingsOf(page.CURRENT?.id)?.markup)]
  // The box shows the saved markup rounded. As long as nobody types another one, the saved one is used with all of its decimals, as in the database.
  const markup =
    percent === null ? page.DEFAULT_MARKUP : saved !== null && value === rnPct(saved) ? saved : percent / 100
  return { rate: num(rateText('labor_rate')), markup }
}

/** All that is calculated for one line of the shelf. */
export interface Figures {
  /** Not one amount, but all figures about the part: its cost, incentives, markup and retail price. */
  price: PriceRow
  /** All figures about the labor: its hourly rate, and what it costs the customer. */
  labor: LaborRow
  /** What the service costs the customer in all, in dollars: parts and labor. */
  total: number | null
}

export function figuresOf(line: Line, rates = ratesNow()): Figures {
  const price = priceRow(line, shelf.COSTS.get(keyOf(line.part_no)) ?? null, rates)
  const labor = laborRow(line, rates)
  return { price, labor, total: totalService(line, price, labor) }
}
