// Opens the order summary: the rep's last look at an order before it becomes paper.
import { tell } from '../../page/index.ts'
import { $, draw, html, rnLoading } from '../../theme/index.ts'
import { isTyped } from '../draft.ts'
import { notNumbers } from '../not-numbers.ts'
import { loadPaper } from '../paper/load.ts'
import { loadAccountPricing } from '../pricing.ts'
import { loadRequests } from '../requests/load.ts'
import { redrawRows, renderSheet, totals } from '../sheet/draw.ts'
import { notAdded } from '../sheet/typed.ts'
import { isDriven, isThrowCall, page } from '../state.ts'
import { asking, crumb, isShowing, show } from '../views.ts'
import { renderSummary } from './draw.ts'
import { sayRoaFits } from './more.ts'
import { sortOrder } from './order.ts'

export function backToSheet(): void {
  renderSheet()
  show('sheet')
}

/** Shows the button Submit for delivery, or says why it is missing at a store that is marked Delivered. */
function offerDelivery(): void {
  const mayBeDelivered = !page.READONLY && page.VISIT!.source !== 'import' && page.ACCT_DELIVERS
  const areDeliveriesOn = page.DELIVERY === 'rep_orders'
  $('sumDeliver').hidden = !mayBeDelivered || !isDriven()
  $('sumNoDeliver').hidden = !mayBeDelivered || areDeliveriesOn
  $('sumNoDeliver').textContent = $('sumNoDeliver').hidden
    ? ''
    : `${page.ACCOUNT!.name} is marked Delivered, but territory ${
        page.TERR?.name ?? ''
      } does not have the delivery workflow turned on, so Submit for delivery is not offered. A distributor admin sets it on Home › Territories › Manage › Delivery: ` +
      '“The rep takes the order, a driver delivers”.'
}

/** Says what happens next with a saved order. */
export const savedWords = (): string =>
  isDriven()
    ? 'Saved — Submit for delivery sends it to the warehouse.'
    : 'Saved — it will show up when you build a load.'

const nothingOrdered = 'Nothing is ordered yet — the summary is the order.'
/** Clears the message that nothing is ordered yet when the rep goes on with the sheet: it may not be true any more. */
function clearOldMessage(): void {
  if ($('sheetMsg').textContent === nothingOrdered) tell('sheetMsg', '')
}

/** When the rep last typed on the sheet. */
let typedAt = 0

/** Waits until the rep has stopped typing on the sheet, so that the summary doesn't come up in the middle of a figure. */
async function untilTypingStops(since: number): Promise<void> {
  while (typedAt > since && Date.now() < typedAt + 1000) await new Promise(done => setTimeout(done, 200))
}

/** Reads what the summary is drawn from, and shows it if anything is ordered. Answers whether the sheet shows instead, because nothing is. */
async function open(): Promise<boolean> {
  // `isWanted` tells later whether the rep still waits for the summary, and has asked for no other view.
  const [isWanted, wasShowing, askedAt] = [asking(), isShowing('sum'), Date.now()]
  void sayRoaFits()
  // Since the call was opened, the store may have signed for lines on another device: they can't be changed any more. Special orders may have
  // arrived: they are billed now, and not requested again.
  await Promise.all([loadPaper(), loadAccountPricing(page.ACCOUNT!.id), loadRequests()])
  await untilTypingStops(askedAt)
  if (!isWanted()) return false
  // The rep may have typed on the sheet while all this was read. What is no number there can't be corrected on the summary.
  const refused = !wasShowing && notNumbers()
  if (refused) tell('sheetMsg', refused)
  // If the rep has typed on the summary while all this was read, the summary isn't drawn again.
  if (refused || (wasShowing && isTyped())) return false
  if (!sortOrder()) {
    // Nothing is ordered any more, for instance because the store has turned the goods down on another device. So the sheet is drawn again.
    redrawRows()
    totals()
    if (wasShowing) show('sheet')
    tell('sheetMsg', nothingOrdered)
    return true
  }
  clearOldMessage()
  crumb('crumbSum', html`<a href="#" class="toSheet">${page.ACCOUNT!.name}</a>`, 'Summary')
  draw(
    $('sumSub'),
    page.READONLY
      ? html`Ordering off the visit of ${page.VISIT!.visit_date} — its quantities are the record, <span class="muted">read only</span>`
      : html`The order as it stands. Tweak a quantity, or take a rounding suggestion — the arrows only appear where the catalogue knows the case size.`,
  )
  offerDelivery()
  $('sumSave').hidden = page.READONLY
  $('sumLost').hidden = page.READONLY || isThrowCall()
  const isImported = page.VISIT!.source === 'import'
  $('sumInvoice').hidden = isImported
  $('sumHist').hidden = !isImported
  tell('sumMsg', notAdded())
  renderSummary(true)
  if (!wasShowing) show('sum')
  return false
}

export const wireOpening = (): void =>
  $('sheetRows').addEventListener('input', () => {
    typedAt = Date.now()
    clearOldMessage()
  })

/** Opens the summary. Answers whether the sheet shows instead, because nothing is ordered. */
export async function openSummary(): Promise<boolean> {
  const refused = isShowing('sheet') && notNumbers()
  if (refused) {
    tell('sheetMsg', refused)
    return false
  }
  rnLoading(true)
  try {
    return await open()
  } finally {
    rnLoading(false)
  }
}
