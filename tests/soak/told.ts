// What a rep typed on the visit page, and what the page said of it. Each figure is written once in a whole day, so it is known wherever it turns up.
import type { TestBackend } from '../backend/kit.ts'

/**
 * `typed`: on a sheet, or left behind as a draft. `saved`: the rep was told so. `gone`: thrown away or written over, and never to come back.
 * `either`: nobody was told; it may stand or not.
 */
type Fate = 'typed' | 'saved' | 'gone' | 'either'

export interface Entry {
  text: string
  store: string
  box: string
  fate: Fate
  why: string
  /** The call on which it was saved. */
  visit: string | null
  /** Who saved it last. */
  tab: string
  /** On how many sheets it stood unsaved. */
  copies: number
}

/** Where something stands: on which call, in which box. A stock level belongs to the store. */
export interface Place {
  visit: string
  box: string
  held: boolean
}

export type Standing = Map<string, Place[]>

interface Kept {
  id: string
  notes?: string | null
  rows: { part_no: string; counted?: number | null; ordered?: number | null; lost_qty?: number | null }[]
  pars: { part_no: string; par?: number | null }[]
}

/** Columns of a line whose boxes a rep types into. */
const boxOf = (part: string, column: string) => `${part} ${column}`

function add(all: Standing, { id, notes, rows, pars }: Kept, held: boolean): void {
  const put = (figure: string | number | null | undefined, box: string) => {
    if (figure === null || figure === undefined) return
    all.set(String(figure), [...(all.get(String(figure)) ?? []), { visit: id, box, held }])
  }
  for (const note of notes?.split('\n') ?? []) put(note.trim(), 'notes')
  for (const { part_no, counted, ordered, lost_qty } of rows) {
    put(counted, boxOf(part_no, 'count'))
    put(ordered, boxOf(part_no, 'order'))
    put(lost_qty, boxOf(part_no, 'lost'))
  }
  for (const { part_no, par } of pars) put(par, boxOf(part_no, 'par'))
}

/** Everything that is on file for a distributor. */
export async function onFile(backend: TestBackend, distributor: string): Promise<Standing> {
  const calls = await backend.sql<Kept & { id: string }>(
    `select v.id, v.notes, '[]'::json as pars, coalesce((select json_agg(
    json_build_object('part_no', part_no, 'counted', counted, 'ordered', ordered, 'lost_qty', lost_qty)) from rn_visit_lines l where l.visit_id = v.id), '[]') as rows
    from rn_visits v where distributor_id = $1`,
    [distributor],
  )
  const shelves = await backend.sql<Kept & { id: string }>(
    `select account_id as id, '[]'::json as rows, json_agg(json_build_object('part_no', part_no, 'par', par)) as pars
    from rn_account_products where distributor_id = $1 group by account_id`,
    [distributor],
  )
  const all: Standing = new Map()
  for (const kept of [...calls, ...shelves]) add(all, kept, false)
  return all
}

/** The same of the counts that a device holds. */
export function heldThere(all: Standing, counts: import('../../public/data/index.ts').VisitJob[]): Standing {
  for (const { head, rows, parRows } of counts) add(all, { id: head.id, notes: head.notes, rows, pars: parRows }, true)
  return all
}
