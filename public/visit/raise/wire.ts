// The two buttons that end a call.
import { acting, tell } from '../../page/index.ts'
import { $, tab } from '../../theme/index.ts'
import { forgetArrivedAt } from '../list/load.ts'
import { goToDoc } from '../paper/standing.ts'
import { page } from '../state.ts'
import { renderSummary } from '../summary/draw.ts'
import { backToSheet } from '../summary/open.ts'
import { sortOrder } from '../summary/order.ts'
import { isShowing } from '../views.ts'
import { raiseInvoices } from './raise.ts'

/** One press at a time: two would each raise a set. */
let isRaising = false

async function run(forDelivery: boolean): Promise<void> {
  // The press may have left the last line at 0, and found itself on the sheet.
  if (isRaising || !isShowing('sum')) return
  isRaising = true
  tell('sheetMsg', '')
  const at = page.ACCOUNT
  // What was typed now would be on no paper.
  const outcome = await acting('v-sum', () => raiseInvoices(forDelivery)).finally(() => {
    isRaising = false
  })
  // Browsers go back at any time, and by now the rep may be counting at another store.
  if (page.ACCOUNT?.id !== at?.id) return
  if (outcome?.paper) {
    // Its page draws it at once, and reads it again behind that.
    forgetArrivedAt(at!.id)
    tab.write('rn.paper', JSON.stringify({ at: Date.now(), paper: outcome.paper }))
    return goToDoc(outcome.paper.doc.id, outcome.said)
  }
  if (!isShowing('sum')) return
  if (outcome?.said === '') return tell('sumMsg', '')
  const why = $('sheetMsg').textContent || (forDelivery ? 'Could not submit.' : 'Could not raise.')
  // Whoever thinks better of it has the call saved, and reads that.
  const isGood = outcome ? outcome.isGood : $('sheetMsg').matches('.ok')
  const said = [outcome?.said ?? why, isGood ? 'ok' : 'bad'] as const
  // Lost sales have come off the order, and requests were filed.
  if (sortOrder()) {
    renderSummary()
    return tell('sumMsg', ...said)
  }
  backToSheet()
  tell('sheetMsg', ...said)
}

export function wireRaise(): void {
  $('sumInvoice').addEventListener('click', () => void run(false))
  $('sumDeliver').addEventListener('click', () => void run(true))
}
