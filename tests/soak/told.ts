// What a rep typed on the visit page, what the page said of it, and where it stands. Each figure and note is typed once only, so it can be told from
// all others wherever it turns up.
import type { TestBackend } from '../backend/kit.ts'

/**
 * What the rep knows of a text. `typed`: it isn't saved yet, and stands on a sheet or in a draft. `saved`: the page has said so. `gone`: it was
 * thrown away or written over, and may not come back. `either`: the rep can't know whether it is saved.
 */
type Fate = 'typed' | 'saved' | 'gone' | 'either'

/** A figure or a note that was typed. */
export interface Entry {
  text: string
  /** The id of the store. */
  store: string
  /** The box by part and column, as in "K7-5 count", or "notes". */
  box: string
  fate: Fate
  /** What has led to its fate. */
  why: string
  /** The call on which it was saved; null before that. */
  visit: string | null
  /** The tab that saved it last, or typed it. */
  tab: string
  /** On how many sheets it stood before it was saved. It may be on as many calls. */
  copies: number
}

/** A box in which a text stands. */
export interface Place {
  /** The id of the call. Of a stock level in the database, it is that of the store. */
  visit: string
  box: string
  /** It is held on a device, and hasn't reached the database. */
  held: boolean
}

/** The places of each text. */
export type Standing = Map<string, Place[]>

/** A call, or the shelf of a store. */
interface Kept {
  id: string
  notes?: string | null
  rows: { part_no: string; counted?: number | null; ordered?: number | null; lost_qty?: number | null }[]
  pars: { part_no: string; par?: number | null }[]
}

function add(all: Standing, { id, notes, rows, pars }: Kept, held: boolean): void {
  const put = (figure: string | number | null | undefined, box: string) => {
    if (figure === null || figure === undefined) return
    all.set(String(figure), [...(all.get(String(figure)) ?? []), { visit: id, box, held }])
  }
  for (const note of notes?.split('\n') ?? []) put(note.trim(), 'notes')
  for (const { part_no, counted, ordered, lost_qty } of rows) {
    put(counted, `${part_no} count`)
    put(ordered, `${part_no} order`)
    put(lost_qty, `${part_no} lost`)
  }
  for (const { part_no, par } of pars) put(par, `${part_no} par`)
}

/** Where all texts of a distributor stand in the database. */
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

/** Adds to `all` the places of what devices hold. */
export function heldThere(all: Standing, counts: import('../../public/data/index.ts').VisitJob[]): Standing {
  for (const { head, rows, parRows } of counts) add(all, { id: head.id, notes: head.notes, rows, pars: parRows }, true)
  return all
}
