// What the warehouse has to buy: what every territory lacks and every approved special order, less what it holds for nobody.
import { exactly, RN_CANON_ROWS, rnCanonRow, rnKeyOf, tidy, type Pasted } from '../session/index.ts'
import type { Week } from './weeks.ts'

/** What the calls of a territory need of a part up to some day, and what its van has. */
export interface Demand {
  part_no: string
  description: string | null
  committed: number
  forecast: number
  on_hand: number
  case_qty: number | null
}

export interface Special {
  id: string
  product_id: string | null
  part_no: string
  description: string | null
  qty: number
  status: string
  account_name: string | null
  needed_by: string | null
}

export interface OrderLine {
  key: string
  part_no: string
  description: string
  /** Units a case, where anybody knows. */
  cq: number | null
  oem: boolean
  /** Where it is going: a week and a territory, with the units. */
  terr: Map<string, number>
  /** What each week adds. */
  wk: [number, number, number]
  /** What all three come to. That is less than their sum where a call moves. */
  horizon: number
  /** Approved ones alone; the list beside it has those that wait for approval, too, and those that have arrived. */
  special: number
  /** On the shelf for special orders that are still to ride. */
  aside: number
  specials: Special[]
  /** On the warehouse's shelf; null where nobody has ever counted it. */
  wh: number | null
  need: number
  suggested: number
  /** Somebody has decided on the quantity. */
  own: boolean
  /** The quantity as its box has it; blank is nothing. */
  order: string
}

export interface Asked {
  /** Each territory with its demand through the first, the second and the third week. */
  territories: { name: string; windows: Demand[][] }[]
  specials: Special[]
  /** By the parts' keys. */
  shelf: Map<string, number>
  /** All of it could be read. */
  isWhole: boolean
}

export const ordered = ({ order }: Pick<OrderLine, 'order'>): number => Math.max(0, Number(order) || 0)

/** The supplier sells whole cases. Where nobody knows the size, the quantity stays as it is. */
export function casesUp(qty: number, caseQty: number | null): number {
  const size = qty > 0 && caseQty && caseQty >= 2 ? caseQty : 1
  return Math.ceil(qty / size) * size
}

/** The van covers the open orders first, and only what is left of it the calls ahead. */
function lacking({ committed, forecast, on_hand }: Demand): number {
  const have = Math.max(0, on_hand)
  return Math.max(0, committed - have) + Math.max(0, forecast - Math.max(0, have - committed))
}

/** The catalogue's own spelling, where the order knows its product. */
export const partOf = ({ product_id, part_no }: Special): string =>
  RN_CANON_ROWS?.find(({ id }) => id === product_id)?.part_no ?? part_no

const byPart = new Intl.Collator('en', { numeric: true })

/** The lines of the order. A quantity that somebody has typed stays as long as anybody waits for the part, or nobody can say. */
export function orderLines(
  { territories, specials, shelf, isWhole }: Asked,
  weeks: Week[],
  typed: OrderLine[],
): OrderLine[] {
  const lines = new Map<string, OrderLine>()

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
      wh: shelf.get(key) ?? null,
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
    const needs = windows.map(rows => new Map(rows.map(row => [row.part_no, lacking(row)])))
    for (const { part_no, description, case_qty } of windows[2]!) {
      const [first, second, third] = needs.map(need => need.get(part_no) ?? 0) as [number, number, number]
      if (!third) continue
      const line = lineOf(part_no, description, case_qty)
      line.horizon += third
      for (const [i, units] of [first, second - first, third - second].entries()) {
        if (exactly(units) <= 0) continue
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

  const mine = new Map(typed.map(line => [rnKeyOf(line.part_no), line.order]))
  for (const line of lines.values()) {
    // Where nobody has counted, nothing tells that it is missing.
    const free = line.wh === null ? 0 : Math.max(0, line.wh) - line.aside
    line.need = exactly(Math.max(0, line.horizon + line.special - free))
    line.suggested = casesUp(line.need, line.cq)
    line.own = mine.has(line.key)
    line.order = mine.get(line.key) ?? String(line.suggested)
  }
  return [...lines.values()]
    .filter(({ need, own }) => need > 0 || own)
    .sort((a, b) => byPart.compare(a.part_no, b.part_no))
}

/** Of the quantity, to the hundredth. */
export const casesIn = (qty: number, size: number): number => Number((qty / size).toFixed(2))

/** For a spreadsheet, or an e-mail to the supplier. A part number without its zeros would be another part's. */
export function orderRows(lines: OrderLine[]): Pasted[][] {
  const rows = lines.map(line => {
    const qty = ordered(line)
    return [line.part_no, line.description, tidy(qty), line.cq ? casesIn(qty, line.cq) : '']
  })
  return [['Part', 'Description', 'Order', 'Cases'], ...rows].map(row =>
    row.map((cell, column) => ({ text: String(cell), isText: column < 2 })),
  )
}
