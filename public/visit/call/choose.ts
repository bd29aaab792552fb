// Which call somebody means: the one that was saved, one of several, or a new one.
import { rnCallOnFile, type VisitJob } from '../../data/index.ts'
import { askChoice, client } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { counted, html, rnBarFinish, rnConfirm } from '../../theme/index.ts'
import { draftOf, isOf } from '../draft.ts'
import { shortDate } from '../figures.ts'
import { loadList } from '../list/load.ts'
import type { Account } from '../state.ts'
import { mergeSavedVisits, type Merged } from './merge.ts'
import { openCalls, type OpenCall } from './read.ts'

async function linesOn({ visit, held }: OpenCall): Promise<number | null> {
  if (held) return held.payload.rows.length
  return (await client.from('rn_visit_lines').select('id', { count: 'exact', head: true }).eq('visit_id', visit.id))
    .count
}

/** `typed`: what becomes of that. */
async function severalVisits(
  account: Account,
  calls: OpenCall[],
  typed: string | null,
): Promise<'newest' | 'merge' | 'new' | null> {
  const sizes = await Promise.all(calls.map(linesOn))
  const isOneWeek = new Set(calls.map(({ visit }) => visit.week_ending)).size === 1
  // What only this device has can't be moved about on the server.
  const canMerge = calls.length > 1 && isOneWeek && calls.every(({ held }) => !held)
  return askChoice(
    `${account.name} has ${counted(calls.length, 'visit')} saved`,
    html`<ul>${calls.map(
      ({ visit }, i) =>
        html`<li>${visit.visit_date}${
          visit.week_ending && visit.week_ending !== visit.visit_date && ` → week ending ${visit.week_ending}`
        }${sizes[i] !== null && ` — ${counted(sizes[i]!, 'line')}`}</li>`,
    )}</ul>
    ${!isOneWeek && html`<p>These cannot be merged: they have different week endings, which is usually deliberate — a call this week invoiced into next.</p>`}
    ${typed && html`<p>${typed}</p>`}
    <p>A new visit is a separate call. The saved ones are left exactly as they are.</p>`,
    [
      { answer: 'newest', words: 'Open the most recent', cls: 'go' },
      ...(canMerge ? [{ answer: 'merge' as const, words: `Merge the ${calls.length} into one` }] : []),
      { answer: 'new', words: 'Start a new visit alongside' },
    ],
  )
}

export interface How {
  /** The address names the account already. */
  named?: boolean
  /** It does, and nothing is asked. */
  fromHistory?: boolean
  /** A blank call beside whatever is saved. */
  fresh?: boolean
  /** The call that is wanted: it was just saved. */
  visit?: string | null
  /** The row that was pressed. Of several the latest one's asks, an older one's opens its own call. */
  resumes?: string | null
  /** The list is being read meanwhile, and with it the store's shelf. */
  list?: Promise<unknown>
}

export interface Chosen {
  call: OpenCall | null
  /** What was typed here and never saved, where it is this call's. */
  draft?: VisitJob | null
  copyAt: number | true | null
  merged: Merged | null
  isLive: boolean
  refused?: string | null
  isAnew?: boolean
}

/** A draft is for a new call where its own was never saved, or is gone. On one that was finished it was for that call. */
async function isForNew(draft: VisitJob | null, calls: OpenCall[]): Promise<boolean> {
  if (!draft || calls.some(({ visit }) => isOf(draft, visit))) return false
  if (draft.head.status === 'complete') return true
  const { data } = await rnCallOnFile(client, draft.head.id)
  return data ? !data.length : !!draft.born
}

const typedOn = ({ head }: VisitJob): string => shortDate(rnToday(head.updated_at))

/** A store has one draft on each device. A blank call takes its place, and another one as soon as somebody types on it. */
function mayDiscard(draft: VisitJob, act: string, { name }: Account, when = ''): Promise<boolean> {
  rnBarFinish()
  return rnConfirm(
    `${act} at ${name}?\n\nWhat you typed there on ${typedOn(draft)} was never saved, and is thrown away${when}. To keep it, open its visit and save it first.`,
    { ok: act, cancel: 'Back', danger: true },
  )
}

/** Null when the person goes back. */
export async function choose(account: Account, { fromHistory, fresh, visit, resumes }: How): Promise<Chosen | null> {
  const { calls, copyAt, isLive, refused } = await openCalls(account.id)
  if (fresh) {
    const typed = !fromHistory && draftOf(account.id)
    if (typed && !(await mayDiscard(typed, 'Start new', account))) return null
    return { call: null, copyAt: null, merged: null, isLive, isAnew: calls.length > 0 }
  }
  const older = calls.slice(1).find(call => call.visit.id === resumes)
  const newest = calls.find(call => call.visit.id === visit) ?? older ?? calls[0] ?? null
  if (!newest && refused) return { call: null, copyAt, merged: null, isLive, refused }
  const draft = draftOf(account.id)
  const its = draft && calls.find(call => isOf(draft, call.visit))
  if (older && its && its !== older) {
    const act = `Open the visit of ${older.visit.visit_date}`
    if (!(await mayDiscard(draft, act, account, ' once you type on this one'))) return null
  }
  const isNew = !visit && !older && (await isForNew(draft, calls))
  const draftFor = (call: OpenCall | null) => (draft && (call ? isOf(draft, call.visit) : isNew) ? draft : null)
  if (fromHistory || visit || older || calls.length + Number(isNew) < 2) {
    const call = isNew ? null : newest
    return { call, draft: draftFor(call), copyAt, merged: null, isLive }
  }
  // No bar runs behind a question.
  rnBarFinish()
  const on = isNew ? 'the new visit' : its ? `the visit of ${its.visit.visit_date}` : null
  const typed =
    on && `What you typed here on ${typedOn(draft!)} was never saved. It is on ${on}, until you type on another one.`
  const answer = await severalVisits(account, calls, typed)
  if (!answer) return null
  const merged = answer === 'merge' ? await mergeSavedVisits(calls.map(call => call.visit)) : null
  // The list and the columns of past calls know of those that went.
  if (merged) await loadList()
  const call = answer === 'new' || merged?.areGone ? null : newest
  return { call, draft: draftFor(call), copyAt, merged, isLive, isAnew: !call }
}
