// Turns in a check-in sheet, and reopens it. A sheet that is turned in ends the check-in period with its week: the next period begins on the day
// after that week's end.
import { NOT_ALLOWED } from '../../data/index.ts'
import { boxOf, client, isUnread, tell, typedIn } from '../../page/index.ts'
import {
  numberIn,
  periodOf,
  RN_SHEETS_ERROR,
  rnDayAfter,
  rnLastWeekEnd,
  rnLoadPeriods,
  rnToday,
} from '../../session/index.ts'
import { $, html, rnConfirm, type Markup } from '../../theme/index.ts'
import { wireSheetCard } from '../cards.ts'
import { ringsDue } from '../cover/carried.ts'
import { totalNow } from '../cover/totals.ts'
import { hasUnsavedInput } from '../cover/unsaved.ts'
import { money, usDate } from '../figures.ts'
import { load, runAgreedAct } from '../load.ts'
import { sheetWasRead } from '../period/reading.ts'
import { page } from '../state.ts'
import { closedBy, openWeekLink, pWord, turnedInWith } from '../words.ts'
import { runSave } from '../writing.ts'
import { isAdding } from './leave.ts'
import { saveSheet } from './sheet.ts'

/** The bar with the button that turns the sheet in or reopens it. Before a sheet is turned in, the bar says which days it covers. */
function closeBar(week: string): Markup | null {
  const { PER, SHEET, UNREAD } = page
  if (!PER || !sheetWasRead(UNREAD)) return null
  if (SHEET?.submitted_at) {
    return html`<div class="row"><p class="msg ok">Turned in ${usDate(rnToday(SHEET.submitted_at))} — this period is closed, and the next one
      began ${usDate(rnDayAfter(PER.end))}.</p>
      <button type="button" id="reopen" class="btn" title="Puts these weeks back into the open period">Reopen it</button></div>`
  }
  if (week > rnToday()) {
    const before = openWeekLink(PER, week)
    return html`<p class="gold">This ${pWord(PER)} has not finished — ${usDate(week)} is still to come${
      before
        ? html`. ${before}`
        : html`, so there is nothing to turn in yet. The last one that ended was ${usDate(rnLastWeekEnd())}.`
    }</p>`
  }
  const weeksWords = PER.weeks > 1 && ` (${PER.weeks} weeks)`
  const laterWeek = turnedInWith(page)
  return html`<div class="row"><p>${
    laterWeek
      ? html`This week was already turned in with the week ending ${usDate(laterWeek)}. If you turn it in by itself, it gets its own sheet, and nothing is
        claimed twice.`
      : closedBy(PER, week)
        ? html`The week ending ${usDate(closedBy(PER, week))} is turned in already. <span class="gold">What this week claims is not on any sheet yet. Turn it in again to
          claim it.</span>`
        : html`Turning this in closes ${usDate(PER.start)} – ${usDate(week)}${weeksWords} and opens the next period on ${usDate(rnDayAfter(week))}.`
  }</p>
    <button type="button" id="turnIn" class="btn">Turn in and close the period</button></div>
    <p id="closeMsg" class="msg" role="status"></p>`
}

/** Shows a message in the bar that has the button for turning in, or at the top of the page if the bar has no message line now. */
const say = (...message: [Markup | string, ('ok' | 'busy')?]): void =>
  tell(document.getElementById('closeMsg') ? 'closeMsg' : 'saveMsg', ...message)

/** Reads the sheet again after it was turned in or reopened. Even if the answer was lost, the sheet then shows whether that has worked. */
async function readAgain(): Promise<void> {
  await rnLoadPeriods(client, page.ME?.distributor_id)
  await load(page.WEEK)
}

/**
 * The sums that were on the screen when the person pressed the button that turns the sheet in. They are noted at once, because the sheet is saved and
 * redrawn before it is turned in. If the database has other sums by then, it refuses.
 */
interface Seen {
  /** What the sheet claims in all. */
  p_total: number
  /** The amount that belongs in the box "Rings" (`ringsDue`), whatever somebody has typed there. */
  p_cash: number
}

/** Saves the sheet, checks that it still covers the same days, and turns it in. */
async function turnIn({ p_total, p_cash }: Seen): Promise<void> {
  const { WEEK: week, PER: shownPeriod } = page
  say('Closing…', 'busy')
  if (!(await saveSheet())) return say(`Nothing was closed. The sheet can’t be saved: ${$('saveMsg').textContent}`)
  await rnLoadPeriods(client, page.ME?.distributor_id)
  if (RN_SHEETS_ERROR || page.UNREAD.length || !page.SHEET) {
    return say('The sheet is saved, but could not be read again in full, so nothing was closed.')
  }
  if (page.SHEET.submitted_at) return say('Somebody else has turned this week in. What you typed is saved on it.')
  const { start, end } = periodOf(week, page.TERR!.id)
  if (start !== shownPeriod!.start || end !== shownPeriod!.end) {
    await load(week)
    return say(
      'Somebody has turned in or reopened another week, so this sheet covers other days now. Check it, then turn it in again.',
    )
  }
  if (hasUnsavedInput()) return say('What you just typed is not saved yet, so nothing was closed. Turn it in again.')
  say('Closing…', 'busy')
  const { id: p_sheet } = page.SHEET
  const { error } = await runSave(() => client.rpc('rn_sheet_turn_in', { p_sheet, p_total, p_cash }))
  await readAgain()
  if (error && !page.SHEET?.submitted_at) return say(error.message)
  say(`Closed. The next period began ${usDate(rnDayAfter(week))}.`, 'ok')
}

/** Asks before turning in if a payment is typed and not added, or if the box "Rings" claims more or less than the cash payouts. */
async function askTurnIn(): Promise<void> {
  const seen: Seen = { p_total: totalNow(), p_cash: ringsDue(page.DATA!.spiff) }
  if (isAdding()) {
    const who = page.ACCTS.get(typedIn('roaAcct'))
    const amount = numberIn(typedIn('roaAmount'))
    const body = `${amount === null ? typedIn('roaAmount') : money(amount)}${who ? ` of ${who}` : ''} was typed and not added, so it is not on the sheet.`
    const answers = { ok: 'Turn in without it', cancel: 'Keep working', danger: true }
    if (!(await rnConfirm(`Turn in without this payment?\n\n${body}`, answers))) return
  }
  const rings = numberIn(boxOf('f_exp_rings').value) ?? 0
  // If the amount is no number, such as 12+3, the save names it.
  if (!page.SHEET?.claim_week && !isUnread(boxOf('f_exp_rings')) && rings !== seen.p_cash) {
    const body = `The cash payouts come to ${money(seen.p_cash)}, and no other sheet will make up the difference.`
    if (!(await rnConfirm(`Claim ${money(rings)} for Rings?\n\n${body}`, { ok: 'Turn in', isCostly: true }))) return
  }
  await runAgreedAct(() => turnIn(seen))
}

/** What has become of the weeks of a sheet that was just reopened. */
function reopenedWords(): string {
  const { PER, SHEET, WEEK } = page
  if (SHEET?.claim_week) return `what was saved here stays claimed with the week ending ${usDate(SHEET.claim_week)}.`
  const later = closedBy(PER!, WEEK)
  if (later) return `the week ending ${usDate(later)} stays turned in.`
  return 'these weeks are back in the open period.'
}

async function reopen(): Promise<void> {
  const { id, submitted_at: turnedInAt } = page.SHEET ?? {}
  // While the person was being asked, the sheet may have been read again. It may be open by now, or the reading may have failed.
  if (!id || !turnedInAt) return
  say('Reopening…', 'busy')
  const { error } = await runSave(() => client.rpc('rn_sheet_reopen', { p_sheet: id, p_seen: turnedInAt }))
  await readAgain()
  // If the sheet could not be read again, it doesn't show whether it was reopened.
  if (error && (RN_SHEETS_ERROR || !sheetWasRead(page.UNREAD))) return tell('saveMsg', error.message)
  if (!page.SHEET?.submitted_at) {
    tell('saveMsg', '')
    return say(html`<span class="gold">Reopened — ${reopenedWords()}</span>`)
  }
  tell(
    'saveMsg',
    page.SHEET.submitted_at === turnedInAt
      ? (error?.message ?? NOT_ALLOWED)
      : 'Somebody has turned this week in again. Check it before you reopen it.',
  )
}

async function askReopen(): Promise<void> {
  const body =
    'These weeks go back into the open period, and the next one no longer starts where it does now. Nothing that was recorded is lost.'
  const paid = 'Paid already? Turn these weeks in again before the next one, or the money may be claimed twice.'
  if (await rnConfirm(`Reopen this period?\n\n${body}\n\n${paid}`, { ok: 'Reopen' })) await runAgreedAct(reopen)
}

export function wireClose(): void {
  wireSheetCard('closeCard', (_, week) => closeBar(week))
  $('closeCard').addEventListener('click', ({ target }) => {
    const button = (target as Element).closest('button')
    if (button?.id === 'turnIn') void askTurnIn()
    if (button?.id === 'reopen') void askReopen()
  })
}
