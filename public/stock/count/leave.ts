// Every way to leave the count sheet asks first: typed figures are not on file.
import { guardUnsavedWork } from '../../page/index.ts'
import { rnReturnTo } from '../../session/index.ts'
import { $, counted, html, isCovered, rnAsk, rnBackLayer } from '../../theme/index.ts'
import { page } from '../state.ts'
import { isShowing } from '../views.ts'
import { MODES } from './modes.ts'
import { isPosting, postSheet } from './posting.ts'
import { exitCount } from './sheet.ts'

/** What somebody chooses who leaves the sheet with typed figures. */
type Answer = 'stay' | 'leave' | 'post'

/** Whether the count sheet shows. */
const countOpen = () => isShowing('count')
/** How many lines have something typed. */
const countTyped = () => page.ROWS.filter(row => row.counted.trim()).length
/** Whether leaving now would lose typed figures. */
const countDirty = () => countOpen() && countTyped() > 0

async function askLeaveCount(): Promise<Answer> {
  const [n, { word }] = [countTyped(), MODES[page.COUNT_MODE]]
  const answer = await rnAsk('countAsk', {
    title: `Post this ${word} before you leave?`,
    body: html`<p><b>${counted(n, 'line')} ${n === 1 ? 'has' : 'have'} a number typed</b> and nothing is posted yet.
      Leaving this sheet loses what you typed — it is not kept anywhere.</p>`,
    buttons: html`
      <button type="button" class="btn" value="stay">Keep counting</button>
      <button type="button" class="btn leave" value="leave">Leave without posting</button>
      <button type="button" class="btn go" value="post">Post the ${word}</button>`,
    first: 'post',
    isFirm: true,
  })
  return (answer || 'stay') as Answer
}

/** Asks before typed figures are lost. Answers whether the sheet may be left. */
async function leaveCount(): Promise<boolean> {
  if (isPosting()) {
    await postSheet()
    return !countOpen()
  }
  if (!countDirty()) return true
  const answer = await askLeaveCount()
  if (answer !== 'post') return answer === 'leave'
  await postSheet()
  return !countOpen()
}

async function leaveToHand(): Promise<void> {
  if ((await leaveCount()) && countOpen()) exitCount()
}

/**
 * Runs when the browser's Back is pressed on the count sheet. Answers true if that has closed the sheet, and false if it stays open for now, because
 * typed figures are not posted yet.
 */
function goBack(): boolean {
  const mayClose = !isPosting() && !countDirty()
  if (mayClose) exitCount()
  else void leaveToHand()
  return mayClose
}

export function wireLeave(): void {
  rnBackLayer(() => countOpen() && !isCovered(), goBack)
  $('countCancel').addEventListener('click', () => void leaveToHand())
  $('crumbCount').addEventListener('click', event => {
    if (!(event.target as Element).closest('.toHand')) return
    event.preventDefault()
    void leaveToHand()
  })
  guardUnsavedWork({
    isDirty: () => countDirty() || isPosting(),
    ask: leaveCount,
    // If leaving has posted the sheet, the message about that is shown on the next page.
    go: link => rnReturnTo(link.href, $('stockMsg').textContent),
  })
}
