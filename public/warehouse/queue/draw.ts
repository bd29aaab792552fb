// The list of loads to pull. Finished loads are folded away by day, week or month.
import { tidy } from '../../session/index.ts'
import { $, counted, draw, html, withAnd, type Markup } from '../../theme/index.ts'
import { foldedRows, wireGroups } from '../folds.ts'
import { openDoc } from '../load/open.ts'
import { page, whenChanged, type Load } from '../state.ts'
import { grouped, localDay } from '../tiers.ts'
import { openIfWaiting } from '../waiting.ts'

/** Whether the warehouse has nothing left to do on a load. If the rep has asked to discard a load, it still has to answer. */
const isDone = ({ id, status, verified_at }: Load) =>
  status === 'posted' || (!!verified_at && !page.DISCARD_ASKS.has(id))
/** The day on which a load was verified or, if it never was, pulled. */
const doneOn = ({ verified_at, pulled_at }: Load) => localDay(verified_at) ?? localDay(pulled_at)

function stateOf({ id, status, verified_at, pulled_at }: Load): Markup {
  if (status !== 'posted' && page.DISCARD_ASKS.has(id)) return html`<span class="pill gold">discard asked</span>`
  if (status === 'posted') return html`<span class="pill good">on the van</span>`
  if (verified_at) return html`<span class="pill good">verified</span>`
  return pulled_at ? html`<span class="pill gold">pulled, not verified</span>` : html`<span class="pill">waiting</span>`
}

const loadRow = (
  load: Load,
  foldAttributes?: Markup,
): Markup => html`<tr class="click" data-load="${load.id}"${foldAttributes}>
  <td class="when">${load.doc_date}</td><td><button type="button" class="plain">${load.location_name}</button></td>
  <td class="n">${load.line_count}</td><td class="n">${tidy(load.units_requested ?? 0)}</td><td>${stateOf(load)}</td></tr>`

/** For instance “2 loads waiting to be pulled and 1 to be verified.” */
function waitingWords(open: Load[]): string {
  const nextAct = ({ pulled_at, verified_at }: Load) => (verified_at ? 'received' : pulled_at ? 'verified' : 'pulled')
  const waiting = ['pulled', 'verified', 'received'].flatMap(what => {
    const n = open.filter(load => nextAct(load) === what).length
    return n ? { n, what } : []
  })
  return `${withAnd(waiting.map(({ n, what }, i) => `${i ? n : `${counted(n, 'load')} waiting`} to be ${what}`))}.`
}

function drawQueue(): void {
  const { QUEUE, UNREAD } = page
  $('pullEmpty').hidden = !UNREAD && QUEUE.length > 0
  $('pullEmpty').textContent = UNREAD
    ? `Could not read the queue: ${UNREAD}`
    : 'No loads yet. A rep builds one from Inventory → Build a load.'
  if (UNREAD) return
  const openLoads = QUEUE.filter(({ status }) => status === 'draft')
  const waitingCount = openLoads.length
  $('pullCount').textContent = waitingCount ? `${waitingCount} waiting` : 'nothing waiting'
  $('pullCount').classList.toggle('gold', waitingCount > 0)
  $('pullSub').textContent = waitingCount
    ? waitingWords(openLoads)
    : 'Nothing waiting. A load appears here when a rep writes a ticket.'
  openIfWaiting('pullCard', waitingCount)
  draw(
    $('pullRows'),
    html`${QUEUE.filter(load => !isDone(load)).map(load => loadRow(load))}
    ${foldedRows(grouped(QUEUE.filter(isDone), doneOn), 5, loadRow)}`,
  )
}

export function wireQueue(): void {
  whenChanged(['queue'], drawQueue)
  wireGroups($('pullRows'))
  $('pullRows').addEventListener('click', ({ target }) => {
    const load = (target as Element).closest<HTMLElement>('[data-load]')?.dataset.load
    if (load) void openDoc(load)
  })
}
