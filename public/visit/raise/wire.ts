// The buttons Invoice and Submit for delivery, below a call's summary.
import { tell, withViewLocked } from '../../page/index.ts'
import { $, tab } from '../../theme/index.ts'
import { forgetArrivedAt } from '../list/load.ts'
import { notNumbers } from '../not-numbers.ts'
import { goToDoc } from '../paper/status.ts'
import { page } from '../state.ts'
import { renderSummary } from '../summary/draw.ts'
import { backToSheet } from '../summary/open.ts'
import { sortOrder } from '../summary/order.ts'
import { isShowing } from '../views.ts'
import { raiseInvoices } from './raise.ts'

/** True while paper is being made: a second press would make a second set. */
let isRaising = false

/** Makes the call's paper, and goes to the new document or says why there is none. */
async function raisePaper(forDelivery: boolean): Promise<void> {
  // Pressing Invoice or Submit for delivery also leaves the box that was typed in. If that put the last line to 0, the summary has closed.
  if (isRaising || !isShowing('sum')) return
  const refused = notNumbers()
  if (refused) return tell('sumMsg', refused)
  isRaising = true
  tell('sheetMsg', '')
  const account = page.ACCOUNT
  // The summary is locked meanwhile: what is typed now would be missing on the paper.
  const outcome = await withViewLocked('v-sum', () => raiseInvoices(forDelivery)).finally(() => {
    isRaising = false
  })
  // The rep may have gone to another store meanwhile, with the browser's Back for instance.
  if (page.ACCOUNT?.id !== account?.id) return
  if (outcome?.paper) {
    forgetArrivedAt(account!.id)
    // The document's own page draws this copy at once, and then reads the document anew.
    tab.write('rn.paper', JSON.stringify({ at: Date.now(), paper: outcome.paper }))
    return goToDoc(outcome.paper.doc.id, outcome.message)
  }
  if (!isShowing('sum')) return
  if (outcome?.message === '') return tell('sumMsg', '')
  const why = $('sheetMsg').textContent || (forDelivery ? 'Could not submit.' : 'Could not raise.')
  // `outcome` is null if `sheetMsg` already says what happened. That may be good news: the rep has declined the paper, and the call was saved.
  const isGood = outcome ? outcome.isGood : $('sheetMsg').matches('.ok')
  const said = [outcome?.message ?? why, isGood ? 'ok' : 'bad'] as const
  // Parts that the rep has recorded as lost sales have come off the order. If nothing is ordered any more, the rep goes back to the sheet.
  if (sortOrder()) {
    renderSummary()
    return tell('sumMsg', ...said)
  }
  backToSheet()
  tell('sheetMsg', ...said)
}

export function wireRaise(): void {
  $('sumInvoice').addEventListener('click', () => void raisePaper(false))
  $('sumDeliver').addEventListener('click', () => void raisePaper(true))
}
