// Every way off the sheet asks first: what was typed is kept nowhere else.
import { linkAway } from '../../page/index.ts'
import { rnReturnTo } from '../../session/index.ts'
import { $, counted, draw, element, html, rnBackLayer } from '../../theme/index.ts'
import { page } from '../state.ts'
import { isShowing } from '../views.ts'
import { MODES } from './modes.ts'
import { isPosting, postSheet } from './posting.ts'
import { exitCount } from './sheet.ts'

type Answer = 'stay' | 'leave' | 'post'

/** Answers the question while it is up. */
let COUNT_ASK: ((answer: Answer) => void) | null = null

const countOpen = () => isShowing('count')
const countTyped = () => page.ROWS.filter(row => row.counted.trim()).length
const countDirty = () => countOpen() && countTyped() > 0

function makeQuestion(): HTMLElement {
  const layer = element(html`<div id="countAsk" class="ask noprint" style="display:none">
    <div class="box" role="alertdialog" aria-modal="true" aria-labelledby="countAskTitle" aria-describedby="countAskText"></div>
  </div>`)
  layer.addEventListener('click', event => {
    const button = (event.target as Element).closest('button')
    if (button) COUNT_ASK?.(button.value as Answer)
  })
  document.body.append(layer)
  return layer
}

export async function askLeaveCount(): Promise<Answer> {
  const layer = document.getElementById('countAsk') ?? makeQuestion()
  const [n, { word }] = [countTyped(), MODES[page.COUNT_MODE]]
  draw(
    layer.firstElementChild!,
    html`
    <h2 id="countAskTitle">Post this ${word} before you leave?</h2>
    <p id="countAskText"><b>${counted(n, 'line')} ${n === 1 ? 'has' : 'have'} a number typed</b> and nothing is posted yet.
      Leaving this sheet loses what you typed — it is not kept anywhere.</p>
    <div class="row end">
      <button type="button" class="btn" value="stay">Keep counting</button>
      <button type="button" class="btn leave" value="leave">Leave without posting</button>
      <button type="button" class="btn go" value="post">Post the ${word}</button>
    </div>`,
  )
  const behind = document.querySelectorAll<HTMLElement>('body > :is(header, .wrap)')
  for (const part of behind) part.inert = true
  layer.style.display = ''
  layer.querySelector<HTMLElement>('[value=post]')!.focus({ preventScroll: true })
  const answer = await new Promise<Answer>(resolve => {
    COUNT_ASK = resolve
  })
  COUNT_ASK = null
  layer.style.display = 'none'
  for (const part of behind) part.inert = false
  return answer
}

/** Whether the sheet may be left. */
export async function leaveCount(): Promise<boolean> {
  if (isPosting()) {
    await postSheet()
    return !countOpen()
  }
  if (!countDirty()) return true
  const answer = await askLeaveCount()
  if (answer === 'post') {
    await postSheet()
    return !countOpen()
  }
  page.COUNT_LEAVING = answer === 'leave'
  return page.COUNT_LEAVING
}

async function leaveToHand(): Promise<void> {
  if ((await leaveCount()) && countOpen()) exitCount()
}

/** Answers false where the sheet stays for now. */
function goBack(): boolean {
  const isFree = !isPosting() && !countDirty()
  if (isFree) exitCount()
  else void leaveToHand()
  return isFree
}

async function follow(link: HTMLAnchorElement): Promise<void> {
  if (!(await leaveCount())) return
  page.COUNT_LEAVING = true
  // What a receipt has come to is read on the page that follows.
  rnReturnTo(link.href, $('stockMsg').textContent)
}

/** Something lies over the sheet that Back closes first. */
const isCovered = () => !!document.querySelector('.ask:not([style*=none]), .modal.on')

export function wireLeave(): void {
  rnBackLayer(
    () => !!COUNT_ASK,
    () => COUNT_ASK!('stay'),
    false,
  )
  rnBackLayer(() => countOpen() && !isCovered(), goBack)
  $('countCancel').addEventListener('click', () => void leaveToHand())
  $('crumbCount').addEventListener('click', event => {
    if (!(event.target as Element).closest('.toHand')) return
    event.preventDefault()
    void leaveToHand()
  })
  addEventListener(
    'click',
    event => {
      const link = countDirty() || isPosting() ? linkAway(event) : null
      if (!link) return
      event.preventDefault()
      event.stopPropagation()
      void follow(link)
    },
    true,
  )
  addEventListener('beforeunload', event => {
    if (countDirty() && !page.COUNT_LEAVING) event.preventDefault()
  })
  // The browser may bring the page back as it was left.
  addEventListener('pageshow', () => {
    page.COUNT_LEAVING = false
  })
}
