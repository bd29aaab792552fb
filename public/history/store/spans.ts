// What left a store's shelf between two counts: added up by call and by month, and compared with the store's repair orders.
import { rnAddDays } from '../../session/index.ts'
import { figure, figureOrNone } from '../rows.ts'

/** The days from `from` to `to`, both included. Dates are text, as in 2026-09-05, and can be compared as they are. */
export interface Days {
  from: string
  to: string
}

/** A row of the database: what became of one part between two counts of it, or since the last count. */
export interface SpanRow {
  /** The day of the call that counted the part again; null for goods that nobody has counted yet. */
  visit_date: string | null
  part_no: string
  description: string | null
  /** The day of the count before; null if there was none. */
  prev_date: string | null
  /** `stocked`: put on the shelf since the last count, and not counted yet. */
  basis: string
  /** How many units sold between the two counts or, if nobody has counted the part again yet, how many were put on the shelf. */
  sold: number | null
  /** How many units were put on the shelf on the call that counted the part again. */
  moved_now: number | null
  services_per_container: number | null
  /** What a customer pays for the goods. This amount and those below it are for one service. */
  retail_parts: number | null
  /** What the goods cost the store, with the incentives that come back to its people. */
  cost_with_incentives: number | null
  /** What a customer pays for other parts, and for labor. */
  additional_parts: number | null
  labor_charge: number | null
  /** How many hours of labor one service takes. */
  labor_time: number | null
  /** What a customer pays for one service, with parts and labor. */
  total_service: number | null
  /** How much of the cost of one service's goods comes back to the store's people. */
  incentive_per_service: number | null
  /** Whether the cost is hidden from this login, with all figures that would give it away. */
  is_withheld?: boolean | null
}

/** What sold of one part between two counts or, since the last count, what was put on the shelf. Amounts of money are for one service. */
export interface Span extends Days {
  part: string
  name: string
  /** The day of the call that counted the part again; null if none has yet. */
  closed: string | null
  /** How many units sold or, if the part wasn't counted again yet, how many were put on the shelf since the last count. */
  sold: number
  /** How many units were put on the shelf on the call that counted the part again. */
  putNow: number
  /** How many services the units that sold are enough for. */
  services: number
  /** What the store charges for the goods, what they cost it, and what it charges for labor; null where that isn't known. */
  retail: number | null
  cost: number | null
  labor: number | null
  /** How many hours of labor a service takes. */
  hours: number
  /**
   * What the store charges its customer for one service, with parts and labor. Null if that would have to be worked out from a cost that this login
   * may not know.
   */
  price: number | null
  /** How much of the cost of one service's goods comes back to the store's people. */
  incentive: number
  /** Whether the cost is hidden from this login, with all figures that would give it away. */
  isWithheld: boolean
}

/** What sold of a part between two of its counts (a span), or the share of that in some days. `weight`: how much of the span counts, from 0 to 1. */
export interface Share {
  span: Span
  weight: number
}

/** The days between one call and the next. Those since the last call are a period of their own. */
export interface Period extends Days {
  /** The day of the call that ended the period; null if it still runs. */
  closed: string | null
  spans: Span[]
}

/** Repair orders that a store has counted in some days. */
export interface Count extends Days {
  orders: number
}

const dayMs = 86_400_000

/** How many days a period has; 0 if it ends before it begins. */
export const daysIn = ({ from, to }: Days): number =>
  Math.max(0, Math.round((Date.parse(to) - Date.parse(from)) / dayMs) + 1)

export const isSame = (one: Days, other: Days): boolean => one.from === other.from && one.to === other.to

/** The days that are in both periods; null if there are none. */
export function overlapOf(one: Days, other: Days): Days | null {
  const from = one.from > other.from ? one.from : other.from
  const to = one.to < other.to ? one.to : other.to
  return from <= to ? { from, to } : null
}

const dayBefore = (date: string): string => rnAddDays(date, -1)
const sum = (figures: number[]): number => figures.reduce((total, figure) => total + figure, 0)

/**
 * Turns the database's rows into spans: what sold of a part between two of its counts. Parts that were counted for the first time, or twice on one
 * day, are left out: there are no days between counts.
 */
export function spansOf(rows: SpanRow[], today: string): Span[] {
  return rows.flatMap(row => {
    const closedOn = row.basis === 'stocked' ? null : row.visit_date
    const to = dayBefore(closedOn ?? today)
    if (!row.prev_date || row.sold === null || to < row.prev_date) return []
    const [retail, labor, additional] = [
      figureOrNone(row.retail_parts),
      figureOrNone(row.labor_charge),
      figure(row.additional_parts),
    ]
    /** How many units sold or, of goods that nobody has counted yet, how many were put on the shelf. */
    const sold = figure(row.sold)
    return {
      part: row.part_no,
      name: row.description ?? '',
      closed: closedOn,
      from: row.prev_date,
      to,
      sold,
      putNow: figure(row.moved_now),
      services: sold * (figure(row.services_per_container) || 1),
      retail,
      cost: figureOrNone(row.cost_with_incentives),
      labor,
      hours: figure(row.labor_time),
      price: figureOrNone(row.total_service) ?? (row.is_withheld ? null : (retail ?? 0) + additional + (labor ?? 0)),
      incentive: figure(row.incentive_per_service),
      isWithheld: !!row.is_withheld,
    }
  })
}

/**
 * The periods between calls, the oldest first and without gaps. If a part was not counted on a call, the time until its next count covers several
 * periods. All that sold of the part in that time counts in the last of them.
 */
export function periodsOf(spans: Span[], today: string): Period[] {
  const spansByDay = new Map<string, Span[]>()
  for (const span of spans) {
    const key = span.closed ?? ''
    spansByDay.set(key, [...(spansByDay.get(key) ?? []), span])
  }
  const openSpans = spansByDay.get('')
  spansByDay.delete('')
  const closed = [...spansByDay.keys()].sort()
  const first = (some: Span[]) => some.map(({ from }) => from).sort()[0]!
  const periods: Period[] = closed.map((date, i) => {
    const own = spansByDay.get(date)!
    return { closed: date, from: closed[i - 1] ?? first(own), to: dayBefore(date), spans: own }
  })
  if (openSpans)
    periods.push({ closed: null, from: closed.at(-1) ?? first(openSpans), to: dayBefore(today), spans: openSpans })
  return periods
}

/**
 * What sold in `days`: every span (the time between two counts of a part) that overlaps with them. `weight`: how much of the span lies in them, such
 * as 0.5 for half of its days.
 */
export function sharesWithin(days: Days, spans: Span[]): Share[] {
  return spans.flatMap(span => {
    const both = overlapOf(span, days)
    return both ? { span, weight: daysIn(both) / daysIn(span) } : []
  })
}

/** All of these spans (each the time between two counts of a part), counted in full. */
export const wholeShares = (spans: Span[]): Share[] => spans.map(span => ({ span, weight: 1 }))

/** The sums of what sold. A sum is null if it would give away a cost that is hidden from this login. */
export interface Tally {
  /** How many units sold, and for how many services they are enough. */
  sold: number
  services: number
  /** For the goods and for labor, `Revenue` is what customers paid, and `Gross` what remains after the goods and the technicians are paid. */
  partsRevenue: number | null
  partsGross: number | null
  laborRevenue: number
  laborGross: number
  /** All that customers paid, also for additional parts. */
  revenue: number | null
  /** What remains after the goods and the technicians are paid. Additional parts don't count here. */
  gross: number | null
  /** What the store paid for the goods, and how much of that came back to its people. */
  purchases: number
  incentives: number
  /** Whether the cost is hidden from this login, or unknown for all parts that sold. */
  isUncosted: boolean
  /** Whether some of the parts that sold have no price. */
  isUnpriced: boolean
  /** Whether some of the goods were put on the shelf after the last count, so that nobody has counted them yet. */
  isStocked: boolean
}

/** Adds up what sold. `laborCost`: what an hour of a technician costs the store. */
export function tally(shares: Share[], laborCost: number): Tally {
  /** Adds up what one service brings or costs, for all services that sold. */
  const add = (figure: (span: Span) => number) =>
    sum(shares.map(({ span, weight }) => figure(span) * span.services * weight))
  const isCostHidden = shares.some(({ span }) => span.isWithheld)
  const isPriceHidden = shares.some(({ span }) => span.isWithheld && span.price === null)
  const partsGross = isCostHidden
    ? null
    : add(({ retail, cost }) => (retail === null || cost === null ? 0 : retail - cost))
  const laborGross = add(({ labor, hours }) => (labor === null ? 0 : labor - hours * laborCost))
  return {
    sold: sum(shares.map(({ span, weight }) => span.sold * weight)),
    services: add(() => 1),
    partsRevenue: isPriceHidden ? null : add(({ retail }) => retail ?? 0),
    partsGross,
    laborRevenue: add(({ labor }) => labor ?? 0),
    laborGross,
    revenue: isPriceHidden ? null : add(({ price }) => price ?? 0),
    gross: partsGross === null ? null : partsGross + laborGross,
    purchases: add(({ cost }) => cost ?? 0),
    incentives: add(({ cost, incentive }) => (cost === null ? 0 : incentive)),
    isUncosted: isCostHidden || (shares.length > 0 && shares.every(({ span }) => span.cost === null)),
    isUnpriced: shares.some(({ span }) => span.sold > 0 && span.retail === null && !span.isWithheld),
    isStocked: shares.some(({ span }) => span.sold > 0 && !span.closed),
  }
}

/** How many services a store sold against its customer-pay repair orders in some days. `days`: how many days these are. */
export interface Penetration {
  days: number
  /** How many of the days are covered by the store's counts of repair orders. `orders` and `services` are those of the covered days alone. */
  countedDays: number
  orders: number | null
  services: number
  /** Whether the store's counts of repair orders cover only some of the days. */
  isPartial: boolean
}

export function penetration(days: Days, counts: Count[], spans: Span[]): Penetration {
  let [countedDays, orders, services] = [0, 0, 0]
  for (const count of counts) {
    const both = overlapOf(count, days)
    if (!both) continue
    countedDays += daysIn(both)
    orders += (count.orders * daysIn(both)) / daysIn(count)
    services += sum(sharesWithin(both, spans).map(({ span, weight }) => span.services * weight))
  }
  const all = daysIn(days)
  return {
    days: all,
    countedDays,
    orders: countedDays ? orders : null,
    services,
    isPartial: countedDays > 0 && countedDays < all,
  }
}

/** Services for each hundred repair orders, as in "30%"; null where the store has counted no repair orders. */
export const rate = ({ services, orders }: Pick<Penetration, 'services' | 'orders'>): string | null =>
  orders ? `${Math.round((services / orders) * 1000) / 10}%` : null

interface Month extends Days {
  /** 0 for January. */
  month: number
  /** Whether no day of the month is over yet. */
  isAhead: boolean
}

const twoDigits = (n: number): string => String(n).padStart(2, '0')

/** The months of this year, the present one up to yesterday. */
export function monthsOf(today: string): Month[] {
  const year = today.slice(0, 4)
  const yesterday = dayBefore(today)
  return Array.from({ length: 12 }, (_, month) => {
    const from = `${year}-${twoDigits(month + 1)}-01`
    const last = dayBefore(month < 11 ? `${year}-${twoDigits(month + 2)}-01` : `${Number(year) + 1}-01-01`)
    const isAhead = from >= today
    return { month, from, to: !isAhead && yesterday < last ? yesterday : last, isAhead }
  })
}
