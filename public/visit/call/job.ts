// The whole of a call as one job: it can be sent at once, or held on this device and sent any time later.
import {
  afterSending,
  callLine,
  hasFigures,
  latestOf,
  missingOnShelf,
  momentAfter,
  typedOf,
  withHeldShelf,
  type CallHead,
  type CallLine,
  type HeldVisit,
  type Insert,
  type KnownCall,
  type VisitLabel,
} from '../../data/index.ts'
import { assign } from '../../theme/index.ts'
import { keyOf } from '../catalogue.ts'
import { distributorOf, page, type Account, type Line, type Visit } from '../state.ts'
import { typedAbout } from './boxes.ts'

/** A save of a call: its head, its lines, and what it changes on the store's shelf. */
export type VisitJob = HeldVisit['payload']

/** Whether a held save of the call takes the line's part off the store's shelf. */
const wasTakenOffShelf = ({ known }: Visit, { part_no }: Line) =>
  !!known?.shelf?.some(row => row.part_no === part_no && row.active === false)

/** The lines of a save. Those without any figure are left out. */
function rowsOf(lines: Line[], visit_id: string, distributor_id: string): VisitJob['rows'] {
  return lines.filter(hasFigures).map(line => ({
    // A new line gets its id here, so that the next save writes the same row.
    ...callLine({ ...line, id: (line.id ??= crypto.randomUUID()) }),
    visit_id,
    distributor_id,
    suggested: missingOnShelf(line.par_at_visit, line.counted),
    sort: line.sort,
  }))
}

/**
 * The call as it was read, by which a save tells what the rep has changed. `unshown`: saved lines that the sheet doesn't show. `isLive`: the server
 * has answered, and not the device's copy.
 */
export const stateAsRead = (
  account: Account,
  visit: Visit,
  lines: Line[],
  unshown: CallLine[],
  isLive: boolean,
): KnownCall => ({
  at: isLive ? visit.updated_at : null,
  head: typedOf(visit),
  rows: visit.id ? [...rowsOf(lines, visit.id, distributorOf(account)), ...unshown] : [],
})

/** Makes a save of the call as the sheet shows it now. `status`: what the call's status will be. */
export function buildJob(account: Account, visit: Visit, lines: Line[], status: string): VisitJob {
  // The time of this save: later than the last one, even if that came from a device whose clock is ahead.
  const now = momentAfter(visit.updated_at)
  const distributor_id = distributorOf(account)
  const id = visit.id ?? visit.newId!
  const commonFields = { account_id: account.id, distributor_id, updated_at: now }
  const rows = rowsOf(lines, id, distributor_id)
  const shelf = page.SHELVES.get(account.id) ?? []
  // The last place on the shelf; -1 if the shelf is empty.
  const lastSort = Math.max(-1, ...shelf.map(({ sort }) => sort))
  // What all changes to the shelf have in common.
  const shelfFields = { ...commonFields, updated_at: momentAfter(latestOf(shelf)) }
  const head: VisitJob['head'] & CallHead = {
    ...commonFields,
    id,
    territory_id: account.territory_id,
    ...typedAbout(),
    source: 'app',
    status,
    visited_by: page.ME?.id ?? null,
    outcome: visit.outcome,
    outcome_reason: visit.outcome_reason,
    heard_until: page.HEARD_UNTIL,
  }
  return {
    head,
    rows,
    // Changes to parts on the shelf: another stock level, or off the shelf. A part that was marked to come off, and stays after all, is sent as well:
    // an earlier save may have taken it off.
    parRows: lines
      .filter(line => line.shelf_id && (line.parChanged || line.deactivate || wasTakenOffShelf(visit, line)))
      .map(line => ({
        ...shelfFields,
        id: line.shelf_id!,
        part_no: line.part_no,
        par: line.par_at_visit,
        ...((line.deactivate || wasTakenOffShelf(visit, line)) && { active: !line.deactivate }),
      })),
    // Parts that join the shelf.
    newShelfRows: lines
      .filter(({ newShelf }) => newShelf)
      .map((line, i): Insert<'rn_account_products'> => ({
        ...shelfFields,
        part_no: line.part_no,
        product_id: line.product_id,
        par: line.par_at_visit === null ? null : Math.round(line.par_at_visit),
        service_label: line.service_label,
        sort: lastSort + 1 + i,
        active: true,
        source: 'visit',
      })),
    // Whether the call is on this device only, because no save of it was answered yet.
    born: page.BORN_HERE,
    // The call as it was read, by which the save tells what the rep has changed.
    known: visit.known,
  }
}

/** What a save changes on the store's shelf. */
export const shelfChangesOf = ({ parRows, newShelfRows = [] }: VisitJob): KnownCall['shelf'] => [
  ...parRows,
  ...newShelfRows,
]

/** What the list of held work shows of a save. */
export const labelOf = (account: Account, { head, rows }: VisitJob): VisitLabel => ({
  account: account.name,
  visit_date: head.visit_date,
  lines: rows.length,
  visit_id: head.id,
})

/**
 * Gives the job the ids of a save that is held for the same store and day (`held`), because paper that is held with that save refers to its lines. An
 * earlier request under the job's own id may have been carried out, with its answer lost. That id goes into `strays`, so that the call it left behind
 * is deleted.
 */
export function takeIdsOf(job: VisitJob, held: VisitJob, lines: Line[]): void {
  // The job's own id, before it gets that of the held save.
  const own = job.head.id
  if (own !== held.head.id) job.strays = [...(held.strays ?? []), { id: own, updated_at: job.head.updated_at! }]
  else if (held.strays) job.strays = held.strays
  // The server may have the held save already, with only the answer lost. So its figures count as possibly saved, and its changes to the shelf are
  // sent along.
  if (own !== held.head.id) assign(job, withHeldShelf(job, held), { known: afterSending(held) })
  job.head.id = held.head.id
  job.born ||= held.born
  // The held save's lines by their part numbers. A store's shelf may list a part in two spellings, and each of them has a line of its own.
  const heldLines = new Map(held.rows.map(row => [row.part_no, row]))
  const numbers = new Set(lines.map(({ part_no }) => part_no))
  // Held lines whose part number isn't on this sheet, because the part was respelled after that save. By the part's key.
  const respelled = new Map(
    held.rows.filter(({ part_no }) => !numbers.has(part_no)).map(row => [keyOf(row.part_no), row]),
  )
  for (const row of job.rows) {
    const key = keyOf(row.part_no)
    const { id, part_no } = heldLines.get(row.part_no) ?? respelled.get(key) ?? row
    // A held line gives its id to one line only: the database would refuse a call with the same id twice.
    if (part_no !== row.part_no) respelled.delete(key)
    const line = lines.find(one => one.id === row.id)
    if (line) line.id = id
    assign(row, { id, part_no, visit_id: held.head.id })
  }
}
