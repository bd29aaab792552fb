// Drafts: what a rep has typed on a call and never saved, kept on the device. A draft has the form of a save. When its call is opened again, the
// draft is merged into the call as a late save would be, and dropped if it changes nothing.
import {
  callDraftKey,
  figuresOf,
  mergedIntoNewer,
  possibleValues,
  storesWithDraft,
  typedFields,
  typedOf,
  withHeldShelf,
  withoutHeldShelf,
  type Figures,
  type KnownCall,
  type VisitJob,
  type VisitLabel,
} from '../data/index.ts'
import { tell } from '../page/index.ts'
import { rnCanonRow, rnToday } from '../session/index.ts'
import { $, assign, device, parsed } from '../theme/index.ts'
import { boxTexts } from './call/boxes.ts'
import { buildJob, labelOf } from './call/job.ts'
import { keyOf } from './catalogue.ts'
import { linesOfJob, offShelfLine } from './lines.ts'
import { hasNotNumbers } from './not-numbers.ts'
import { lockedFor } from './paper/status.ts'
import { accountWith, changed, page, type Line, type Visit } from './state.ts'
import { isShowing } from './views.ts'

/** When a draft was written. */
const momentOf = ({ head }: VisitJob) => head.updated_at!

/** What the device keeps of a call's unsaved work. */
export type Draft = VisitJob & {
  label?: VisitLabel
  /** The name of the person who has typed it. */
  by?: string | null
  /** Orders that the page had filled in for arrived special orders (`arrivedFill`), by the line's id. */
  filled?: Record<string, number>
  /** What was typed in the boxes of a line and is no number, by the line's part number. Drafts of 1.3.4 and older have none. */
  notNumbers?: Record<string, Pick<Line, 'notNumbers' | 'edited'>>
}

/** What the rep has typed at a store and never saved. A device keeps one such draft for each store. */
export function draftOf(account: string): Draft | null {
  const draft = parsed<Partial<Draft>>(device.read(callDraftKey(account)))
  return draft?.head ? (draft as Draft) : null
}

/** Who has typed a draft: “you”, or the name of a colleague who was signed in on this device. */
export function typistOf(draft: Draft | null): string {
  const typist = draft?.head.visited_by
  return !typist || typist === page.ME?.id ? 'you' : (draft.by ?? 'a colleague')
}

/**
 * Drafts with counts at stores that were in this territory, and aren't any more. Their sheets can't be opened, so the Visits list shows these drafts
 * itself.
 */
export const strandedDrafts = (): Draft[] =>
  storesWithDraft()
    .flatMap(account => draftOf(account) ?? [])
    .filter(
      ({ head, rows }) =>
        rows.length > 0 &&
        page.ACCTS.length > 0 &&
        head.territory_id === page.TERR?.id &&
        !accountWith(head.account_id),
    )

/** The timer that writes the draft soon after the rep has typed; undefined when nothing is left to write. */
let DRAFT_T: number | undefined
/** Whether typing writes a draft. Not while a call is being opened: the page fills the boxes itself then. */
let DRAFT_ARMED = false
/**
 * The draft that this sheet has written or restored (`text`), its time (`at`), and the sheet of that moment (`sheet`, by `draftSnapshot`). The draft on
 * the device may be another tab's.
 */
let DRAFT_OWN: { at: string; sheet: string; text: string } | null = null
/** The sheet (`sheetSnapshot`) as it was last opened or saved. */
let SHEET_SAVED: string | null = null

/**
 * All that a rep can change on the sheet, as text to compare. Marks like `edited` are left out: a figure typed back to its old value is no change.
 */
export const sheetSnapshot = (): string =>
  JSON.stringify([
    boxTexts(),
    page.LINES.map(line => [line.part_no, figuresOf(line), line.deactivate, line.notNumbers]),
  ])

/** What a draft would hold, as text to compare: the sheet, and which of its orders the page itself has filled in. */
const draftSnapshot = (): string => `${sheetSnapshot()} ${page.LINES.map(({ arrivedFill }) => arrivedFill || 0).join()}`

/** Notes the sheet as it was saved (`sheetSnapshot`). With any other text, such as `restored`, the sheet counts as changed from now on. */
export const markSheetSaved = (as = sheetSnapshot()): void => {
  SHEET_SAVED = as
}
/** Whether the sheet reads differently than when it was last opened or saved. */
export const sheetChanged = (): boolean => !page.READONLY && SHEET_SAVED !== null && sheetSnapshot() !== SHEET_SAVED
/** Whether unsaved work is on screen. A sheet that was left for the Visits list doesn't count: its changes are in the draft. */
export const sheetDirty = (): boolean => (isShowing('sheet') || isShowing('sum')) && sheetChanged()

/** Deletes the store's draft that was written at `at`, unless another one has replaced it. */
function deleteIfSame(account: string, at: string | undefined): void {
  const draft = draftOf(account)
  if (draft && momentOf(draft) === at) device.remove(callDraftKey(account))
  if (DRAFT_OWN?.at === at) DRAFT_OWN = null
}

/**
 * The line as a draft keeps it. Figures whose boxes hold no number are those on file, and so is an order that follows the count: a page of 1.3.4 doesn't
 * know `notNumbers`, and would save blanks.
 */
function lineForDraft(line: Line, { account_id, known }: Visit): Line {
  if (!hasNotNumbers(line)) return line
  const { par, count, order } = line.notNumbers
  const saved = known?.rows.find(({ part_no }) => part_no === line.part_no)
  const onFile = (figure: keyof Figures) => possibleValues(saved?.[figure]).at(-1) as number | null | undefined
  const level = page.SHELVES.get(account_id)?.find(({ id }) => id === line.shelf_id)?.par
  return {
    ...line,
    ...(par !== undefined && { par_at_visit: onFile('par_at_visit') ?? level ?? null, parChanged: false }),
    ...(count !== undefined && { counted: onFile('counted') ?? null }),
    ...((order !== undefined || !line.edited) && { ordered: onFile('ordered') ?? null }),
  }
}

/** Keeps the sheet's unsaved changes as the store's draft. If there are none, the draft is deleted. */
function writeDraft(): void {
  clearTimeout(DRAFT_T)
  DRAFT_T = undefined
  void changed('work')
  const visit = page.VISIT
  // The store of the call, and not `page.ACCOUNT`: the rep may be looking at the past calls of another store.
  const account = accountWith(visit?.account_id)
  if (!visit || !account) return
  if (!sheetChanged()) return deleteIfSame(account.id, DRAFT_OWN?.at)
  // If nothing was typed since the last draft, that one keeps its time. With a new time, yesterday's counts would pass for today's, and older
  // figures would replace those that another tab has saved since.
  const sheet = draftSnapshot()
  if (DRAFT_OWN?.sheet === sheet && device.isStored(callDraftKey(account.id))) return
  const lines = page.LINES.map(line => lineForDraft(line, visit))
  const job = buildJob(account, visit, lines, visit.status)
  // A line without any figure has no id: nothing is ordered there.
  const filled = Object.fromEntries(
    lines.flatMap(({ id, arrivedFill }) => (id && arrivedFill ? [[id, arrivedFill]] : [])),
  )
  const notNumbers = Object.fromEntries(
    lines.filter(hasNotNumbers).map(({ part_no, notNumbers, edited }) => [part_no, { notNumbers, edited }]),
  )
  const draft: Draft = { ...job, waited: true, label: labelOf(account, job), by: page.ME?.name, filled, notNumbers }
  const text = JSON.stringify(draft)
  DRAFT_OWN = { at: momentOf(draft), sheet, text }
  sayIfFull(device.write(callDraftKey(account.id), text))
}

/** What the rep is told when the device has no room for the draft. */
const FULL = 'This device is out of storage, so what you type is not being kept. Save before you close this page.'

function sayIfFull(isKept: boolean): void {
  const line = isShowing('sum') ? 'sumMsg' : 'sheetMsg'
  if (!isKept) tell(line, FULL)
  else if ($(line).textContent === FULL) tell(line, '')
}

/**
 * Has the sheet kept as a draft a moment later. To be called after each change by the rep, but not when the page only draws the sheet: a call that is
 * over would get a draft.
 */
export function draftSave(): void {
  if (!DRAFT_ARMED || page.READONLY) return
  clearTimeout(DRAFT_T)
  DRAFT_T = window.setTimeout(writeDraft, 250)
}

/**
 * Writes the draft now if `draftSave` was still going to write it. Answers the draft's time, by which `settleDraft` finds the draft after a save.
 * Undefined if there is no draft.
 */
export function draftFlush(): string | undefined {
  if (DRAFT_T !== undefined) writeDraft()
  return DRAFT_OWN?.at
}

/**
 * Writes this sheet's draft again when the rep leaves without saving. The question before leaving has promised to keep it, and another tab may have
 * deleted or replaced it.
 */
export function draftKeep(): void {
  if (DRAFT_OWN && page.VISIT) device.write(callDraftKey(page.VISIT.account_id), DRAFT_OWN.text)
}

/**
 * Whether the rep has typed something that isn't saved. `sheetChanged` can't tell: the page itself changes the sheet when the store has turned
 * down goods elsewhere.
 */
export const isTyped = (): boolean => draftFlush() !== undefined

/** Lets typing write drafts, or stops that while a call is being opened. */
export function allowDraft(on: boolean): void {
  if (!on) {
    draftFlush()
    DRAFT_OWN = null
  }
  DRAFT_ARMED = on
}

/** Deletes the store's draft, whichever call it belongs to. */
export function draftClear(account: string): void {
  clearTimeout(DRAFT_T)
  DRAFT_T = undefined
  device.remove(callDraftKey(account))
}

/** Whether a draft belongs to this call, or to one that was merged into it. */
export const isDraftOf = ({ head }: VisitJob, { id, merged }: Pick<Visit, 'id' | 'merged'>): boolean =>
  head.id === id || !!merged?.includes(head.id)

/** Deletes the draft of a call that is over or was discarded. */
export function dropDraft(account: string, id: string): void {
  draftFlush()
  const draft = draftOf(account)
  if (draft && isDraftOf(draft, { id })) device.remove(callDraftKey(account))
}

/** After a save: deletes the draft of the time `savedAt`, which the save has sent. What was typed after that becomes a new draft. */
export function settleDraft(visit: Visit, savedAt: string | undefined): void {
  deleteIfSame(visit.account_id, savedAt)
  if (page.VISIT === visit) writeDraft()
}

/** Unsaved work that was put back onto the sheet. */
export interface Restored {
  /** All lines of the sheet, with the unsaved work in them. */
  lines: Line[]
  /** How many parts the draft changes on the call. */
  n: number
  /** When the unsaved work was typed, and by whom (`typistOf`). */
  at: string
  by: string
  /** The date of the call. */
  date: string
  /** Whether counts that were typed on an earlier day are now on a new call. */
  isOld: boolean
}

/** What the lines show of each part, as text to compare, by the part's key. A part that is listed under two spellings has both lines in its text. */
function partTexts(lines: Line[]): Map<string, string> {
  const parts = new Map<string, string>()
  for (const line of lines) {
    const key = keyOf(line.part_no)
    const shown = JSON.stringify([figuresOf(line), line.deactivate, line.newShelf, line.parChanged, line.notNumbers])
    parts.set(key, (parts.get(key) ?? '') + shown)
  }
  return parts
}

/** How many parts two sheets of a call show differently. */
function countDifferences(one: Line[], other: Line[]): number {
  const [those, these] = [partTexts(one), partTexts(other)]
  return [...new Set([...those.keys(), ...these.keys()])].filter(key => those.get(key) !== these.get(key)).length
}

/** The figure in each box of a line, by the box's `data-box`. */
const figureIn: Record<string, keyof Figures> = { par: 'par_at_visit', count: 'counted', order: 'ordered' }

/**
 * Puts what is no number back onto its lines, except where somebody has saved another figure since. If a colleague has taken a part off the sheet
 * meanwhile, its line comes back, as with a figure. `rows`: the call's lines on file.
 */
function putNotNumbersBack(lines: Line[], draft: Draft, { updated_at }: Visit, rows: KnownCall['rows']): void {
  const isOlder = Date.parse(momentOf(draft)) < Date.parse(updated_at ?? '')
  for (const [part_no, { notNumbers, edited }] of Object.entries(draft.notNumbers ?? {})) {
    const [was, now] = [draft.known?.rows, rows].map(all => all?.find(row => row.part_no === part_no))
    const isReplaced = (figure: keyof Figures) =>
      isOlder && possibleValues(was?.[figure]).every(one => (one ?? null) !== (now?.[figure] ?? null))
    // The order stays as it is on file if its box would be locked, because nobody could correct it. For a return, the box may be locked only while it
    // holds no number.
    const isFixed = [now?.ordered ?? null, null].some(ordered =>
      lockedFor({ part_no, ordered: ordered as number | null }),
    )
    const left = Object.entries(notNumbers).filter(
      ([box]) => !isReplaced(figureIn[box]!) && !(isFixed && box === 'order'),
    )
    if (!left.length) continue
    let line = lines.find(one => one.part_no === part_no) ?? lines.find(one => keyOf(one.part_no) === keyOf(part_no))
    if (!line) {
      const { id = null, description = null } = rnCanonRow(part_no) ?? {}
      lines.push((line = offShelfLine(part_no, id, description, lines.length)))
    }
    assign(line, { notNumbers: Object.fromEntries(left), edited: edited || isReplaced('ordered') })
  }
}

/**
 * Merges a draft into its call, whose lines without the draft are `lines`. `held`: the save of the call that waits on this device. Null when the
 * draft changes nothing.
 */
export function restoreDraft(draft: Draft, visit: Visit, lines: Line[], held?: VisitJob): Restored | null {
  // `known`: the call as it was read for this sheet.
  const { account_id, known } = visit
  // Whether the draft has counts for a new call. These keep the date on which they were typed. Notes alone go with the next call, whatever its date.
  const isCount = !visit.id && (draft.rows.length > 0 || Object.keys(draft.notNumbers ?? {}).length > 0)
  const typed = isCount ? { ...draft, known: { ...draft.known!, head: {} } } : draft
  // If the store has turned goods down, `row.ordered` may have several possible figures: first the saved order, last the one that `takeOffOrder` has
  // reduced. The reduced one counts.
  const rows = known!.rows.map(row => ({ ...row, ordered: possibleValues(row.ordered).at(-1) }))
  // The call without the draft.
  const onFile = { at: visit.updated_at ?? '', head: { ...known!.head, merged: visit.merged }, rows }
  // The call with the draft in it.
  const merged = mergedIntoNewer(held ? withHeldShelf(typed, held) : withoutHeldShelf(typed), onFile)
  // Stock levels in the draft that are older than those on the shelf are dropped. `shelf`: when each of those was changed, by the id of its row.
  const shelf = new Map(page.SHELVES.get(account_id)?.map(row => [row.id, Date.parse(row.updated_at ?? '')]))
  const parRows = merged.parRows.filter(row => !(shelf.get(row.id!)! > Date.parse(row.updated_at!)))
  const restoredLines = linesOfJob(account_id, { ...merged, parRows })
  // The page fills in only what nothing is ordered of. Such an order was saved if it is on file or held: the rep left before the draft could note it.
  const savedRows = [...rows, ...(held?.rows ?? [])] as Partial<Line>[]
  const saved = new Set(savedRows.filter(({ ordered }) => ordered).map(({ id }) => id))
  for (const line of restoredLines) line.arrivedFill = saved.has(line.id) ? 0 : (draft.filled?.[line.id!] ?? 0)
  putNotNumbersBack(restoredLines, draft, visit, rows)

  // How many parts the draft changes.
  const n = countDifferences(lines, restoredLines)
  // What is typed about the call as a whole, without the draft and with it.
  const before = typedOf(visit)
  const after = typedOf({ ...merged.head, visit_date: merged.head.visit_date || visit.visit_date })
  if (!n && typedFields.every(field => after[field] === before[field])) {
    if (page.SHELVES.has(account_id)) deleteIfSame(account_id, momentOf(draft))
    return null
  }
  assign(visit, after)
  // The new call keeps the id that the draft was written with: a save under it may be under way.
  if (!visit.id && draft.born) visit.newId = draft.head.id
  // The day on which the draft was typed.
  const day = rnToday(momentOf(draft))
  const [at, by] = [momentOf(draft), typistOf(draft)]
  return { lines: restoredLines, n, at, by, date: visit.visit_date, isOld: isCount && day < rnToday() }
}

/** Notes that the sheet shows a restored draft. It counts as unsaved work until the next save, even without another change. */
export function markRestored({ at }: Restored): void {
  const text = device.read(callDraftKey(page.VISIT!.account_id)) ?? ''
  DRAFT_OWN = { at, sheet: draftSnapshot(), text }
  markSheetSaved('restored')
}

export function wireDraft(): void {
  for (const view of ['v-sheet', 'v-sum'])
    for (const type of ['input', 'change']) $(view).addEventListener(type, draftSave)
  addEventListener('pagehide', draftFlush)
}
