// Finds out which call the rep wants: a saved one, or a new one. Where a store has several, the rep is asked.
import { rnCallOnFile, type VisitJob } from '../../data/index.ts'
import { askChoice, client } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { counted, html, rnBarFinish, rnConfirm } from '../../theme/index.ts'
import { draftOf, isDraftOf, typistOf, type Draft } from '../draft.ts'
import { clockOf, shortDate } from '../figures.ts'
import { replaceableOn } from '../held/jobs.ts'
import { loadList } from '../list/load.ts'
import type { Account } from '../state.ts'
import { mergeSavedVisits, type Merged } from './merge.ts'
import { findOpenCalls, type OpenCall } from './read.ts'

/** How many lines a call has; null if that could not be read. */
async function lineCountOf({ visit, held }: OpenCall): Promise<number | null> {
  if (held) return held.payload.rows.length
  return (await client.from('rn_visit_lines').select('id', { count: 'exact', head: true }).eq('visit_id', visit.id))
    .count
}

/** What tells an open call from the store's others: its day and, if another one has the same day, when it was last saved. */
function nameOf({ visit_date, updated_at }: OpenCall['visit'], calls: OpenCall[]): string {
  const sameDay = calls.filter(({ visit }) => visit.visit_date === visit_date)
  return visit_date + (sameDay.length > 1 ? `, saved ${clockOf(updated_at)}` : '')
}

/**
 * Asks which of the saved calls to open, or whether to merge them or to begin a new one. `typed`: a sentence on where unsaved work is, or null.
 * `main`: the answer whose button is blue and has the focus. Answers the id of a call, "merge" or "new"; null when the rep goes back.
 */
async function askWhichOpen(
  account: Account,
  calls: OpenCall[],
  typed: string | null,
  main = calls[0]?.visit.id,
): Promise<string | null> {
  // The loading bar stops while the rep is asked.
  rnBarFinish()
  const lineCounts = await Promise.all(calls.map(lineCountOf))
  const isOneWeek = new Set(calls.map(({ visit }) => visit.week_ending)).size === 1
  // The server merges calls, so none of them may have a save that is still held on this device.
  const canMerge = calls.length > 1 && isOneWeek && calls.every(({ held }) => !held)
  return askChoice(
    `${account.name} has ${counted(calls.length, 'visit')} saved`,
    html`<ul>${calls.map(
      ({ visit }, i) =>
        html`<li>${nameOf(visit, calls)}${
          visit.week_ending && visit.week_ending !== visit.visit_date && ` → week ending ${visit.week_ending}`
        }${lineCounts[i] !== null && ` — ${counted(lineCounts[i]!, 'line')}`}</li>`,
    )}</ul>
    ${!isOneWeek && html`<p>These cannot be merged: they have different week endings, which is usually deliberate — a call this week invoiced into next.</p>`}
    ${canMerge && html`<p>Merging keeps only the latest count and order of each part.</p>`}
    ${typed && html`<p>${typed}</p>`}
    <p>${
      replaceableOn(account.id, rnToday())
        ? "Without signal, a new visit takes the place of today's, which is only on this device."
        : 'A new visit is a separate call. The saved ones are left exactly as they are.'
    }</p>`,
    [
      ...calls.map(({ visit }, i) => ({
        answer: visit.id,
        words: i ? `Open the visit of ${nameOf(visit, calls)}` : 'Open the most recent',
      })),
      ...(canMerge ? [{ answer: 'merge', words: `Merge the ${calls.length} into one` }] : []),
      { answer: 'new', words: 'Start a new visit alongside' },
    ].map(choice => ({ ...choice, ...(choice.answer === main ? { cls: 'go' } : { isCostly: true }) })),
  )
}

/** How a store's call is to be opened. */
export interface OpenOptions {
  /** The page's address names the store already, so the browser's history gets no new entry. */
  isInAddress?: boolean
  /**
   * The call is opened by the browser's Back or Forward, or opened again: the address names the store already, and the rep isn't asked which of
   * several calls to open.
   */
  fromHistory?: boolean
  /** Opens a new call, beside those that are saved. */
  startsNew?: boolean
  /** The id of a call that was just saved, to be opened again. */
  visit?: string | null
  /**
   * The id of the call whose row was pressed, or that was on screen before the browser's Back or Forward. If the store has several open calls, a
   * press on the latest one first asks the rep which one to open. An older one opens at once.
   */
  resumes?: string | null
  /** The Visits list, while it is being read again. The sheet waits for it. */
  list?: Promise<unknown>
}

/** The call that opens, and what is known of it. */
export interface Chosen {
  /** The saved call to open; null for a new one. */
  call: OpenCall | null
  /** The unsaved work on this device, if it belongs to this call. */
  draft?: Draft | null
  /** If the store's open calls come from the device's copy: when that was made, or true if that isn't known. Else null. */
  copiedAt: number | true | null
  /** What became of the merge, if the rep has chosen to merge the store's calls. */
  merged: Merged | null
  /** The server has answered, and not the device's copy. */
  isLive: boolean
  /** Why the server refused to list the store's open calls. */
  refused?: string | null
  /** The rep has chosen to begin a new call beside an open one. */
  isAnew?: boolean
}

/**
 * Whether a draft belongs on a new call: its own call was never saved, was discarded, or was complete already when the rep typed. If its call was
 * finished only after that, the rep meant that call, so the draft isn't put onto a new one.
 */
async function isForNew(draft: VisitJob | null, calls: OpenCall[]): Promise<boolean> {
  if (!draft || calls.some(({ visit }) => isDraftOf(draft, visit))) return false
  if (draft.head.status === 'complete') return true
  const { data } = await rnCallOnFile(client, draft.head.id)
  return data ? !data.length : !!draft.born
}

/** The day on which a draft was typed, for instance 9/23. */
const typedOn = ({ head }: VisitJob): string => shortDate(rnToday(head.updated_at))

/**
 * Asks before a store's draft is lost. A device keeps one for each store: a new call deletes it, and typing on another call replaces it. `act`: what
 * the rep is about to do, for instance "Start new".
 */
export function mayLoseDraft(draft: Draft, act: string, { name }: Account, when = ''): Promise<boolean> {
  rnBarFinish()
  return rnConfirm(
    `${act} at ${name}?\n\nWhat ${typistOf(draft)} typed there on ${typedOn(draft)} was never saved, and will be lost${when}. To keep it, save that visit first.`,
    { ok: act, cancel: 'Go back', danger: true },
  )
}

/** Finds out which call to open, and asks the rep where that isn't clear. Null when the rep goes back. */
export async function choose(
  account: Account,
  { fromHistory, startsNew, visit, resumes }: OpenOptions,
): Promise<Chosen | null> {
  // `copiedAt`: when the device's copy was made, if the calls come from it. `isLive`: the server has answered. `refused`: why it listed no calls.
  const { calls, copiedAt, isLive, refused } = await findOpenCalls(account.id)
  if (startsNew) {
    const typed = !fromHistory && draftOf(account.id)
    if (typed && !(await mayLoseDraft(typed, 'Start new', account))) return null
    // Without signal, the new call would take the place of today's if that is only on this device, so the rep is asked.
    const answer = replaceableOn(account.id, rnToday()) ? await askWhichOpen(account, calls, null) : 'new'
    if (!answer) return null
    const call = calls.find(({ visit: { id } }) => id === answer) ?? null
    const draft = typed && call && isDraftOf(typed, call.visit) ? typed : null
    return { call, draft, copiedAt: call && copiedAt, merged: null, isLive, isAnew: calls.length > 0 }
  }
  // The open call whose row the rep has pressed, if that isn't the latest one.
  const older = calls.slice(1).find(call => call.visit.id === resumes)
  // The saved call that opens, unless the rep chooses otherwise below.
  const savedCall = calls.find(call => call.visit.id === visit) ?? older ?? calls[0] ?? null
  if (!savedCall && refused) return { call: null, copiedAt, merged: null, isLive, refused }
  const draft = draftOf(account.id)
  // The open call that the draft belongs to.
  const draftCall = draft && calls.find(call => isDraftOf(draft, call.visit))
  if (older && draftCall && draftCall !== older) {
    const act = `Open the visit of ${older.visit.visit_date}`
    if (!(await mayLoseDraft(draft, act, account, ' once you type on this one'))) return null
  }
  const isDraftForNew = !visit && !older && (await isForNew(draft, calls))
  // The draft, if it belongs to `call`. Null stands for a new call.
  const draftFor = (call: OpenCall | null) =>
    draft && (call ? isDraftOf(draft, call.visit) : isDraftForNew) ? draft : null
  if (fromHistory || visit || older || calls.length + Number(isDraftForNew) < 2) {
    const call = isDraftForNew ? null : savedCall
    return { call, draft: draftFor(call), copiedAt, merged: null, isLive }
  }
  // On which call the unsaved work is, in words; null if there is none.
  const draftPlace = isDraftForNew
    ? 'the new visit'
    : draftCall
      ? `the visit of ${nameOf(draftCall.visit, calls)}`
      : null
  // What the rep is told about the unsaved work; null if there is none.
  const typed =
    draftPlace &&
    `What ${typistOf(draft)} typed here on ${typedOn(draft!)} was never saved. You will find it on ${draftPlace}. If you type on another visit, it is lost.`
  // The blue button leads to the unsaved work, unless a new visit would take the place of another one.
  const isNewSafe = isDraftForNew && !replaceableOn(account.id, rnToday())
  const answer = await askWhichOpen(account, calls, typed, isNewSafe ? 'new' : draftCall?.visit.id)
  if (!answer) return null
  const wanted = answer === 'merge' ? savedCall : (calls.find(({ visit: { id } }) => id === answer) ?? null)
  const merged = answer === 'merge' ? await mergeSavedVisits(calls.map(call => call.visit)) : null
  // After a merge, the Visits list is read again. Otherwise it and the sheet's columns of past calls would still show the calls that are gone.
  if (merged) await loadList()
  const call = merged?.allGone ? null : wanted
  return { call, draft: draftFor(call), copiedAt, merged, isLive, isAnew: !call }
}
