// What the page knows of the one store it shows: what left its shelf, what that is priced at, and its repair orders.
import type { Count, Span, Tally } from './spans.ts'

/** A figure that the store has changed: who did it, when, and the rep's figure that stood there before (`from`). */
export interface Edit {
  name: string | null
  at: string
  from: number | null
}

/** A line of the shelf. Where the store has set no figure of its own (null), the one that applies is in a field beside it. */
export interface Line {
  part_no: string
  description: string | null
  service_label: string | null
  /** False for parts that the store uses up itself. */
  in_revenue: boolean | null
  /** What a container of the part costs the store, without incentives. */
  container_cost: number | null
  /** What the goods for one service cost the store, with the incentives that come back to its people. */
  cost_with_incentives: number | null
  /** How much of the cost of one service's goods comes back to the store's people. */
  incentive_per_service: number | null
  /** What one service pays the store's people, as the price list shows it under “Advisor”, “Tech” and “ALT”. */
  advisor_incentive: number | null
  tech_incentive: number | null
  alt_incentive: number | null
  /** For a container of the part: how much money comes back to the store's people, and what the container costs with that included. */
  incentive_per_container: number | null
  container_cost_with_incentives: number | null
  /** What a customer pays for the goods of one service: the store's own figure, and the one that applies. */
  retail_price: number | null
  retail_parts: number | null
  /** The markup on the goods' cost that applies: 0.4 is 40%. */
  markup_in_force: number | null
  /** What a customer pays for other parts that one service takes. */
  additional_parts: number | null
  /** What an hour of labor costs a customer: the store's own figure, and the one that applies. */
  labor_rate_line: number | null
  labor_rate_in_force: number | null
  /** How many hours of labor one service takes. */
  labor_time: number | null
  /** What the labor of one service costs a customer: the store's own figure, and the one that applies. */
  labor_price: number | null
  labor_charge: number | null
  /** What one service costs a customer in all. */
  total_service: number | null
  /** The figures that the store has changed, by their names, such as `labor_rate`. */
  shop_edits: Record<string, Edit | undefined> | null
  /** What an hour of a technician costs the store; the same on every line. */
  shop_labor_cost: number | null
}

/** The figures that the report can show, one at a time. */
export type Figure = 'revenue' | 'gross' | 'services' | 'laborRevenue' | 'purchases' | 'incentives'

export const store = {
  /** What sold of each part between two counts; null until it was read. */
  SPANS: null as Span[] | null,
  /** The store's counts of repair orders, the oldest first. */
  COUNTS: [] as Count[],
  /** The prices of the shelf; null until they were read. The report is also drawn without them. */
  LINES: null as Line[] | null,
  /** Why the prices of the shelf could not be read when they were last asked for; null if they were read. */
  unread: null as string | null,
  /** Whether each column of the report is the time between two calls, or a month. */
  by: 'visit' as 'visit' | 'month',
  /** What the cells of the report show. */
  figure: 'revenue' satisfies keyof Tally as Figure,
  /** The product whose own figures show in place of the report. */
  part: null as string | null,
  /** What the card below the charts shows: the products that the store says it sold, or its price list. */
  face: 'products' as 'products' | 'pricing',
}

/** What an hour of a technician costs, in dollars, if the store hasn't said so. */
export const usualLaborCost = 35
/** What the store says that an hour of a technician costs it; null if it hasn't said so. */
export const ownLaborCost = (): number | null => store.LINES?.[0]?.shop_labor_cost ?? null
/** What an hour of a technician costs the store: its own figure, or the usual one. */
export const laborCost = (): number => ownLaborCost() ?? usualLaborCost

export const lineOf = (part: string): Line | undefined => store.LINES?.find(({ part_no }) => part_no === part)

const normalized = (part: string): string => part.trim().toUpperCase()

/** What sold, without the parts that don't count as revenue. */
export function soldSpans(): Span[] {
  const leftOut = new Set(
    (store.LINES ?? []).filter(line => line.in_revenue === false).map(line => normalized(line.part_no)),
  )
  return (store.SPANS ?? []).filter(({ part }) => !leftOut.has(normalized(part)))
}
