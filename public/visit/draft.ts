// What was typed and never saved. A draft is a save that was not sent: it is laid onto its call as one that comes late, and where nothing changes
// by that, nothing of it is left to offer.
import {
  figuresOf,
  laidOntoNewer,
  possible,
  withoutGone,
  withShelf,
  type VisitJob,
  type VisitLabel,
} from '../data/index.ts'
import { boxOf, tell } from '../page/index.ts'
import { rnToday } from '../session/index.ts'
import { $, assign, device, parsed } from '../theme/index.ts'
import { buildJob, labelOf } from './call/job.ts'
import { keyOf } from './catalogue.ts'
import { linesOfJob } from './lines.ts'
import { accountWith, changed, page, type Line, type Visit } from './state.ts'
import { isShowing } from './views.ts'

const prefix = 'rn.draft.'
const keyFor = (account: string) => prefix + account
const momentOf = ({ head }: VisitJob) => head.updated_at!

/** A store has one on each device. */
export function draftOf(account: string): VisitJob | null {
  const draft = parsed<Partial<VisitJob>>(device.read(keyFor(account)))
  return draft?.head ? (draft as VisitJob) : null
}

/** Counts that were typed here and never saved, at stores that have left the list since: no sheet brings them back. */
export const strandedDrafts = (): (VisitJob & { label?: VisitLabel })[] =>
  device
    .keys()
    .filter(key => key.startsWith(prefix))
    .flatMap(key => draftOf(key.slice(prefix.length)) ?? [])
    .filter(
      ({ head, rows }) =>
        rows.length > 0 &&
        page.ACCTS.length > 0 &&
        head.territory_id === page.TERR?.id &&
        !accountWith(head.account_id),
    )

let DRAFT_T: number | undefined
/** Off while a call is being opened: its boxes are filled by the page then. */
let DRAFT_ARMED = false
/** The draft that this sheet has written or brought back, and how the sheet read then: the store's may be another tab's. */
let DRAFT_OWN: { at: string; sheet: string; text: string } | null = null
/** How the sheet read when it was last filled or saved. */
let SHEET_SAVED: string | null = null

/** What a rep can change here. The marks that the page sets for itself are left out: a value typed back is no change. */
export const sheetSnapshot = (): string =>
  JSON.stringify([
    boxOf('visitDate').value,
    boxOf('weekEnding').value,
    boxOf('visitNotes').value,
    page.LINES.map(line => [line.part_no, figuresOf(line), line.deactivate]),
  ])

export const markSheetSaved = (as = sheetSnapshot()): void => {
  SHEET_SAVED = as
}
export const sheetChanged = (): boolean => !page.READONLY && SHEET_SAVED !== null && sheetSnapshot() !== SHEET_SAVED
/** Only what is on screen counts: what was left for the list is in the draft. */
export const sheetDirty = (): boolean => (isShowing('sheet') || isShowing('sum')) && sheetChanged()

/** Unless another one has taken its place. */
function drop(account: string, at: string | undefined): void {
  const draft = draftOf(account)
  if (draft && momentOf(draft) === at) device.remove(keyFor(account))
  if (DRAFT_OWN?.at === at) DRAFT_OWN = null
}

function write(): void {
  clearTimeout(DRAFT_T)
  DRAFT_T = undefined
  void changed('work')
  const visit = page.VISIT
  // Not the page's account: that may be another one by now, whose calls somebody looks through.
  const account = accountWith(visit?.account_id)
  if (!visit || !account) return
  if (!sheetChanged()) return drop(account.id, DRAFT_OWN?.at)
  // A box that is left is no typing: yesterday's counts stay yesterday's, and what another tab has saved since stays as it is.
  const sheet = sheetSnapshot()
  if (DRAFT_OWN?.sheet === sheet && device.holds(keyFor(account.id))) return
  const job = buildJob(account, visit, page.LINES, visit.status)
  const draft = { ...job, waited: true, label: labelOf(account, job) }
  const text = JSON.stringify(draft)
  DRAFT_OWN = { at: momentOf(draft), sheet, text }
  sayKept(device.write(keyFor(account.id), text))
}

const FULL = 'This device is out of storage, so what you type is not being kept. Save before you close this page.'

function sayKept(isKept: boolean): void {
  const line = isShowing('sum') ? 'sumMsg' : 'sheetMsg'
  if (!isKept) tell(line, FULL)
  else if ($(line).textContent === FULL) tell(line, '')
}

/** After each change that somebody makes. What is only drawn writes nothing: its call may be over. */
export function draftSave(): void {
  if (!DRAFT_ARMED || page.READONLY) return
  clearTimeout(DRAFT_T)
  DRAFT_T = window.setTimeout(write, 250)
}

/** Writes at once what waits to be written. Answers when that was typed which a save takes along now. */
export function draftFlush(): string | undefined {
  if (DRAFT_T !== undefined) write()
  return DRAFT_OWN?.at
}

/** Whoever leaves without saving is promised it, though another tab has thrown it away or put its own there. */
export function draftKeep(): void {
  if (DRAFT_OWN && page.VISIT) device.write(keyFor(page.VISIT.account_id), DRAFT_OWN.text)
}

/** Whether somebody has typed what is not saved. The sheet also changes when the page learns what its store has turned down elsewhere. */
export const isTyped = (): boolean => draftFlush() !== undefined

export function armDraft(on: boolean): void {
  if (!on) {
    draftFlush()
    DRAFT_OWN = null
  }
  DRAFT_ARMED = on
}

export function draftClear(account: string): void {
  clearTimeout(DRAFT_T)
  DRAFT_T = undefined
  device.remove(keyFor(account))
}

/** What was typed on a call goes along when that was merged into another one. */
export const isOf = ({ head }: VisitJob, { id, merged }: Pick<Visit, 'id' | 'merged'>): boolean =>
  head.id === id || !!merged?.includes(head.id)

/** The call is gone, and what was typed on it. */
export function dropDraft(account: string, id: string): void {
  draftFlush()
  const draft = draftOf(account)
  if (draft && isOf(draft, { id })) device.remove(keyFor(account))
}

/** After a save that took along what had been typed by `taken`. What was typed since stays. */
export function settleDraft(visit: Visit, taken: string | undefined): void {
  drop(visit.account_id, taken)
  if (page.VISIT === visit) write()
}

export interface Restored {
  lines: Line[]
  /** How many of them are not as the call has them. */
  n: number
  at: string
  date: string
  isOld: boolean
}

/** What a sheet shows of each part: of one that stands there under two spellings both lines. */
function shownOf(lines: Line[]): Map<string, string> {
  const parts = new Map<string, string>()
  for (const line of lines) {
    const key = keyOf(line.part_no)
    const shown = JSON.stringify([figuresOf(line), line.deactivate, line.newShelf, line.parChanged])
    parts.set(key, (parts.get(key) ?? '') + shown)
  }
  return parts
}

/** How many parts two sheets of a call show differently. */
function differing(one: Line[], other: Line[]): number {
  const [those, these] = [shownOf(one), shownOf(other)]
  return [...new Set([...those.keys(), ...these.keys()])].filter(key => those.get(key) !== these.get(key)).length
}

/** Lays a draft onto its call, which `lines` show as it stands. Null when all of it is there. */
export function restoreDraft(draft: VisitJob, visit: Visit, lines: Line[], held?: VisitJob): Restored | null {
  const { account_id, known } = visit
  // Counts that were never saved are those of their day. Notes alone are for whichever call comes next.
  const isCount = !visit.id && draft.rows.length > 0
  const typed = isCount ? { ...draft, known: { ...draft.known!, head: {} } } : draft
  // As the sheet shows it by now: without what its store has turned down since.
  const rows = known!.rows.map(row => ({ ...row, ordered: possible(row.ordered).at(-1) }))
  const stands = { at: visit.updated_at ?? '', head: { ...known!.head, merged: visit.merged }, rows }
  const job = laidOntoNewer(held ? withShelf(typed, held) : withoutGone(typed), stands)
  // Of two stock levels the one that was saved last is on the shelf.
  const shelf = new Map(page.SHELVES.get(account_id)?.map(row => [row.id, Date.parse(row.updated_at ?? '')]))
  const parRows = job.parRows.filter(row => !(shelf.get(row.id!)! > Date.parse(row.updated_at!)))
  const laid = linesOfJob(account_id, { ...job, parRows })

  const n = differing(lines, laid)
  const { visit_date, week_ending = null, notes = null } = job.head
  if (!n && visit_date === visit.visit_date && week_ending === visit.week_ending && notes === visit.notes) {
    if (page.SHELVES.has(account_id)) drop(account_id, momentOf(draft))
    return null
  }
  assign(visit, { visit_date: visit_date || visit.visit_date, week_ending, notes })
  // A save of it may be under way.
  if (!visit.id && draft.born) visit.newId = draft.head.id
  const day = rnToday(momentOf(draft))
  return { lines: laid, n, at: momentOf(draft), date: visit.visit_date, isOld: isCount && day < rnToday() }
}

/** What came back is unsaved, whatever its boxes say. */
export function markRestored({ at }: Restored): void {
  const text = device.read(keyFor(page.VISIT!.account_id)) ?? ''
  DRAFT_OWN = { at, sheet: sheetSnapshot(), text }
  markSheetSaved('restored')
}

export function wireDraft(): void {
  for (const view of ['v-sheet', 'v-sum'])
    for (const type of ['input', 'change']) $(view).addEventListener(type, draftSave)
  addEventListener('pagehide', draftFlush)
}
