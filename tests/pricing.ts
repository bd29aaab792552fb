// Lines of a shelf and what each comes to, in cents. The accounts page, the database and the printed sheet are held to this one table.

/** The store's own labor rate and markup. */
export const terms = { labor_rate: 120, markup: 0.67 }

/** What a line holds; what it leaves out is null. */
export interface Holds {
  size_gallons?: number
  qts_per_service?: number
  advisor_incentive?: number
  tech_incentive?: number
  alt_incentive?: number
  container_incentive?: number
  markup?: number
  retail_price?: number
  additional_parts?: number
  labor_time?: number
  labor_rate?: number
  labor_price?: number
}

/**
 * In this order: what a container costs; what a service costs with its incentives; the incentive for a container, and its cost with that; what a
 * service's parts sell for; its labor; all of it.
 */
interface Comes {
  cost: number | null
  basis: number | null
  incentive: number | null
  unit: number | null
  retail: number | null
  labor: number | null
  total: number | null
}

type Case = [name: string, listed: number | null, holds: Holds, comes: Comes]

const drum: Holds = {
  size_gallons: 16,
  qts_per_service: 2,
  advisor_incentive: 2.5,
  tech_incentive: 2.5,
  labor_time: 0.5,
  additional_parts: 3,
}
const paid: Holds = { advisor_incentive: 5, labor_time: 0.5, additional_parts: 3 }

export const cases: Case[] = [
  ['DRUM', 640, drum, { cost: 640, basis: 25, incentive: 160, unit: 800, retail: 41.75, labor: 60, total: 104.75 }],
  [
    'INCENTIVE',
    640,
    { ...drum, container_incentive: 150 },
    { cost: 640, basis: 24.69, incentive: 150, unit: 790, retail: 41.23, labor: 60, total: 104.23 },
  ],
  [
    'INCENTIVE-0',
    640,
    { ...drum, container_incentive: 0 },
    { cost: 640, basis: 20, incentive: 0, unit: 640, retail: 33.4, labor: 60, total: 96.4 },
  ],
  [
    'RETAIL',
    640,
    { ...drum, retail_price: 50 },
    { cost: 640, basis: 25, incentive: 160, unit: 800, retail: 50, labor: 60, total: 113 },
  ],
  [
    'RETAIL-0',
    640,
    { ...drum, retail_price: 0 },
    { cost: 640, basis: 25, incentive: 160, unit: 800, retail: 0, labor: 60, total: 63 },
  ],
  [
    'MARKUP',
    640,
    { ...drum, markup: 0.675 },
    { cost: 640, basis: 25, incentive: 160, unit: 800, retail: 41.88, labor: 60, total: 104.88 },
  ],
  [
    'MARKUP-0',
    640,
    { ...drum, markup: 0 },
    { cost: 640, basis: 25, incentive: 160, unit: 800, retail: 25, labor: 60, total: 88 },
  ],
  [
    'RATE',
    640,
    { ...drum, labor_rate: 99.99 },
    { cost: 640, basis: 25, incentive: 160, unit: 800, retail: 41.75, labor: 50, total: 94.75 },
  ],
  [
    'RATE-0',
    640,
    { ...drum, labor_rate: 0 },
    { cost: 640, basis: 25, incentive: 160, unit: 800, retail: 41.75, labor: 0, total: 44.75 },
  ],
  [
    'LABOR',
    640,
    { ...drum, labor_price: 45 },
    { cost: 640, basis: 25, incentive: 160, unit: 800, retail: 41.75, labor: 45, total: 89.75 },
  ],
  [
    'LABOR-0',
    640,
    { ...drum, labor_price: 0 },
    { cost: 640, basis: 25, incentive: 160, unit: 800, retail: 41.75, labor: 0, total: 44.75 },
  ],
  // The container holds one quart, and a service takes four of them.
  [
    'QUART',
    25.25,
    { size_gallons: 0.25, qts_per_service: 4, advisor_incentive: 5 },
    { cost: 25.25, basis: 106, incentive: 1.25, unit: 26.5, retail: 177.02, labor: null, total: 177.02 },
  ],
  [
    'PINT',
    10,
    { size_gallons: 0.125, qts_per_service: 1, advisor_incentive: 5 },
    { cost: 10, basis: 15, incentive: 2.5, unit: 12.5, retail: 25.05, labor: null, total: 25.05 },
  ],
  [
    'UNIT',
    25.25,
    {},
    { cost: 25.25, basis: 25.25, incentive: null, unit: 25.25, retail: 42.17, labor: null, total: 42.17 },
  ],
  [
    'PAYS-0',
    20,
    { advisor_incentive: 0, tech_incentive: 0, alt_incentive: 0 },
    { cost: 20, basis: 20, incentive: 0, unit: 20, retail: 33.4, labor: null, total: 33.4 },
  ],
  ['FREE', 0, { retail_price: 5 }, { cost: 0, basis: 0, incentive: null, unit: 0, retail: 5, labor: null, total: 5 }],
  // The container is enough for five sixths of a service, so its incentive ends on half a cent.
  [
    'HALF',
    12,
    { size_gallons: 1.25, qts_per_service: 6, advisor_incentive: 5.01 },
    { cost: 12, basis: 19.42, incentive: 4.18, unit: 16.18, retail: 32.42, labor: null, total: 32.42 },
  ],
  // Without a price on the list, a retail price that somebody has typed doesn't count.
  [
    'UNLISTED',
    null,
    { ...paid, retail_price: 99 },
    { cost: null, basis: null, incentive: 5, unit: null, retail: null, labor: 60, total: 63 },
  ],
  ['BARE', null, {}, { cost: null, basis: null, incentive: null, unit: null, retail: null, labor: null, total: null }],
]
