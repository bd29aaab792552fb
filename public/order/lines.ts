// Computes what the warehouse has to buy: what every territory lacks, and every approved special order, less the stock that isn't set aside for
// anybody.
import {
  numberIn,
  RN_CANON_ROWS,
  rnCanonRow,
  rnKeyOf,
  tidy,
  toThousandth,
  type ClipboardCell,
} from '../session/index.ts'
import type { Week } from './weeks.ts'

/** What a territory needs of a part up to some day. */
export interface Demand {
  part_no: string
  description: string | null
  /** Units that open calls have ordered, and that are still to be handed over. */
  committed: number
  /** Units that the planned calls will probably order. */
  forecast: number
  /** Units on the territory's van. */
  on_hand: number
  /** The units in a case; null where that isn't known. */
  case_qty: number | null
}

/** A part that no van carries, ordered for one store. */
export interface SpecialOrder {
  id: string
  product_id: string | null
  part_no: string
  description: string | null
  qty: number
  /** `requested` until it is approved, then `approved`, and `fulfilled` once the warehouse has set the goods aside. */
  status: string
  account_name: string | null
  needed_by: string | null
}

/** A part on the stock order, for all territories together. */
export interface OrderLine {
  /** The part's key (`rnKeyOf`), which is the same for every spelling of its number. */
  key: string
  part_no: string
  description: string
  /** The units in a case; null where that isn't known. */
  cq: number | null
  /** The manufacturer bills the part, not the distributor. */
  oem: boolean
  /** How many units each territory needs in each week, by the week's label and the territory's name: "Wk 09/23 · 101", for instance. */
  terr: Map<string, number>
  /** How many units each of the next three weeks adds to the need. */
  wk: [number, number, number]
  /**
   * What the territories lack until the end of the next three weeks. The weeks in `wk` may add up to more: if a territory lacks less at the end of a
   * week than before it, that week counts as 0.
   */
  horizon: number
  /** The units of approved special orders that are still to be bought. */
  special: number
  /** The units in the warehouse that are set aside for special orders, until a load takes them. */
  aside: number
  /** The part's special orders that wait for approval, that are still to be bought, or whose goods are set aside in the warehouse. */
  specials: SpecialOrder[]
  /** The units in the warehouse; null where nobody has ever counted them. */
  wh: number | null
  /** How many units have to be bought. */
  need: number
  /** How many units have to be bought, rounded up to whole cases. */
  suggested: number
  /** Somebody has typed the quantity. */
  own: boolean
  /** The quantity as the text in its box. Blank counts as 0. */
  order: string
}

/** What the order is computed from. */
export interface OrderInputs {
  /** Each territory with three lists of what it needs: until the end of the first, the second and the third of the weeks ahead. */
  territories: { name: string; windows: Demand[][] }[]
  /** Special orders that wait for approval, that are still to be bought, or whose goods are set aside in the warehouse. */
  specials: SpecialOrder[]
  /** What the warehouse holds of each part, by the part's key (`rnKeyOf`). */
  warehouseStock: Map<string, number>
  /** Whether the territories' needs, the special orders and the warehouse's stock could all be read. */
  isWhole: boolean
}

/** How many units of a line are ordered: the text in its box as a number. */
export const ordered = ({ order }: Pick<OrderLine, 'order'>): number => Math.max(0, numberIn(order) ?? 0)

/** Rounds up to whole cases, because the supplier sells no others. Where nobody knows how many units are in a case, rounds up to whole units. */
export function casesUp(qty: number, caseQty: number | null): number {
  const size = qty > 0 && caseQty && caseQty >= 2 ? caseQty : 1
  return Math.ceil(qty / size) * size
}

/** What a territory lacks of a part. Its van serves the open orders first, and the calls ahead with what is left. */
function lacking({ committed, forecast, on_hand }: Demand): number {
  const have = Math.max(0, on_hand)
  return Math.max(0, committed - have) + Math.max(0, forecast - Math.max(0, have - committed))
}

/** The part number as the catalogue spells it, if the special order names its product. */
export const partOf = ({ product_id, part_no }: SpecialOrder): string =>
  RN_CANON_ROWS?.find(({ id }) => id === product_id)?.part_no ?? part_no

/** Sorts part numbers as people do: P9 comes before P10. */
const byPart = new Intl.Collator('en', { numeric: true })

/** The lines of the order. A typed quantity stays as long as somebody needs the part, or not everything could be read. */
export function orderLines(
  { territories, specials, warehouseStock, isWhole }: OrderInputs,
  weeks: Week[],
  typed: OrderLine[],
): OrderLine[] {
  // The order's lines, by the part's key (`rnKeyOf`).
  const lines = new Map<string, OrderLine>()

  /** Answers the part's line, and makes one if there is none yet. */
  function lineOf(part: string, description: string | null, case_qty: number | null = null): OrderLine {
    const [key, product] = [rnKeyOf(part), rnCanonRow(part)]
    const line = lines.get(key) ?? {
      key,
      part_no: product?.part_no ?? part,
      description: product?.description ?? '',
      cq: Number(product?.case_qty) || null,
      oem: !!product?.oem?.trim(),
      terr: new Map(),
      wk: [0, 0, 0],
      horizon: 0,
      special: 0,
      aside: 0,
      specials: [],
      wh: warehouseStock.get(key) ?? null,
      need: 0,
      suggested: 0,
      own: false,
      order: '',
    }
    line.description ||= description ?? ''
    line.cq ??= case_qty
    lines.set(key, line)
    return line
  }

  for (const { name, windows } of territories) {
    // What the territory lacks of each part, by its number: until the end of the first, the second and the third week.
    const needs = windows.map(rows => new Map(rows.map(row => [row.part_no, lacking(row)])))
    for (const { part_no, description, case_qty } of windows[2]!) {
      const [first, second, third] = needs.map(need => need.get(part_no) ?? 0) as [number, number, number]
      if (!third) continue
      const line = lineOf(part_no, description, case_qty)
      line.horizon += third
      for (const [i, units] of [first, second - first, third - second].entries()) {
        if (toThousandth(units) <= 0) continue
        line.wk[i]! += units
        line.terr.set(`${weeks[i]!.label} · ${name}`, units)
      }
    }
  }
  for (const special of specials) {
    const line = lineOf(partOf(special), special.description)
    line.specials.push(special)
    if (special.status === 'approved') line.special += special.qty
    if (special.status === 'fulfilled') line.aside += special.qty
  }
  if (!isWhole) for (const { part_no, description, cq } of typed) lineOf(part_no, description, cq)

  // The quantities that somebody has typed, as text, by the part's key.
  const typedOrders = new Map(typed.map(line => [rnKeyOf(line.part_no), line.order]))
  for (const line of lines.values()) {
    // If more units are set aside than the warehouse holds, `unclaimed` is negative, and the missing ones are bought, too. Where nobody has counted a
    // part, nobody knows that any are missing.
    const unclaimed = line.wh === null ? 0 : Math.max(0, line.wh) - line.aside
    line.need = toThousandth(Math.max(0, line.horizon + line.special - unclaimed))
    line.suggested = casesUp(line.need, line.cq)
    line.own = typedOrders.has(line.key)
    line.order = typedOrders.get(line.key) ?? String(line.suggested)
  }
  return [...lines.values()]
    .filter(({ need, own }) => need > 0 || own)
    .sort((a, b) => byPart.compare(a.part_no, b.part_no))
}

/** How many cases a quantity makes, to the hundredth. */
export const casesIn = (qty: number, size: number): number => Number((qty / size).toFixed(2))

/**
 * The order for a spreadsheet, or for an e-mail to the supplier. Part numbers are marked as text, because a spreadsheet would drop their leading
 * zeros.
 */
export function orderRows(lines: OrderLine[]): ClipboardCell[][] {
  const rows = lines.map(line => {
    const qty = ordered(line)
    return [line.part_no, line.description, tidy(qty), line.cq ? casesIn(qty, line.cq) : '']
  })
  return [['Part', 'Description', 'Order', 'Cases'], ...rows].map(row =>
    row.map((cell, column) => ({ text: String(cell), isText: column < 2 })),
  )
}
