// What was typed on the sheet and not saved comes back when the browser has dropped the page and loads it again.
import { backWords, keepUnsaved, tell, whyUnreadIn } from '../../page/index.ts'
import { $, withAnd } from '../../theme/index.ts'
import { typePaymentAgain, unsavedPayment } from '../save/roa.ts'
import { page } from '../state.ts'
import { boxesTyped, typeBoxesAgain, typedInBoxes } from './boxes.ts'
import { miscTyped, typedReceipts, typeReceiptsAgain } from './misc.ts'
import { retotal } from './totals.ts'

/** Whether something on the sheet's cover is typed and not saved. */
export const hasUnsavedInput = (): boolean => boxesTyped() || miscTyped() || whyUnreadIn('#miscRows') !== ''

const unsaved = keepUnsaved(
  () => page.TERR && `${page.ME!.id} ${page.TERR.id}`,
  () => {
    const payment = unsavedPayment()
    return hasUnsavedInput() || payment
      ? { week: page.WEEK, boxes: typedInBoxes(), receipts: miscTyped() ? typedReceipts() : null, payment }
      : null
  },
)

/** The week in which something was typed that can come back. */
export const unsavedWeek = (): string | undefined => unsaved.peek()?.week

/** Puts back what was typed in the week on the screen. To be called once the sheet is filled with what is on file. */
export function putBack(): void {
  if (unsavedWeek() !== page.WEEK) return
  const work = unsaved.take()!
  const missing = typeBoxesAgain(work.boxes)
  if (work.receipts && $('expenses').inert) missing.push('the receipts')
  else if (work.receipts) typeReceiptsAgain(work.receipts)
  retotal()
  if (hasUnsavedInput()) tell('saveMsg', backWords(missing), 'busy')
  else if (missing.length) {
    const words = `These expenses were turned in meanwhile, so what you typed for ${withAnd(missing)} is not back.`
    tell('saveMsg', words, 'busy')
  }
  if (work.payment) void typePaymentAgain(work.payment)
}
