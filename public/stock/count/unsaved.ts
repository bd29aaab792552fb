// A count sheet with typed figures comes back when the browser has dropped the page and loads it again.
import { backWords, boxOf, client, keepUnsaved, tell } from '../../page/index.ts'
import { firstFew, html } from '../../theme/index.ts'
import { readHand } from '../hand/read.ts'
import { alreadyReceived } from '../orders/receive.ts'
import { billOf, byBill, keyOf } from '../parts.ts'
import { page, type CountRow } from '../state.ts'
import { fillVans } from '../transfer/send.ts'
import { isShowing } from '../views.ts'
import { lookForEarlier, noteUnanswered, unansweredId } from './ledger.ts'
import { isPosting } from './posting.ts'
import { openSheet, renderCount } from './sheet.ts'
import { startCount } from './start.ts'

/** The sheet as it was. */
const sheetNow = () => ({
  mode: page.COUNT_MODE,
  rows: page.ROWS.map(row => (row.counted.trim() ? row : (row.outdated ?? row))),
  order: page.ORDER_DOC,
  /** The van that a transfer goes to. */
  van: boxOf('xferTo').value,
  /** Whether the sheet was being posted. It was locked then, so nothing was typed that isn't posted with it. */
  wasPosting: isPosting(),
  /** The id under which the sheet was sent; null if it wasn't sent yet. */
  sentAs: isPosting() ? unansweredId(page.COUNT_MODE) : null,
})
type Sheet = ReturnType<typeof sheetNow>

const unsaved = keepUnsaved(
  () => page.ME && page.LOC && `${page.ME.id} ${page.LOC.id} count`,
  () => (isShowing('count') && page.ROWS.some(({ counted }) => counted.trim()) ? sheetNow() : null),
)

/** Whether the sheet was posted before the page could be told, or its stock order was received by somebody else. If so, a message says it. */
async function isPosted({ mode, order, wasPosting, sentAs }: Sheet): Promise<boolean> {
  if (order) {
    const { data } = await client.from('rn_stock_docs').select('status').eq('id', order.id).maybeSingle()
    const isReceived = data?.status === 'posted'
    // If the order was posted here, `tellWhatWasPosted` says what has arrived.
    if (isReceived && !wasPosting) tell('stockMsg', alreadyReceived)
    return isReceived
  }
  if (!wasPosting) return false
  // If the answer came just before the browser stopped the page, the device has forgotten the id. Under another one, the sheet could be posted twice.
  if (sentAs) noteUnanswered(mode, sentAs)
  const earlier = await lookForEarlier(mode)
  if (!('words' in earlier && earlier.words)) return false
  await readHand()
  tell('stockMsg', earlier.words, 'ok')
  return true
}

/** Says that figures are back, and which parts have to be counted again because their stock has changed. */
function sayIsBack(moved: string[]): void {
  const isBack = page.ROWS.some(({ counted }) => counted)
  const movedWords = moved.length > 0 && `Stock has moved since you counted. Count these again: ${firstFew(moved, 10)}.`
  tell('countMsg', html`${isBack && backWords()} ${movedWords}`, 'busy')
}

/**
 * Types the counted figures into a new sheet. If the stock of a part has changed since it was counted, its figure is left out. Answers the billing
 * numbers of these parts.
 */
function typeAgain(rows: CountRow[]): string[] {
  const lines = new Map(page.ROWS.map(line => [keyOf(line.part_no), line]))
  const moved: string[] = []
  for (const row of rows.filter(({ counted }) => counted)) {
    let line = lines.get(keyOf(row.part_no))
    // The part was added by hand.
    if (!line) page.ROWS.push((line = { part_no: row.part_no, expected: 0, counted: '' }))
    if (line.expected === row.expected) line.counted = row.counted
    else {
      line.outdated = row
      moved.push(billOf(row.part_no))
    }
  }
  page.ROWS.sort(byBill)
  renderCount()
  return moved
}

/** Shows the count sheet that was typed and not posted before the page was loaded again, if there is one. */
export async function showUnsavedCount(): Promise<void> {
  const before = unsaved.peek()
  if (!before || !isShowing('hand')) return
  if (await isPosted(before)) return void unsaved.take()
  const { mode, rows, order, van } = before
  // Goods that have moved since make a count wrong, so it begins anew. Without signal that can't be done, but posting a sheet asks about such goods,
  // too. If its posting got no answer, the sheet has to be posted again as it was: only then nothing counts twice. Buttons that are pressed meanwhile
  // don't keep the sheet from coming back.
  if (mode === 'count' && !page.UNREAD && !unansweredId(mode)) await startCount(mode, () => isShowing('hand'))
  if (mode === 'transfer') await fillVans()
  const isAnew = isShowing('count') && page.COUNT_MODE === mode
  if (!isAnew && !isShowing('hand')) return
  unsaved.take()
  if (isAnew) return sayIsBack(typeAgain(rows))
  boxOf('xferTo').value = van
  page.ORDER_DOC = order
  openSheet(mode, rows)
  sayIsBack([])
}
