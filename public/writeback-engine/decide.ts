// Which calls a card still lacks, and where they go.
import type { WorkBook } from './book.ts'
import { colMap, type KeyOf } from './columns.ts'
import { keyOnCard, type Call } from './calls.ts'
import type { Grid } from './grid.ts'
import { isoToSerial } from './places.ts'
import { fillsOf, newColumns, plan, type NewColumn, type Plan, type Visit } from './plan.ts'

export interface Rules {
  /** A call this many days after one on the card is taken for the same, dated differently; 0 takes none for that. */
  near: number
  canon?: KeyOf | null
}

export interface Decision extends Plan {
  held: { v: Visit; beside: Call }[]
  /** Columns that waited for a part and get one. */
  added: NewColumn[]
  /** No column waits any more. */
  isFull: boolean
}

export function decide(
  { Sheets }: WorkBook,
  grid: Grid,
  visits: Visit[],
  isNeeded: (reference: string) => boolean,
  { near, canon }: Rules,
): Decision {
  const held = visits.flatMap(v => {
    const beside = keyOnCard(grid.existing, v) ? undefined : callNear(v, grid.calls, near)
    return beside ? [{ v, beside }] : []
  })
  const going = visits.filter(v => !held.some(each => each.v === v))
  const taken = newColumns(going, grid, colMap(grid.headers, canon), canon)
  const cols = colMap([...grid.headers, ...taken.map(({ col, name }) => ({ col, part: name }))], canon)
  const made = plan({ cols, existing: grid.existing, free: grid.free }, going)
  const fills = fillsOf(made, grid, cols, Sheets['Runsheet']!, isNeeded)
  const used = new Set([...made.adds, ...fills].flatMap(({ cells }) => cells.map(({ col }) => col)))
  const added = taken.filter(({ col }) => used.has(col))
  return { ...made, fills, held, added, isFull: taken.length === grid.slots.length }
}

/** The call on the card that this one probably is: the same, or written down some days before. */
const callNear = (v: Visit, calls: Call[], near: number): Call | undefined =>
  calls.find(({ iso, mayBe }) => {
    const days = isoToSerial(v.visit_date) - isoToSerial(iso)
    return near > 0 && (mayBe ? mayBe(v) : days >= 0 && days <= near)
  })
