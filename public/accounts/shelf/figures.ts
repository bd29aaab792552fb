// The figures of the open account's lines, with its rate and markup as they stand in the settings form, saved or not.
import { controlOf } from '../settings/form.ts'
import { page } from '../state.ts'
import { keyOf, shelf, type Line } from './lines.ts'
import { laborRow, num, priceRow, totalService, type LaborRow, type PriceRow, type Terms } from './pricing.ts'

export function termsNow(): Terms {
  const percent = num(controlOf('f_', 'markup').value)
  return { rate: num(controlOf('f_', 'labor_rate').value), markup: percent === null ? page.DEFAULT_MARKUP : percent / 100 }
}

export interface Figures { price: PriceRow, labor: LaborRow, total: number | null }

export function figuresOf(line: Line, terms = termsNow()): Figures {
  const price = priceRow(line, shelf.COSTS.get(keyOf(line.part_no)) ?? null, terms)
  const labor = laborRow(line, terms)
  return { price, labor, total: totalService(line, price, labor) }
}
