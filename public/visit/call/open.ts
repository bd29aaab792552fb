// Opens a call: the one that was saved, or held on this device, or a new one.
import { askChoice, client, tell } from '../../page/index.ts'
import { rnPayWeek, rnPushView, rnToday } from '../../session/index.ts'
import { $, counted, element, html, rnBarDone, rnBarFinish, rnLoading } from '../../theme/index.ts'
import {
  armDraft,
  draftClear,
  draftedNew,
  draftSave,
  landedNew,
  markRestored,
  markSheetSaved,
  restoreDraft,
  typedAnew,
  type Restored,
} from '../draft.ts'
import { mdOf, shortDate, timeOf, usDateOf } from '../figures.ts'
import { sayHeldDocs } from '../held/screen.ts'
import { lastNoteOf, loadHistory, paintLastNote } from '../history.ts'
import { blankLine, markEdited } from '../lines.ts'
import { callsOf } from '../list/held.ts'
import { backToPick } from '../list/list.ts'
import { loadList } from '../list/load.ts'
import { keepPaper, readPaper } from '../paper/load.ts'
import { loadAccountPricing } from '../pricing.ts'
import { arrivedFill } from '../requests/fill.ts'
import { keepRequests, readRequests } from '../requests/load.ts'
import { knownOf, shelfOf } from '../save/job.ts'
import { renderSheet } from '../sheet/draw.ts'
import { forgetAnchor } from '../sheet/keys.ts'
import { accountWith, changed, page, type Account, type Visit } from '../state.ts'
import { asking, isShowing, show } from '../views.ts'
import { preparePaper, warmPause } from '../warm.ts'
import { severalVisits } from './choose.ts'
import { drawHead } from './head.ts'
import { mergeSavedVisits, type Merged } from './merge.ts'
import { linesOfCall, openCalls, type OpenCall } from './read.ts'

interface How {
  /** The address names the account already. */
  named?: boolean
  /** It does, and nothing is asked. */
  fromHistory?: boolean
  /** A blank call beside whatever is saved. */
  fresh?: boolean
  /** The call that is wanted. */
  visit?: string | null
}

const newVisit = (account: Account): Visit => ({
  id: null,
  newId: crypto.randomUUID(),
  account_id: account.id,
  visit_date: rnToday(),
  week_ending: rnPayWeek(rnToday()),
  status: 'open',
  notes: null,
  outcome: null,
  outcome_reason: null,
  source: 'app',
  carried_by_rep: false,
  updated_at: null,
  created_at: null,
})

interface Chosen {
  call: OpenCall | null
  copyAt: number | true | null
  merged: Merged | null
  isLive: boolean
  refused?: string | null
  isAnew?: boolean
}

async function choose(account: Account, { fromHistory, fresh, visit }: How): Promise<Chosen | null> {
  const { calls, copyAt, isLive, refused } = await openCalls(account.id)
  if (fresh) return { call: null, copyAt: null, merged: null, isLive, isAnew: calls.length > 0 }
  const newest = calls.find(call => call.visit.id === visit) ?? calls[0] ?? null
  if (!newest && refused) return { call: null, copyAt, merged: null, isLive, refused }
  const begun = visit ? null : draftedNew(account.id)
  if (begun && !calls.some(call => call.visit.id === begun)) {
    const { data } = await client.from('rn_visits').select('updated_at').eq('id', begun).maybeSingle()
    if (data) landedNew(account.id, data.updated_at)
  }
  const typed = visit
    ? null
    : typedAnew(
        account.id,
        calls.map(call => call.visit),
      )
  if (fromHistory || visit || calls.length + (typed ? 1 : 0) < 2)
    return { call: typed ? null : newest, copyAt, merged: null, isLive }
  // No bar runs behind a question.
  rnBarFinish()
  const answer = await severalVisits(account, calls, typed)
  if (!answer) return null
  const merged = answer === 'merge' ? await mergeSavedVisits(calls.map(call => call.visit)) : null
  // The list and the columns of past calls know of those that went.
  if (merged) await loadList()
  return { call: answer === 'new' ? null : newest, copyAt, merged, isLive, isAnew: answer === 'new' }
}

/** The sheet takes what is typed. */
function goOn(): void {
  $('v-sheet').inert = false
  armDraft(true)
}

async function open(account: Account, how: How): Promise<void> {
  const isWanted = asking()
  await warmPause()
  const chosen = await choose(account, how)
  if (!isWanted()) return
  if (!chosen) return backToPick()
  const { call, copyAt, merged } = chosen
  // Just saved: what the device has of it is older than the sheet.
  if (how.visit && !chosen.isLive) return goOn()
  // A new call beside one that nobody could see would be counted for nothing.
  if (chosen.refused) {
    backToPick()
    return tell('pickMsg', `Could not read the open visits of this store: ${chosen.refused}`)
  }
  const id = call?.visit.id ?? null
  page.ACCOUNT = account
  const [saved, paper, requests, note] = await Promise.all([
    call && linesOfCall(call),
    readPaper(id),
    readRequests(account.id, id),
    lastNoteOf(account.id, id),
    loadHistory(account.id, id),
    loadAccountPricing(account.id),
  ])
  if (!isWanted()) return
  if (how.visit && saved && !saved.isLive) return goOn()
  if (saved?.error) {
    backToPick()
    return tell('pickMsg', `Could not read the lines of this visit: ${saved.error}`)
  }
  const visit = call ? { ...call.visit } : { ...newVisit(account), isAnew: chosen.isAnew }
  const lines = saved?.lines ?? (page.SHELVES.get(account.id) ?? []).map(blankLine)
  Object.assign(page, {
    VISIT: visit,
    LINES: lines,
    READONLY: false,
    OPEN_FROM_COPY: copyAt,
    BORN_HERE: call ? !!call.held?.payload.born : true,
  })
  visit.known = knownOf(account, visit, lines, saved?.spare ?? [], !call?.held && !copyAt && saved?.isLive !== false)
  if (call?.held) visit.known.shelf = shelfOf(call.held.payload)
  Object.assign(page, { ARRIVED: new Map(), REQS: new Map(), PAPER_NOTE: '', PAPER_FAILED: false })
  keepPaper(paper)
  keepRequests(requests)
  arrivedFill()
  markEdited(lines)
  if (how.fresh) draftClear(account.id)
  const restored = how.fresh ? null : restoreDraft(account.id, visit, lines)
  drawHead({ isHeld: !!call?.held, copyAt: page.OPEN_FROM_COPY })
  paintLastNote(note)
  markSheetSaved()
  forgetAnchor()
  renderSheet()
  void changed('paper')
  void sayHeldDocs()
  void preparePaper(account.id).catch(() => {})
  await rnBarDone()
  if (!isWanted()) return
  if (!isShowing('sheet') || !how.visit) {
    $('sheetBox').scrollTo(0, 0)
    show('sheet')
  }
  goOn()
  if (restored) sayRestored(account, restored)
  else if (!call && !how.fresh && !chosen.isLive && !copyAt) sayUnseen(account)
  if (merged) tell('sheetMsg', merged.words, merged.isGood ? 'ok' : 'bad')
}

/** A blank sheet would read as though the count were gone. */
function sayUnseen({ id }: Account): void {
  const open = callsOf(id).find(({ status }) => status === 'open')
  if (open)
    tell(
      'sheetMsg',
      `No signal — the visit started ${mdOf(open.visit_date)} is not on this device yet. This is a new one beside it.`,
      'busy',
    )
}

const again = (account: Account) => openAccount(account.id, { fromHistory: true, fresh: true })

function sayRestored(account: Account, draft: Restored): void {
  markRestored()
  const clean = element(html`<a href="#">Start clean instead</a>`)
  clean.addEventListener('click', event => {
    event.preventDefault()
    void again(account)
  })
  const day = shortDate(rnToday(draft.at))
  tell(
    'sheetMsg',
    `Restored ${counted(draft.n, 'line')} you typed here on ${day} at ${timeOf(draft.at)} and never saved — nothing is on the server until you Save. `,
    'busy',
  )
  $('sheetMsg').append(clean, '.')
  if (draft.isOld) void askWhich(account, draft, day)
}

/** Yesterday's counts under today's date, or today's under yesterday's, would both be wrong. */
async function askWhich(account: Account, { n, at, date }: Restored, day: string): Promise<void> {
  const answer = await askChoice(
    `Counts from ${day} were never saved`,
    html`<b>${counted(n, 'line')}</b> typed on this device on ${day} at ${timeOf(at)} were
    never saved, so they are back on this sheet, dated ${usDateOf(date)}. Nothing is on the server. Which is this?`,
    [
      { answer: 'clean', words: 'Today’s call — start clean', cls: 'go', costs: true },
      { answer: 'keep', words: 'Today’s call — keep these counts' },
      { answer: 'late', words: `The ${shortDate(date)} call, written up late` },
    ],
  )
  if (answer === 'clean') return again(account)
  if (answer !== 'keep' || !page.VISIT) return
  const today = rnToday()
  $<HTMLInputElement>('visitDate').value = page.VISIT.visit_date = today
  $<HTMLInputElement>('weekEnding').value = page.VISIT.week_ending = rnPayWeek(today)
  draftSave()
  tell(
    'sheetMsg',
    `Kept the ${counted(n, 'line')} from ${day} and dated the call today. Nothing is on the server until you Save.`,
    'busy',
  )
}

export async function openAccount(id: string, how: How = {}): Promise<void> {
  const account = accountWith(id)
  if (!account) return
  if (!how.fromHistory && !how.named) rnPushView({ t: page.TERR?.id, a: id })
  // Another call may still show: what is typed now is for neither.
  armDraft(false)
  $('v-sheet').inert = true
  rnLoading(true)
  try {
    await open(account, how)
  } finally {
    rnLoading(false)
  }
}
