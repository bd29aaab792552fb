// Draws the view of the load ticket.
import { boxOf } from '../../page/index.ts'
import { rnNextWeekEnd } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import { page } from '../state.ts'
import { show } from '../views.ts'
import { markLoadSaved } from './leave.ts'
import { paintPct } from './padding.ts'
import { renderPicker } from './picker/list.ts'
import { renderLoad } from './table.ts'
import { isReceiving } from './ticket.ts'

const buildHead = html`<tr><th>Part</th><th>Description</th><th class="n spare">Ordered</th><th class="n spare">Expected</th><th class="n">On hand</th>
  <th class="n spare">Need</th><th class="n">Request</th><th class="case">Cases</th></tr>`
const receiveHead = html`<tr><th><label class="tick"><input type="checkbox"><span>Select all</span></label></th>
  <th>Description</th><th class="n">Asked</th><th class="n">Received</th><th class="case">Cases</th></tr>`

/** Draws the whole ticket: its lines, and everything around them. */
export function drawLoad(): void {
  const { doc_date, isSaved } = page.LOAD!
  const isBeingReceived = isReceiving()
  const territory = page.TERR?.name
  draw(
    $('crumbLoad'),
    html`<a href="app.html">Home</a> › <a href="#" class="toHand">Territory ${territory} inventory</a> › Load ticket`,
  )
  $('loadTitle').textContent = `Load ticket ${isBeingReceived ? `${doc_date} ` : ''}— territory ${territory}`
  $('loadSub').textContent = isBeingReceived
    ? 'What came back. Change anything the warehouse pulled short — those numbers go into the ledger, and what you asked for is kept beside them.'
    : 'Type what you want, or press Suggest for the orders already taken plus what this week’s calls normally take. Every line is yours to change.'
  $('v-load').classList.toggle('receiving', isBeingReceived)
  draw($('loadHead'), isBeingReceived ? receiveHead : buildHead)
  for (const id of ['loadSuggest', 'loadRestock', 'loadThruWrap', 'pctRow']) $(id).hidden = isBeingReceived
  boxOf('loadThru').value ||= rnNextWeekEnd()
  paintPct()
  $('loadSave').classList.toggle('go', !isBeingReceived)
  $('loadReceive').classList.toggle('go', isBeingReceived)
  $('loadSave').textContent = isBeingReceived ? 'Save changes' : 'Save ticket'
  $('loadReceive').textContent = isBeingReceived ? 'Receive it' : 'Start receiving'
  $('loadReceive').title = isBeingReceived
    ? 'Put what arrived on hand. The stock moves now.'
    : 'Switch to counting in what actually came back. Nothing moves yet.'
  $('loadReceive').hidden = !isBeingReceived && !(isSaved && page.REPS_PULL)
  renderLoad()
}

/** Opens the view of the load ticket. What the ticket says now counts as saved. */
export function showLoad(): void {
  drawLoad()
  show('load')
  // The picker, which is the list of parts to add, is drawn last, because its rows are measured on the screen. Until then it may show another
  // ticket's quantities.
  if (!$('lPicker').hidden) renderPicker()
  markLoadSaved()
}
