// Draws the store's name, the state of the call, and what was typed about it.
import { tell } from '../../page/index.ts'
import { rnToday, usDayAt } from '../../session/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import { clashesForMe, clashWords } from '../clashes.ts'
import { mdOf } from '../figures.ts'
import { statusHere } from '../held/jobs.ts'
import { paperStatus } from '../paper/status.ts'
import { checkVisitYears } from '../sheet/dates.ts'
import { isThrowCall, page } from '../state.ts'
import { accountLink, crumb } from '../views.ts'
import { fillBoxes } from './boxes.ts'

const pill = (words: string, cls = 'gold') => html`<span class="pill ${cls}">${words}</span>`

/** The line above a new call if an earlier one has ordered something and is still open: its goods may be missing on the shelf. Else null. */
function openOrderLine(): Markup | null {
  const earlier = page.PAST.find(
    (call, place) =>
      call.visit_date < rnToday() &&
      statusHere(call) === 'open' &&
      [...page.HISTORY.values()].some(calls => (calls[place]?.ordered ?? 0) > 0),
  )
  if (!earlier || isThrowCall()) return null
  return html`The visit of ${mdOf(earlier.visit_date)} is still open: its order may not be here yet.`
}

/** The line that says in what state a call is that isn't finished; null for most new calls. */
function stateLine(isHeld: boolean, copyAt: number | true | null): Markup | null {
  const paper = paperStatus()
  if (paper)
    return html`${pill('with the warehouse')} ${paper.text}<b>${paper.strong}</b>${!paper.strong.endsWith('.') && '.'}`
  if (!page.VISIT?.id) return openOrderLine()
  const resuming = html`Resuming the visit started ${mdOf(page.VISIT.visit_date)}. ${pill('open')}`
  if (isHeld) return html`${resuming} ${pill('not sent', 'bad')}`
  // A retired store gets no new calls.
  const mayStartNew = page.VISIT.visit_date < rnToday() && !page.ACCOUNT?.isRetired
  if (!copyAt) return html`${resuming} ${mayStartNew && 'Today’s call? Press “Start new” on Visits.'}`
  const on = copyAt === true ? '' : ` on ${usDayAt(copyAt)}`
  return html`${resuming} <b>No signal — this is what the tablet last saw online${on}.</b> If that call was finished since, go back and start a new visit.`
}

/** The line that says that a call is finished, and whether nothing was sold. */
const finishedLine = (): Markup => html`Visit of ${page.VISIT!.visit_date} — ${pill('complete', 'good')}
  ${page.VISIT!.outcome === 'no_sale' && html`${pill('no sale')} ${page.VISIT!.outcome_reason}`} <span class="muted">read only</span>`

/**
 * Draws the line that says in what state the call is, and leaves the boxes alone: the rep may be typing. `copyAt`: when the device's copy was made,
 * if the call comes from that (`OPEN_FROM_COPY`).
 */
export function drawState({ isHeld = false, copyAt = null as number | true | null } = {}): void {
  const state = page.READONLY ? finishedLine() : stateLine(isHeld, copyAt)
  $('sheetSub').hidden = !state
  draw($('sheetSub'), html`${state}${clashWords(clashesForMe(page.VISIT?.unread))}`)
}

/** Draws all that is above the sheet. `from`: whether the call is held here and, if it comes from the device's copy, when that was made. */
export function drawHead(from: Parameters<typeof drawState>[0] = {}): void {
  const { ACCOUNT: account, VISIT: visit, READONLY } = page
  crumb(
    'crumbSheet',
    READONLY ? html`<a href="#" class="toPast">${account?.name}</a>` : (account?.name ?? ''),
    ...(READONLY ? [visit!.visit_date] : []),
  )
  draw($('sheetTitle'), account ? accountLink(account.id, account.name) : html`Visit`)
  drawState(from)
  fillBoxes(visit, READONLY)
  $('saveVisit').hidden = READONLY
  $('noSaleBtn').hidden = READONLY || isThrowCall()
  checkVisitYears()
  tell('sheetMsg', '')
  tell('addMsg', '')
}
