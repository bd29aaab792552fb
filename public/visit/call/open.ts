// Opens a call: the one that was saved, or held on this device, or a new one.
import { isLive, typedOf } from '../../data/index.ts'
import { boxOf, tell } from '../../page/index.ts'
import { rnBookedWeek, rnPushView, rnToday, rnViewUrl } from '../../session/index.ts'
import { $, assign, rnBackLayerLeft, rnBarDone, rnLoading, whenIdle } from '../../theme/index.ts'
import { keyOf, loadCanon } from '../catalogue.ts'
import { allowDraft, draftClear, markSheetSaved, restoreDraft, type Restored } from '../draft.ts'
import { callsOf, soldSinceStock } from '../held/jobs.ts'
import { sayHeldDocs } from '../held/screen.ts'
import { keepHistory, paintLastNote } from '../history.ts'
import { blankLine, markDecided } from '../lines.ts'
import { backToPick, showPick } from '../list/list.ts'
import { arrivalsFor, stockRead } from '../list/load.ts'
import { keepPaper } from '../paper/load.ts'
import { keepPricing } from '../pricing.ts'
import { arrivedFill, takeOffOrder, takeOffUnwanted } from '../requests/fill.ts'
import { wasTurnedDownSince } from '../requests/arrivals.ts'
import { keepRequests } from '../requests/load.ts'
import { renderSheet } from '../sheet/draw.ts'
import { typeNotNumbers } from '../sheet/typed.ts'
import { accountWith, changed, page, type Account, type Visit } from '../state.ts'
import { asking, isShowing, show } from '../views.ts'
import { preparePaper, warmPause } from '../warm.ts'
import { choose, type Chosen, type OpenOptions } from './choose.ts'
import { drawHead } from './head.ts'
import { shelfChangesOf, stateAsRead } from './job.ts'
import { linesOfCall, readSheet } from './read.ts'
import { sayCallMissing, sayRestored } from './restored.ts'

/** A new call at the store, dated today. */
const newVisit = (account: Account): Visit => ({
  id: null,
  newId: crypto.randomUUID(),
  account_id: account.id,
  ...typedOf({ visit_date: rnToday(), week_ending: rnBookedWeek() }),
  status: 'open',
  outcome: null,
  outcome_reason: null,
  visited_by: null,
  source: 'app',
  carried_by_rep: false,
  updated_at: null,
  created_at: null,
})

/** Unlocks the sheet. From here on, what the rep types is kept in a draft. */
function goOn(): void {
  $('v-sheet').inert = false
  allowDraft(true)
}

/**
 * Guesses which call will open, by what the Visits list knows: its id, or null for a new one. Mostly that is right, so that call's sheet is read at
 * once.
 */
const expectedCall = ({ id }: Account, { startsNew, visit, resumes }: OpenOptions): string | null =>
  startsNew ? null : (visit ?? resumes ?? callsOf(id).find(({ status }) => status === 'open')?.id ?? null)

/**
 * Runs when the rep was asked which call to open, and went back. Takes the store out of the browser's history again, so that Back doesn't lead there.
 */
async function decline({ isInAddress }: OpenOptions): Promise<void> {
  await rnBackLayerLeft()
  if (!isInAddress) return history.back()
  history.replaceState({}, '', rnViewUrl({ t: page.TERR?.id }))
  showPick()
}

/** All that was read for a call's sheet. */
type Sheet = Awaited<ReturnType<typeof readSheet>>

/** What could not be read of a call, and why; null if nothing is missing. */
function unreadOf({ id }: Account, { lines, whyNoShelf }: Sheet): string | null {
  if (lines?.error) return `lines of this visit: ${lines.error.message}`
  // A throw-away account needs no shelf.
  return whyNoShelf && !page.THROW.has(id) ? `shelf of this store: ${whyNoShelf}` : null
}

/** Goes back to the Visits list, and says there why the call doesn't open. */
function refuse(why: string): void {
  backToPick()
  tell('pickMsg', why)
}

/** Finds out which call of the store to open, reads it, and shows its sheet. */
async function open(account: Account, how: OpenOptions): Promise<void> {
  // Tells later whether the rep still waits for this call, and has asked for no other view.
  const isWanted = asking()
  warmPause()
  // The id of the call that will probably open; null for a new one.
  const guess = expectedCall(account, how)
  const earlyRead = readSheet(account.id, guess)
  // If the rep goes elsewhere, nobody waits for this reading any more, and the browser would report its error as one that nobody has handled.
  earlyRead.catch(() => {})
  // The data for making paper without signal is read when nothing else loads.
  void whenIdle().then(() => preparePaper(account.id).catch(() => {}))
  const chosen = await choose(account, how)
  if (!isWanted()) return
  // Whoever doesn't start clean after all stays on the sheet, with what was typed.
  if (!chosen && how.startsNew && how.fromHistory)
    return openAccount(account.id, { fromHistory: true, resumes: page.VISIT?.id })
  if (!chosen) return decline(how)
  // `call`: the saved call that opens; null for a new one. `merged`: what became of the merge, if the rep has merged the store's calls.
  const { call, merged } = chosen
  // The call was to be opened again after its save, but the signal has gone. The sheet stays, because the device's copy is older.
  if (how.visit && !chosen.isLive) return goOn()
  // The store may have an open call that the server refuses to show. No new one is opened beside it, or the rep might count the shelf for nothing.
  if (chosen.refused) return refuse(`Could not read the open visits of this store: ${chosen.refused}`)
  const id = call?.visit.id ?? null
  page.ACCOUNT = account
  const sheet = await (id === guess && !merged ? earlyRead : readSheet(account.id, id))
  await Promise.all([how.list, loadCanon(), stockRead])
  if (!isWanted()) return
  // Whether the call's lines are up to date, and not from the device's copy.
  const isKnown = !call || !!call.held || isLive(sheet.lines!)
  if (how.visit && !isKnown) return goOn()
  const unread = call?.held ? null : unreadOf(account, sheet)
  if (unread) return refuse(`${merged ? `${merged.words} ` : ''}Could not read the ${unread}`)
  // The unsaved work that is back on the sheet; null if there is none.
  const restored = fillSheet(account, chosen, sheet, how, isKnown)
  // The old view stays until the loading bar is done. A page that was opened at this store has no old view.
  if (!how.isInAddress) await rnBarDone()
  if (!isWanted()) return
  if (!isShowing('sheet') || !how.visit) {
    show('sheet')
    // The sheet is scrolled up only now, because a hidden box can't be scrolled. A page that has just opened is at the top anyway.
    if (!how.isInAddress) $('sheetBox').scrollTo(0, 0)
  }
  goOn()
  sayOpened(account, chosen, how, restored)
}

/**
 * Says above the sheet what the rep has to know of it: unsaved work that is back, an open call that isn't on this device, and what became of a merge.
 */
function sayOpened(
  account: Account,
  { call, copiedAt, merged, isLive: hasSignal }: Chosen,
  { startsNew }: OpenOptions,
  restored: Restored | null,
): void {
  if (restored) sayRestored(restored, () => void openAccount(account.id, { fromHistory: true, startsNew: true }))
  else if (!call && !startsNew && !hasSignal && !copiedAt) sayCallMissing(account)
  if (!merged) return
  if (!restored) return tell('sheetMsg', merged.words, merged.isGood ? 'ok' : 'bad')
  $('sheetMsg').append(` ${merged.words}`)
  $('sheetMsg').classList.toggle('busy', merged.isGood)
}

/**
 * Fills the sheet with the call and the rep's unsaved work on it. Returns that work, or null if there is none. `isKnown`: the call's lines are new,
 * held here or the server's, and not from the device's copy.
 */
function fillSheet(
  account: Account,
  chosen: Chosen,
  sheet: Sheet,
  { startsNew }: OpenOptions,
  isKnown: boolean,
): Restored | null {
  // A part may be typed below the sheet and not added yet. It stays when the same store is opened again, unless the rep starts a new call there.
  if (startsNew || page.VISIT?.account_id !== account.id) boxOf('addPart').value = boxOf('addQty').value = ''
  keepCall(account, chosen, sheet, isKnown)
  keepPaper(sheet.paper)
  keepRequests(sheet.requests)
  keepHistory(sheet.history)
  if (sheet.pricing) keepPricing(sheet.pricing)
  if (startsNew && !chosen.draft) draftClear(account.id)
  // `keepRequests` has to run first: it notes on `page` what the store has turned down, and the merge takes that off the order.
  const restored = mergeDraft(chosen)
  arrivedFill()
  markDecided(page.LINES)
  typeNotNumbers()
  drawHead({ isHeld: !!chosen.call?.held, copyAt: page.OPEN_FROM_COPY })
  paintLastNote(sheet.note)
  // `markSheetSaved` notes the sheet as it is now: later changes count as unsaved. The boxes in the head belong to the sheet, so they are filled
  // first.
  markSheetSaved()
  renderSheet({ comesIn: !isShowing('sheet') })
  void changed('paper')
  void sayHeldDocs()
  return restored
}

/** Puts the call onto `page`: a saved one with its lines, or a new one with an empty line for each part on the shelf. */
function keepCall(account: Account, { call, draft, copiedAt, isAnew }: Chosen, sheet: Sheet, isKnown: boolean): void {
  // Goods that the store turned down after `heard_until` come off the call's order. All orders of a new call come from its draft, so it takes over
  // the draft's `heard_until`.
  const visit = call ? { ...call.visit } : { ...newVisit(account), isAnew, heard_until: draft?.head.heard_until }
  // `unshown`: saved lines that the sheet doesn't show.
  const { lines, unshown } = call
    ? linesOfCall(call, sheet.lines?.data ?? [])
    : { lines: (page.SHELVES.get(account.id) ?? []).map(blankLine), unshown: [] }
  assign(page, {
    VISIT: visit,
    LINES: lines,
    READONLY: false,
    OPEN_FROM_COPY: copiedAt,
    BORN_HERE: call ? !!call.held?.payload.born : true,
    // The arrived special orders that the Visits list knows, without those that this device has sold to the store already.
    ARRIVED: arrivalsFor(account.id).filter(({ part_no }) => !soldSinceStock(keyOf(part_no), visit.id, account.id)),
    REQS: new Map(),
    ASKED: [],
    HEARD_UNTIL: call?.visit.heard_until ?? null,
  })
  // The call and its lines came with two answers. If somebody has saved the call in between, the two don't belong together.
  const areOneSave = () => !sheet.lines?.data.some(row => row.rn_visits.updated_at !== visit.updated_at)
  visit.known = stateAsRead(account, visit, lines, unshown, !call?.held && !copiedAt && isKnown && areOneSave())
  if (call?.held) visit.known.shelf = shelfChangesOf(call.held.payload)
  // The database has opened this call because a special order has arrived. The rep begins it now, so it gets today's date. A save sends that as a
  // change.
  if (call && visit.source === 'app' && visit.visited_by === null)
    assign(visit, { visit_date: rnToday(), week_ending: rnBookedWeek() })
}

/**
 * Merges the draft into the call on `page`, and takes goods off the order that the store has turned down since the order was saved. Returns what the
 * draft has changed.
 */
function mergeDraft({ call, draft }: Chosen): Restored | null {
  const visit = page.VISIT!
  const turnedDown = page.ARRIVED.filter(wasTurnedDownSince)
  // Turned-down goods come off a saved order before the draft is merged: if the rep has typed the order again in the draft, it stays.
  if (call) takeOffOrder(turnedDown)
  const restored = draft ? restoreDraft(draft, visit, page.LINES, call?.held?.payload) : null
  if (restored) page.LINES = restored.lines
  // A new call has no orders but those of its draft, so turned-down goods come off after the merge. What the page had filled in on the draft of any
  // call is taken back if its goods are gone.
  takeOffUnwanted(call ? [] : turnedDown)
  return restored
}

/** Opens a call at a store. `id`: the store's. */
export async function openAccount(id: string, how: OpenOptions = {}): Promise<void> {
  const account = accountWith(id)
  if (!account) return
  if (!how.fromHistory && !how.isInAddress) rnPushView({ t: page.TERR?.id, a: id })
  // Another call may still be on screen. It is locked until the new one is there: what was typed now would be saved with neither.
  allowDraft(false)
  $('v-sheet').inert = true
  rnLoading(true)
  try {
    await open(account, how)
  } finally {
    rnLoading(false)
  }
}
