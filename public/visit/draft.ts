// What was typed and never saved: kept on this device per account, and laid back onto the call that it was typed on.
import { isOwn, type KnownCall } from '../data/index.ts'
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
  /** What the shelf said of it. */
  shelfPar?: number | null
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
  /** The moment of the save that took it along, until that has ended. */
  sentAt?: string
  /** Seen on file since, with nothing typed after that. */
  landed?: boolean
  visit_date: string
  week_ending: string
  notes: string
  lines: Record<string, DraftLine>
  /** The call as its sheet had it: what is the same as then was not typed. */
  known?: KnownCall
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

/** What a rep can change here. The marks that the page sets for itself are left out: a value typed back is no change. */
export const sheetSnapshot = (): string =>
  JSON.stringify([
    boxOf('visitDate').value,
    boxOf('weekEnding').value,
    boxOf('visitNotes').value,
    page.LINES.map(line => [
      line.part_no,
      line.counted,
      line.ordered,
      line.par_at_visit,
      line.deactivate,
      line.note?.trim() || null,
    ]),
  ])

export const markSheetSaved = (as = sheetSnapshot()): void => {
  SHEET_SAVED = as
}
export const sheetChanged = (): boolean => !page.READONLY && SHEET_SAVED !== null && sheetSnapshot() !== SHEET_SAVED
/** Only what is on screen counts: what was left for the list is in the draft. */
export const sheetDirty = (): boolean => (isShowing('sheet') || isShowing('sum')) && sheetChanged()

/** A figure that was cleared is a change, too: what the call has of the line would else come back. */
const isTouched = (line: Line) =>
  !!line.id ||
  line.counted !== null ||
  line.ordered !== null ||
  line.parChanged ||
  line.deactivate ||
  line.newShelf ||
  !!line.note?.trim()

const asDrafted = (line: Line): DraftLine => ({
  counted: line.counted,
  ordered: line.ordered,
  edited: line.edited,
  par: line.par_at_visit,
  parChanged: line.parChanged,
  shelfPar: page.SHELVES.get(page.VISIT?.account_id ?? '')?.find(({ id }) => id === line.shelf_id)?.par,
  deactivate: line.deactivate,
  note: line.note,
  ...(!line.shelf_id && {
    added: line.newShelf,
    part_no: line.part_no,
    product_id: line.product_id,
    service_label: line.service_label,
  }),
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
  // Typed on after the call was closed, though something about that failed: it is for the next one.
  const isClosed = visit.status === 'complete'
  const draft: Draft = {
    visitId: isClosed ? null : visit.id,
    newId: isClosed ? undefined : visit.newId,
    at: laterThan(visit.updated_at),
    visit_date: boxOf('visitDate').value,
    week_ending: boxOf('weekEnding').value,
    notes: boxOf('visitNotes').value,
    lines: Object.fromEntries(page.LINES.filter(isTouched).map(line => [keyOf(line.part_no), asDrafted(line)])),
    known: visit.known,
  }
  // Also written when a box is left or the signal returns: that is no typing, and yesterday's counts stay yesterday's.
  if (DRAFT_OWN && device.read(keyFor(visit.account_id)) === JSON.stringify({ ...draft, at: DRAFT_OWN })) return
  DRAFT_OWN = draft.at
  device.write(keyFor(visit.account_id), JSON.stringify(draft))
}

export function draftSave(): void {
  if (!DRAFT_ARMED || page.READONLY) return
  clearTimeout(DRAFT_T)
  DRAFT_T = window.setTimeout(write, 250)
}

/** Writes at once what waits to be written. */
export const draftFlush = (): void => {
  if (DRAFT_T !== undefined) write()
}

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

/** A save takes the draft along, in several requests: the page may be closed between any two. */
export function markSent({ account_id: account }: Visit, sentAt: string): void {
  const draft = draftOf(account)
  if (draft && draft.at === DRAFT_OWN) device.write(keyFor(account), JSON.stringify({ ...draft, sentAt }))
}

/** After a save: what it did not take, or was typed since, stays and belongs to the call as it is named now. */
export function settleDraft(visit: Visit, sentAt: string, isWhole = true): void {
  const { account_id: account, id, newId } = visit
  draftFlush()
  const draft = draftOf(account)
  if (!draft || (draft.at !== DRAFT_OWN && !isOf(draft, id) && !isOf(draft, newId))) return
  const isTakenBack = draft.at === DRAFT_OWN && page.VISIT === visit && !sheetChanged()
  const isNewer = Date.parse(draft.at) > Date.parse(sentAt)
  if (isWhole && (!isNewer || isTakenBack)) return device.remove(keyFor(account))
  const at = isNewer ? draft.at : laterThan(sentAt)
  if (draft.at === DRAFT_OWN) DRAFT_OWN = at
  device.write(keyFor(account), JSON.stringify({ ...draft, visitId: id, at }))
}

/** The call that the draft was typed on. Of a new one a save that nobody heard of may have landed. */
export function draftedOn(account: string): string | null {
  const draft = draftOf(account)
  return draft?.visitId ?? draft?.newId ?? null
}

/** That call is there, though nobody heard of its first save: what was typed on it is not for another new one. */
export function claimDraft(account: string, savedAt: string | null): void {
  const draft = draftOf(account)!
  if (draft.visitId) return
  const landed = Date.parse(draft.at) <= Date.parse(savedAt ?? '')
  device.write(keyFor(account), JSON.stringify({ ...draft, visitId: draft.newId, landed }))
}

/** That call is not open any more: what was typed after its first save, or on one that was thrown away elsewhere, is for another one. */
export function freeDraft(account: string, savedAt: string | null): void {
  const { newId: _, ...draft } = draftOf(account)!
  if (!!draft.visitId === !!savedAt) return
  if (savedAt ? Date.parse(draft.at) <= Date.parse(savedAt) : draft.landed) device.remove(keyFor(account))
  else device.write(keyFor(account), JSON.stringify({ ...draft, visitId: null }))
}

/** When counts were typed on a call that was never saved, and is not among these. */
export function typedAnew(account: string, known: { id: string }[]): string | null {
  const draft = draftOf(account)
  return draft && !draft.visitId && Object.keys(draft.lines).length && !known.some(({ id }) => isOf(draft, id))
    ? draft.at
    : null
}

export interface Restored {
  n: number
  at: string
  date: string
  isOld: boolean
}

/** Lays the account's draft onto the call, when it is that call's and nothing was saved after it. */
export function restoreDraft(account: string, visit: Visit, lines: Line[]): Restored | null {
  DRAFT_OWN = null
  const draft = draftOf(account)
  if (!draft || !(visit.id ? isOf(draft, visit.id) : !draft.visitId)) return null
  const byKey = new Map(lines.map(line => [keyOf(line.part_no), line]))
  const shelf = page.SHELVES.get(account) ?? []
  const onShelf = (key: string) => shelf.find(({ part_no }) => keyOf(part_no) === key)
  let entries = Object.entries(draft.lines)
  const savedAt = Date.parse(visit.updated_at ?? '')
  const isSent = Date.parse(draft.sentAt ?? '') === savedAt
  /** Somebody has saved the call since: where they wrote into the same box, theirs is the later figure. */
  const isLate = !isSent && Date.parse(draft.at) <= savedAt
  if (isLate && !draft.known) return null
  if (isSent && Date.parse(draft.at) <= savedAt) {
    // Of its own save, the shelf may still lack what was changed of it.
    entries = entries.filter(([key, { par, parChanged, deactivate, added }]) => {
      const row = onShelf(key)
      return row ? deactivate || (parChanged && row.par !== par) : !!added
    })
  }
  if (!entries.length) {
    // All of it is on file, though nobody heard of the save.
    if (draft.sentAt) device.remove(keyFor(account))
    return null
  }
  if (!visit.id) visit.newId = draft.newId ?? visit.newId
  let n = 0
  for (const [key, entry] of entries) {
    const there = byKey.get(keyOf(entry.part_no ?? key))
    // The shelf has dropped it since.
    if (!there && !entry.part_no) continue
    const line = there ?? {
      ...looseLine(entry.part_no!, entry.product_id ?? null, entry.service_label ?? null, lines.length),
      par_at_visit: entry.par,
      newShelf: !!entry.added,
    }
    // Another tab may have saved the rest of the line since this one was opened.
    const was = draft.known?.rows.find(row => keyOf(String(row.part_no)) === key) ?? {
      par_at_visit: isLate ? entry.shelfPar : undefined,
    }
    const isTyped = (name: 'counted' | 'ordered' | 'par_at_visit' | 'note', figure: number | string | null) =>
      !draft.known || isOwn(figure, line[name], was[name], isLate)
    // The call may have the stock level, and the shelf still lack it.
    const isWaiting = onShelf(key)?.par === entry.shelfPar && entry.par !== entry.shelfPar
    const typed = {
      ...(isTyped('counted', entry.counted) && { counted: entry.counted }),
      ...(isTyped('ordered', entry.ordered) && { ordered: entry.ordered }),
      ...(entry.parChanged &&
        (isWaiting || isTyped('par_at_visit', entry.par)) && { par_at_visit: entry.par, parChanged: true }),
      ...(entry.note && isTyped('note', entry.note) && { note: entry.note }),
      ...((entry.deactivate || !isLate) && line.deactivate !== !!entry.deactivate && { deactivate: entry.deactivate }),
    }
    if (!Object.keys(typed).length && !entry.added) continue
    Object.assign(line, typed, { newShelf: !!entry.added && !line.shelf_id })
    if (line.ordered === entry.ordered) line.edited = entry.edited
    if (!there) lines.push(line)
    n += 1
  }
  if (!n) return null
  DRAFT_OWN = draft.at
  const day = rnToday(draft.at)
  const head = visit.id ? draft.known?.head : null
  for (const name of ['visit_date', 'week_ending', 'notes'] as const)
    if (draft[name] && isOwn(draft[name], visit[name], head?.[name], isLate)) visit[name] = draft[name]
  return { n, at: draft.at, date: draft.visit_date || day, isOld: !visit.id && day < rnToday() }
}

/** Differs from every sheet: restored work is unsaved whatever its boxes say. */
export const markRestored = (): void => markSheetSaved('restored')

export function wireDraft(): void {
  for (const view of ['v-sheet', 'v-sum'])
    for (const type of ['input', 'change']) $(view).addEventListener(type, draftSave)
  addEventListener('pagehide', draftFlush)
}
