// Tells the rep that unsaved work is back on the sheet. If it is from another day, the rep is asked for which call it was.
import { askChoice, tell } from '../../page/index.ts'
import { rnBookedWeek, rnToday, usDay } from '../../session/index.ts'
import { $, counted, element, html } from '../../theme/index.ts'
import { draftOf, draftSave, markRestored, type Restored } from '../draft.ts'
import { mdOf, shortDate, timeOf } from '../figures.ts'
import { callsOf } from '../held/jobs.ts'
import { page, type Account } from '../state.ts'
import { mayLoseDraft } from './choose.ts'

/** Says that the store's open call isn't on this device, because there is no signal. Else the rep would take the blank sheet for a lost count. */
export function sayCallMissing({ id }: Account): void {
  const open = callsOf(id).find(({ status }) => status === 'open')
  if (open)
    tell(
      'sheetMsg',
      `No signal — the visit started ${mdOf(open.visit_date)} is not on this device yet. This is a new, separate visit.`,
      'busy',
    )
}

/** Deletes the unsaved work on the sheet, for “Start clean instead”. The rep is asked first, as for “Start new”. */
async function startClean(openWithout: () => void): Promise<void> {
  const account = page.ACCOUNT!
  const draft = draftOf(account.id)
  if (!draft || (await mayLoseDraft(draft, 'Start clean', account))) openWithout()
}

/** Says above the sheet that unsaved work is back on it. `openWithout` opens the call without that work. */
export function sayRestored(draft: Restored, openWithout: () => void): void {
  markRestored(draft)
  const clean = element(html`<a href="#">Start clean instead</a>`)
  clean.addEventListener('click', event => {
    event.preventDefault()
    void startClean(openWithout)
  })
  const day = shortDate(rnToday(draft.at))
  tell(
    'sheetMsg',
    `Restored ${draft.n ? counted(draft.n, 'line') : 'what'} ${draft.by} typed here on ${day} at ${timeOf(draft.at)} and never saved — nothing is on the server until you Save. `,
    'busy',
  )
  $('sheetMsg').append(clean, '.')
  if (draft.isOld) void askWhichCall(draft, day, openWithout)
}

/** Asks whether old counts are for today's call, or for one on the day when they were typed: else they would get a wrong date. */
async function askWhichCall({ n, at, by, date }: Restored, day: string, openWithout: () => void): Promise<void> {
  const answer = await askChoice(
    `Counts from ${day} were never saved`,
    html`<b>${counted(n, 'line')}</b> typed on this device ${by !== 'you' && `by ${by} `}on ${day} at ${timeOf(at)} were
    never saved, so they are back on this sheet, dated ${usDay(date)}. Nothing is on the server. Which is this? Starting clean deletes them.`,
    [
      { answer: 'clean', words: 'Today’s call — start clean', cls: 'go', isCostly: true },
      { answer: 'keep', words: 'Today’s call — keep these counts' },
      { answer: 'late', words: `The ${shortDate(date)} call, written up late` },
    ],
  )
  if (answer === 'clean') return openWithout()
  if (answer !== 'keep' || !page.VISIT) return
  const today = rnToday()
  $<HTMLInputElement>('visitDate').value = page.VISIT.visit_date = today
  page.VISIT.week_ending = rnBookedWeek(today)
  $<HTMLInputElement>('weekEnding').value = page.VISIT.week_ending ?? ''
  draftSave()
  tell(
    'sheetMsg',
    `Kept the ${counted(n, 'line')} from ${day} and dated the call today. Nothing is on the server until you Save.`,
    'busy',
  )
}
