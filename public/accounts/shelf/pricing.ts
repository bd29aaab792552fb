// What a line of the shelf costs and is sold at. The database prices saved lines with the same arithmetic, for documents and reports: whoever changes
// it here has to change it there, too.
import { numberIn, toCents } from '../../session/index.ts'
import type { Line } from './lines.ts'

/** A figure as it is typed in a box, or as it is stored. */
type Figure = number | string | null | undefined

/** The number in a figure that was typed or is stored; null without one. */
export function num(figure: Figure): number | null {
  if (typeof figure === 'string') return numberIn(figure)
  return Number.isFinite(figure) ? (figure as number) : null
}

/** Dollars as text with two decimals. */
export const inCents = (amount: number): string => toCents(amount).toFixed(2)

/** The account's labor rate and markup. A line of the shelf may have its own. */
export interface Rates {
  /** The labor rate, in dollars per hour. */
  rate: number | null
  /** The markup as a fraction: 0.5 is 50 %. */
  markup: number
}

/** What a line's part costs, and what it is sold at, in dollars. Figures that can't be known are null. */
export interface PriceRow {
  /** What the price list charges for one container or unit. */
  cost: number | null
  /** All that is paid out as incentives for one service: to the advisor, to the technician, and the third share that the screen calls ALT. */
  inc: number | null
  /** Services that one container yields; null for what is sold as a unit. */
  svcPerCont: number | null
  /** The incentive for one container, as calculated from what is paid out for one service. */
  incCalc: number | null
  /** Whether somebody has typed the incentive for the container, in place of the calculated one. */
  incManual: boolean
  /** The incentive for one container that is billed: the typed one, or else the calculated one. */
  incBilled: number | null
  /** How much more incentive is paid out for a container than is billed; negative if it is less. */
  shortfall: number | null
  /** Cost of one service, without incentives. */
  costPerService: number | null
  /** Cost of one service with its incentives. The markup is applied to this. */
  basis: number | null
  /** Cost of one container, with its incentive. */
  costAllIn: number | null
  /** The line's own markup, or else the account's. */
  markupForBasis: number | null
  /** The retail price for one service, calculated with the line's own markup, or else with the account's. */
  computedRetail: number | null
  /** Whether somebody has typed the retail price, in place of the calculated one. */
  retailIsManual: boolean
  /** The retail price for one service that applies: the typed one, or else the calculated one. */
  retail: number | null
  /** The markup that applies. If a retail price was typed, it is the markup that this price amounts to. */
  markup: number | null
}

/** Prices a line. `cost`: what the price list charges for one container; null if that isn't known. */
export function priceRow(line: Line, cost: number | null, rates: Rates): PriceRow {
  const [gallons, quarts] = [num(line.size_gallons) ?? 0, num(line.qts_per_service) ?? 0]
  const shares = [line.advisor_incentive, line.tech_incentive, line.alt_incentive].map(num)
  const inc = shares.every(share => share === null)
    ? null
    : shares.reduce<number>((sum, share) => sum + (share ?? 0), 0)
  const svcPerCont = gallons > 0 && quarts > 0 ? (gallons * 4) / quarts : null
  const incCalc = inc === null ? null : toCents(inc * (svcPerCont ?? 1))
  const typedIncentive = num(line.container_incentive)
  const incBilled = typedIncentive ?? incCalc
  // The part of the billed incentive that falls to one service.
  const incPerSvc = incBilled === null ? inc : incBilled / (svcPerCont ?? 1)
  const [ownMarkup, ownRetail] = [num(line.markup), num(line.retail_price)]
  // The figures that are known even without a cost.
  const incentives = {
    inc,
    svcPerCont,
    incCalc,
    incManual: typedIncentive !== null,
    incBilled,
    shortfall: incBilled === null ? null : toCents((incCalc ?? 0) - incBilled),
    retailIsManual: ownRetail !== null,
  }
  if (cost === null) {
    return {
      ...incentives,
      cost,
      costPerService: null,
      basis: null,
      costAllIn: null,
      markupForBasis: null,
      computedRetail: null,
      retail: null,
      markup: null,
    }
  }
  const costPerService = (cost / Math.max(gallons * 4, 1)) * (quarts > 0 ? quarts : 1)
  const basis = costPerService + (incPerSvc ?? 0)
  const markupForBasis = ownMarkup ?? rates.markup
  const computedRetail = basis * (1 + markupForBasis)
  return {
    ...incentives,
    cost,
    costPerService,
    basis,
    costAllIn: cost + (incBilled ?? 0),
    markupForBasis,
    computedRetail,
    retail: ownRetail ?? computedRetail,
    markup: ownRetail === null ? markupForBasis : basis > 0 ? (ownRetail - basis) / basis : null,
  }
}

/** What the labor for one service costs the customer, in dollars. */
export interface LaborRow {
  /** The hourly rate of the line, or else of the account. */
  rateForTime: number | null
  /** The price of the labor, calculated from the line's time and the hourly rate. */
  computed: number | null
  /** Whether somebody has typed the labor's price. */
  isManual: boolean
  /** The hourly rate that the price amounts to. */
  rateInForce: number | null
  /** The price of the labor that applies: the typed one, or else the calculated one. */
  charge: number | null
}

export function laborRow(line: Line, { rate }: Rates): LaborRow {
  const [time, typed] = [num(line.labor_time), num(line.labor_price)]
  const rateForTime = num(line.labor_rate) ?? rate
  const computed = time === null || rateForTime === null ? null : time * rateForTime
  const rateInForce = typed === null ? rateForTime : time !== null && time > 0 ? typed / time : null
  return { rateForTime, computed, isManual: typed !== null, rateInForce, charge: typed ?? computed }
}

/** What the service costs the customer: the sum of those prices that are known, or null if none is. */
export function totalService(line: Line, { retail }: PriceRow, { charge }: LaborRow): number | null {
  const parts = [retail, num(line.additional_parts), charge]
  return parts.every(part => part === null) ? null : parts.reduce<number>((sum, part) => sum + (part ?? 0), 0)
}

// How figures are written. Columns differ in what they show for 0, and for no figure at all.

/** An amount in dollars; a dash without one, and blank for 0. */
export const pmoney = (figure: number | null): string =>
  figure === null ? '—' : figure === 0 ? '' : `$${inCents(figure)}`
/** A figure as text, but blank for 0: for boxes in which a blank and 0 mean the same. */
export const zed = (figure: Figure): string => (num(figure) === 0 ? '' : String(figure ?? ''))
/** A calculated figure as text, but blank for 0: for boxes that show it in grey or read-only. */
export const fixed = (figure: Figure): string => (num(figure) ? inCents(num(figure)!) : '')
/** A number of services, with two decimals at most. */
export const fmtSvc = (figure: number): string => String(Math.round(figure * 100) / 100)

/** The warning about a typed container incentive that differs from what is paid out; empty without one. */
export function gapWords({ incManual, incBilled, incCalc, shortfall }: PriceRow): string {
  const money = (figure: number | null) => (figure === null ? '—' : inCents(figure))
  if (!incManual || !shortfall) return ''
  return shortfall > 0
    ? `Billing ${money(incBilled)} a unit but paying ${money(incCalc)} — costs you ${money(shortfall)} each`
    : `Billing ${money(incBilled)} a unit and paying ${money(incCalc)} — ${money(-shortfall)} each more than goes out`
}
