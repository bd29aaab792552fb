// The last look at a call's order before it becomes paper.
import { tell } from '../../page/index.ts'
import { $, draw, html, rnLoading } from '../../theme/index.ts'
import { loadPaper } from '../paper/load.ts'
import { loadAccountPricing } from '../pricing.ts'
import { loadRequests } from '../requests/load.ts'
import { renderSheet } from '../sheet/draw.ts'
import { isThrowCall, page } from '../state.ts'
import { asking, crumb, show } from '../views.ts'
import { renderSummary } from './draw.ts'
import { sayRoaFits } from './more.ts'
import { sortOrder } from './order.ts'

export function backToSheet(): void {
  renderSheet()
  show('sheet')
}

/** Whether the warehouse may be asked to deliver, and where it can't, who would turn that on. */
function offerDelivery(): void {
  const isWorked = !page.READONLY && page.VISIT!.source !== 'import' && page.ACCT_DELIVERS
  const takesOrders = page.DELIVERY === 'rep_orders'
  $('sumDeliver').hidden = !isWorked || !takesOrders || page.VISIT!.carried_by_rep
  $('sumNoDeliver').hidden = !isWorked || takesOrders
  $('sumNoDeliver').textContent = $('sumNoDeliver').hidden
    ? ''
    : `${page.ACCOUNT!.name} is marked Delivered, but territory ${
        page.TERR?.name ?? ''
      } does not have the delivery workflow turned on, so Submit for delivery is not offered. A distributor admin sets it on Home › the territory › Deliveries: ` +
      '“The rep takes the order, a driver delivers”.'
}

async function open(): Promise<void> {
  const isWanted = asking()
  void sayRoaFits()
  // Signed on another device since the call was opened: its lines are not to be changed here.
  await loadPaper()
  if (!isWanted()) return
  if (!sortOrder()) return tell('sheetMsg', 'Nothing is ordered yet — the summary is the order.')
  // What has arrived since the call was opened is sold here, not asked for again.
  await Promise.all([loadAccountPricing(page.ACCOUNT!.id), loadRequests()])
  if (!isWanted()) return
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
  tell('sumMsg', '')
  renderSummary()
  show('sum')
}

export async function openSummary(): Promise<void> {
  rnLoading(true)
  try {
    await open()
  } finally {
    rnLoading(false)
  }
}
