// What was typed and never saved: kept on this device per account, and laid back onto the call that it was typed on.
import type { KnownCall } from '../data/index.ts'
import { boxOf } from '../page/index.ts'
import { rnToday } from '../session/index.ts'
import { $, device, parsed } from '../theme/index.ts'
import { keyOf } from './catalogue.ts'
import { laterThan } from './figures.ts'
import { looseLine } from './lines.ts'
import { page, type Line, type Visit } from './state.ts'
import { isShowing } from './views.ts'

interface DraftLine {
  counted: number | null
  ordered: number | null
  edited: boolean
  par: number | null
  parChanged: boolean
  deactivate: boolean
  note: string | null
  /** Joins the shelf. */
  added?: boolean
  /** Of a line that no shelf brings back. */
  part_no?: string
  product_id?: string | null
  service_label?: string | null
}

interface Draft {
  visitId: string | null
  /** Of a call without an id yet: a save of it may be under way. */
  newId?: string
  at: string
  visit_date: string
  week_ending: string
  notes: string
  lines: Record<string, DraftLine>
  /** The call as its sheet had it: what is the same as then was not typed. */
  known?: KnownCall
  /** The moment of the save that it went with. */
  sentAt?: string
}

const keyFor = (account: string) => `rn.draft.${account}`
const draftOf = (account: string) => parsed<Draft>(device.read(keyFor(account)))

let DRAFT_T: number | undefined
/** When the draft was written that the sheet on screen wrote or restored: an account's draft may be another call's, or another tab's. */
let DRAFT_OWN: string | null = null
/** Off while a call is being opened: its boxes are filled by the page then. */
let DRAFT_ARMED = false
/** How the sheet read when it was last filled or saved. */
let SHEET_SAVED: string | null = null
/** The person has chosen to leave without saving: the browser shall not ask again. */
let LEAVING = false

export const setLeaving = (on: boolean): void => { LEAVING = on }

/** What a rep can change here. The marks that the page sets for itself are left out: a value typed back is no change. */
export const sheetSnapshot = (): string => JSON.stringify([
  boxOf('visitDate').value, boxOf('weekEnding').value, boxOf('visitNotes').value,
  page.LINES.map(line => [line.part_no, line.counted, line.ordered, line.par_at_visit, line.deactivate, line.note?.trim() || null]),
])

export const markSheetSaved = (as = sheetSnapshot()): void => { SHEET_SAVED = as }
export const sheetChanged = (): boolean => !page.READONLY && SHEET_SAVED !== null && sheetSnapshot() !== SHEET_SAVED
/** Only what is on screen counts: what was left for the list is in the draft. */
export const sheetDirty = (): boolean => (isShowing('sheet') || isShowing('sum')) && sheetChanged()

/** A figure that was cleared is a change, too: what the call has of the line would else come back. */
const isTouched = (line: Line) =>
  !!line.id || line.counted !== null || line.ordered !== null || line.parChanged || line.deactivate || line.newShelf || !!line.note?.trim()

const asDrafted = (line: Line): DraftLine => ({
  counted: line.counted, ordered: line.ordered, edited: line.edited, par: line.par_at_visit, parChanged: line.parChanged, deactivate: line.deactivate,
  note: line.note, ...!line.shelf_id && { added: line.newShelf, part_no: line.part_no, product_id: line.product_id, service_label: line.service_label },
})

function write(): void {
  clearTimeout(DRAFT_T)
  DRAFT_T = undefined
  const visit = page.VISIT
  // Not the page's account: that may be another one by now, whose calls somebody looks through.
  if (!visit) return
  if (!sheetChanged()) {
    if (draftOf(visit.account_id)?.at === DRAFT_OWN) device.remove(keyFor(visit.account_id))
    return
  }
  const draft: Draft = {
    visitId: visit.id, newId: visit.newId, at: laterThan(visit.updated_at),
    visit_date: boxOf('visitDate').value, week_ending: boxOf('weekEnding').value, notes: boxOf('visitNotes').value,
    lines: Object.fromEntries(page.LINES.filter(isTouched).map(line => [keyOf(line.part_no), asDrafted(line)])), known: visit.known,
  }
  // Also written when a box is left or the signal returns: that is no typing, and yesterday's counts stay yesterday's.
  const kept = device.read(keyFor(visit.account_id))
  if (DRAFT_OWN && kept === JSON.stringify({ ...draft, at: DRAFT_OWN, sentAt: parsed<Draft>(kept)?.sentAt })) return
  DRAFT_OWN = draft.at
  device.write(keyFor(visit.account_id), JSON.stringify(draft))
}

export function draftSave(): void {
  if (!DRAFT_ARMED || page.READONLY) return
  clearTimeout(DRAFT_T)
  DRAFT_T = window.setTimeout(write, 250)
}

/** Writes at once what waits to be written. */
export const draftFlush = (): void => { if (DRAFT_T !== undefined) write() }

export function armDraft(on: boolean): void {
  if (!on) draftFlush()
  DRAFT_ARMED = on
}

export function draftClear(account: string): void {
  clearTimeout(DRAFT_T)
  DRAFT_T = undefined
  device.remove(keyFor(account))
}

const isOf = ({ visitId, newId }: Draft, id: string | null | undefined) => !!id && (visitId ?? newId) === id

/** The call is gone, and what was typed on it. */
export function dropDraft(account: string, visit: string): void {
  draftFlush()
  const draft = draftOf(account)
  if (draft && isOf(draft, visit)) device.remove(keyFor(account))
}

/** After a save: what it did not take, or was typed since, stays and belongs to the call as it is named now. */
export function settleDraft({ account_id: account, id, newId }: Visit, sentAt: string, isWhole = true): void {
  draftFlush()
  const draft = draftOf(account)
  if (!draft || (draft.at !== DRAFT_OWN && !isOf(draft, id) && !isOf(draft, newId))) return
  if (isWhole && draft.at <= sentAt) return device.remove(keyFor(account))
  const at = draft.at > sentAt ? draft.at : laterThan(sentAt)
  if (draft.at === DRAFT_OWN) DRAFT_OWN = at
  device.write(keyFor(account), JSON.stringify({ ...draft, visitId: id, at }))
}

/** When counts were typed on a call that was never saved, and is not among these. */
export function typedAnew(account: string, known: { id: string }[]): string | null {
  const draft = draftOf(account)
  return draft && !draft.visitId && Object.keys(draft.lines).length && !known.some(({ id }) => isOf(draft, id)) ? draft.at : null
}

export interface Restored { n: number, at: string, date: string, isOld: boolean }

/** Lays the account's draft onto the call, when it is that call's and nothing was saved after it. */
export function restoreDraft(account: string, visit: Visit, lines: Line[]): Restored | null {
  DRAFT_OWN = null
  renewHalfSent(account, visit)
  const draft = draftOf(account)
  const entries = Object.entries(draft?.lines ?? {})
  if (!draft || !entries.length || !(visit.id ? isOf(draft, visit.id) : !draft.visitId)) return null
  if (visit.updated_at && new Date(draft.at) <= new Date(visit.updated_at)) return null
  if (!visit.id) visit.newId = draft.newId ?? visit.newId
  const byKey = new Map(lines.map(line => [keyOf(line.part_no), line]))
  let n = 0
  for (const [key, entry] of entries) {
    let line = byKey.get(keyOf(entry.part_no ?? key))
    if (!line) {
      // The shelf has dropped it since.
      if (!entry.part_no) continue
      line = { ...looseLine(entry.part_no, entry.product_id ?? null, entry.service_label ?? null, lines.length), par_at_visit: entry.par, newShelf: !!entry.added }
      lines.push(line)
    }
    // Another tab may have saved the rest of the line since this one was opened.
    const was = draft.known?.rows.find(row => keyOf(String(row.part_no)) === key) ?? {}
    const isTyped = (name: string, figure: number | null) => !draft.known || (was[name] ?? null) !== figure
    if (isTyped('counted', entry.counted)) line.counted = entry.counted
    if (isTyped('ordered', entry.ordered)) line.ordered = entry.ordered
    if (line.ordered === entry.ordered) line.edited = entry.edited
    if (entry.parChanged && isTyped('par_at_visit', entry.par)) Object.assign(line, { par_at_visit: entry.par, parChanged: true })
    Object.assign(line, { deactivate: !!entry.deactivate, note: entry.note ?? line.note })
    n += 1
  }
  DRAFT_OWN = draft.at
  const day = rnToday(draft.at)
  const head = visit.id ? draft.known?.head : null
  for (const name of ['visit_date', 'week_ending', 'notes'] as const) if (draft[name] && draft[name] !== head?.[name]) visit[name] = draft[name]
  return { n, at: draft.at, date: draft.visit_date || day, isOld: !visit.id && day < rnToday() }
}

/** Before a save that changes the shelf, too: pages are closed between any two requests. */
export function draftSent(account: string, sentAt: string): void {
  const draft = draftOf(account)
  if (draft?.at === DRAFT_OWN) device.write(keyFor(account), JSON.stringify({ ...draft, sentAt }))
}

/** Of such a save the call may have arrived alone. What it changes of the shelf is still to be saved then. */
function renewHalfSent(account: string, { updated_at }: Visit): void {
  const draft = draftOf(account)
  if (!draft?.sentAt || !updated_at || Date.parse(draft.sentAt) !== Date.parse(updated_at)) return
  device.write(keyFor(account), JSON.stringify({ ...draft, at: laterThan(updated_at), sentAt: undefined }))
}

/** Differs from every sheet: restored work is unsaved whatever its boxes say. */
export const markRestored = (): void => markSheetSaved('restored')

export function wireDraft(): void {
  for (const view of ['v-sheet', 'v-sum']) for (const type of ['input', 'change']) $(view).addEventListener(type, draftSave)
  addEventListener('pagehide', draftFlush)
  addEventListener('beforeunload', event => { if (!LEAVING && sheetDirty()) event.preventDefault() })
}
