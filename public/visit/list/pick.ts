// Draws the Visits list: held work, special orders that have arrived, calls in progress, and the territory's stores.
import { batches, rnFetchAll, rnPaperToCheck } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { contains, isInked, rnDocName, rnIsAdmin, rnKindWord, rnReturnHere, tidy } from '../../session/index.ts'
import { $, counted, draw, html, type Markup } from '../../theme/index.ts'
import { keyOf } from '../catalogue.ts'
import { clashWords, unreadClashes } from '../clashes.ts'
import { clockOf, mdOf, shortWhen } from '../figures.ts'
import { callsOf, heldCounts, heldInvoiceFor, heldOf, renderHeld, soldSinceStock, statusHere } from '../held/jobs.ts'
import { docNamed } from '../paper/status.ts'
import { mismatchWords } from '../paper/save-note.ts'
import { accountWith, page, type Account, type PastVisit } from '../state.ts'
import { ARRIVED_ALL, LIST_UNREAD, NEWS, type ListedArrival, type News } from './load.ts'

/** A button that opens a document. `account`: the store's id. */
const openDoc = ({ id, kind }: Pick<News, 'id' | 'kind'>, account: string): Markup =>
  html`<button type="button" class="btn" data-doc="${id}" data-account="${account}">Open the ${rnKindWord(kind)}</button>`

/** Says that a document of this login was voided or bills too much, because another document of the same call bills the goods. */
const newsRow = (doc: News): Markup => html`<li>
  <span class="words"><b>${accountWith(doc.account_id)!.name}</b> · ${
    doc.status === 'void'
      ? `Your ${rnDocName(doc)} was voided, because another document for the same visit already bills the goods.`
      : `Your ${docNamed(doc)} and the other documents for that visit bill more than was ordered.`
  }</span>
  ${openDoc(doc, doc.account_id)}
</li>`

const openCallsOf = (account: string) => callsOf(account).filter(({ status }) => status === 'open')

/** Says which special order has arrived for a store, where it is, and what to do next. */
function arrivedRow(order: ListedArrival): Markup {
  const { account_id, part_no, description, qty, fulfilled_at, loaded_at, van_id, doc } = order
  // Whether the store has a call in progress, and whether the goods are on this territory's van.
  const isOpen = openCallsOf(account_id).length > 0
  const isHere = van_id === page.STOCK_LOC
  const whose = rnIsAdmin(page.ME?.role) ? "the rep's" : 'your'
  const placeWords = isHere
    ? `on ${whose} van`
    : van_id
      ? 'on another van'
      : loaded_at
        ? `on ${whose} load ticket`
        : 'in the warehouse'
  const nextWords = doc
    ? ` — ${rnDocName(doc)} has it`
    : !isHere
      ? ''
      : isOpen
        ? ' — a visit is started for it; resume it, add what else the store needs, then Invoice'
        : ' — start a visit, and it is on the order'
  const whereWords = isHere
    ? html` · <span class="good">${placeWords}${nextWords}</span>`
    : ` · ${placeWords}${nextWords}`
  return html`<li>
    <span class="words"><b>${page.ACCTS.find(({ id }) => id === account_id)?.name}</b> · ${tidy(Number(qty))} × ${part_no}${description && ` — ${description}`}
      ${fulfilled_at && ` · filled ${shortWhen(fulfilled_at)}`}${whereWords}</span>
    ${
      doc
        ? html`<button type="button" class="btn" data-doc="${doc.id}" data-account="${account_id}">Open the invoice</button>`
        : html`<button type="button" class="btn" data-open="${account_id}">${isOpen ? 'Resume the visit' : 'Open the account'}</button>`
    }
  </li>`
}

/** Shows a call in progress. `isFirst`: the first one of the list. */
const openRow = (
  { id, name, isRetired }: Account,
  visit: PastVisit,
  isFirst: boolean,
): Markup => html`<li${isFirst && html` class="next"`}>
  <span class="words"><b>${name}</b>${isRetired && html` <span class="pill" title="Finish or cancel its call">retired</span>`} · started ${mdOf(visit.visit_date)}${
    visit.week_ending && visit.week_ending !== visit.visit_date && `, week ending ${mdOf(visit.week_ending)}`
  }${
    visit.updated_at && ` · saved ${clockOf(visit.updated_at)}`
  }<span data-totals="${visit.id}"></span><span class="gold" data-why="${visit.id}"></span></span>
  <button type="button" class="btn" data-cancel="${visit.id}" data-account="${id}">Cancel</button>
  <button type="button" class="btn go" data-open="${id}" data-visit="${visit.id}">Resume</button>
</li>`

/** What a cell shows where there is nothing: `none`, or a dash if it could not be read whether there is anything. */
const ifRead = (isRead: boolean, none: Markup): Markup | string => (isRead ? none : '—')

/** The date of a store's last call. It has a year only if that isn't the current one. On a phone, the year may then go onto a second line. */
function lastCall({ visit_date }: PastVisit): Markup {
  const [month, day, year] = mdOf(visit_date).split('/')
  return html`${month}/${day}${year && html`/<wbr>${year}`}`
}

/** Shows a store with the size of its shelf and its last call. */
function storeRow({ id, name }: Account): Markup {
  // How many parts the store's shelf carries; undefined until that was read.
  const size = page.SHELF_SIZES.get(id)
  const visits = callsOf(id)
  const isThrow = page.THROW.has(id)
  const canOpen = !!size || isThrow
  const isLastOpen = visits[0]?.status === 'open'
  // Not only the last call counts here: an older one is open again when its paper was voided.
  const hasOpenCall = visits.some(({ status }) => status === 'open')
  // Whether an open call is on this device only. It isn't under "In progress", so the button leads to it. Another new call of that day would replace it.
  const hasUnsent = heldCounts(id).some(
    ({ payload: { born, head } }) => born && statusHere({ id: head.id, status: 'open' }) === 'open',
  )
  const secondCallHint = 'A second call on this account. The one in progress is resumed from In progress, above.'
  return html`<tr class="${canOpen && 'click'}" data-account="${id}">
    <td>${visits.length ? html`<a href="#" data-past="${id}" title="This account's visits"><b>${name}</b></a>` : html`<b>${name}</b>`}</td>
    <td class="shelf">${size ? counted(size, 'line') : isThrow ? html`<span class="pill">write-offs</span>` : ifRead(size === 0, html`<span class="pill gold">no products</span>`)}</td>
    <td>${visits[0] ? lastCall(visits[0]) : ifRead(page.VISITS_LOADED, html`<span class="muted">never</span>`)}
      ${isLastOpen && html`<span class="pill gold">open</span>`}
      ${heldOf(id) && html`<span class="pill bad" title="Counted on this device and not sent to the server yet">not sent</span>`}</td>
    <td class="n">${
      canOpen
        ? hasOpenCall && !hasUnsent
          ? html`<button type="button" class="btn" data-new="${id}" title="${secondCallHint}">Start new</button>`
          : html`<button type="button" class="btn" data-open="${id}">Start a visit</button>`
        : size === 0 &&
          html`<a href="accounts.html?a=${id}&t=${page.TERR?.id}#shelf" title="A visit needs products on the shelf">Add products</a>`
    }</td>
  </tr>`
}

/** Says why the table of stores is empty. `filter`: what the rep has typed to find a store. */
function whyNone(filter: string): Markup | string {
  if (page.ACCTS.some(({ isRetired }) => !isRetired)) return `Nothing matches “${filter}”.`
  if (page.IS_OTHERS) {
    return 'No accounts you can see on this territory. If it is not one of yours, your login only shows the territories you cover.'
  }
  return html`No accounts here yet. <a href="accounts.html?t=${page.TERR?.id}">Add some first.</a>`
}

/** Draws the Visits list. */
export function renderPick(): void {
  // The territory's id.
  const t = page.TERR?.id
  draw(
    $('crumbPick'),
    html`<a href="app.html">Home</a> › <a href="app.html?t=${t}">Territory ${page.TERR?.name}</a> › Visits`,
  )
  $('pickTitle').textContent = page.TERR ? `Visits — territory ${page.TERR.name}` : 'Visits'
  renderHeld()
  // Calls whose paper says something else than their order.
  const mismatches = rnPaperToCheck.all().filter(({ account_id }) => accountWith(account_id))
  const news = NEWS.filter(({ account_id }) => accountWith(account_id))
  $('fixedCard').hidden = !mismatches.length && !news.length
  draw(
    $('fixedList'),
    html`${mismatches.map(
      ({ visit, account_id, doc, missing, unasked }) => html`<li>
    <span class="words"><b>${accountWith(account_id)!.name}</b> · ${mismatchWords(doc, missing, unasked)}</span>
    ${
      doc.says.length
        ? openDoc(doc, account_id)
        : html`<button type="button" class="btn" data-open="${account_id}" data-visit="${visit}">Open the call</button>`
    }
  </li>`,
    )}${news.map(newsRow)}`,
  )
  const clashing = unreadClashes().filter(({ account_id }) => accountWith(account_id))
  $('clashCard').hidden = !clashing.length
  draw(
    $('clashList'),
    html`${clashing.map(
      ({ id, account_id, visit_date, clashes }) => html`<li>
    <span class="words"><b>${accountWith(account_id)!.name}</b> · ${mdOf(visit_date)} ·${clashWords(clashes)}</span>
    <button type="button" class="btn" data-read="${id}" data-account="${account_id}">Got it</button>
  </li>`,
    )}`,
  )
  const arrived = ARRIVED_ALL.filter(
    ({ account_id, part_no, turndown }) =>
      !turndown && page.ACCTS.some(({ id }) => id === account_id) && !soldSinceStock(keyOf(part_no), null, account_id),
  )
  $('arrCard').hidden = !arrived.length
  draw($('arrList'), html`${arrived.map(arrivedRow)}`)
  const open = page.ACCTS.flatMap(account => openCallsOf(account.id).map(visit => ({ account, visit })))
  $('openCard').hidden = !open.length
  draw($('openList'), html`${open.map(({ account, visit }, i) => openRow(account, visit, i === 0))}`)
  fillOpenCalls()
  $('throwBtn').hidden = !page.ACCTS.some(({ id }) => page.THROW.has(id))
  $<HTMLAnchorElement>('cardsBtn').href = `writeback.html?t=${t}${rnReturnHere()}`
  // The button for the Excel cards is missing in the Android app, which can't save a file.
  $('cardsBtn').hidden = !!window.RNPrintBridge || !!window.RNShareBridge
  drawStores()
}

/** Runs for each key typed in the filter. Draws the stores, and reads again what is on the open calls. */
export function filterStores(): void {
  drawStores()
  fillOpenCalls()
}

function drawStores(): void {
  const filter = $<HTMLInputElement>('q').value.trim()
  const wanted = page.ACCTS.filter(({ name, isRetired }) => !isRetired && contains(name, filter))
  const stores = [...wanted.filter(({ id }) => !page.THROW.has(id)), ...wanted.filter(({ id }) => page.THROW.has(id))]
  draw($('pickRows'), html`${stores.map(storeRow)}`)
  $('pickTable').hidden = !stores.length
  $('pickEmpty').hidden = stores.length > 0 && !LIST_UNREAD
  draw($('pickEmpty'), html`${LIST_UNREAD ?? whyNone(filter)}`)
}

/** Writes beside each call in progress what is on it, and why it is still open. */
function fillOpenCalls(): void {
  const ids = [...$('openList').querySelectorAll<HTMLElement>('[data-totals]')].map(({ dataset }) => dataset.totals!)
  void whyStillOpen(ids, openTotals(ids))
}

/** Writes words beside a call in progress. `mark`: the place for them, `totals` or `why`. `id`: the call's. */
const writeMark = (mark: string, id: string, words: string) => {
  const host = document.querySelector(`[data-${mark}="${id}"]`)
  if (host) host.textContent = words
}

/**
 * Writes beside each open call how many parts were counted and how many units are ordered, but no money. Answers the ids of the calls that order
 * something; none if the calls can't be read.
 */
async function openTotals(ids: string[]): Promise<string[]> {
  const answers = await Promise.all(
    batches(ids).map(some =>
      rnFetchAll(() => client.from('rn_visit_lines').select('visit_id, counted, ordered').in('visit_id', some)),
    ),
  )
  if (answers.some(({ error }) => error)) return []
  const lines = answers.flatMap(({ data }) => data)
  for (const id of ids) {
    const own = lines.filter(({ visit_id }) => visit_id === id)
    const countedLines = own.filter(({ counted: count }) => count !== null).length
    const ordered = own.filter(({ ordered: order }) => Number(order) > 0)
    const items = ordered.reduce((sum, { ordered: order }) => sum + Number(order), 0)
    const parts = [
      countedLines && `${countedLines} counted`,
      items && `${counted(items, 'item')} to order on ${counted(ordered.length, 'line')}`,
    ].filter(Boolean)
    writeMark('totals', id, ` · ${parts.join(', ') || 'nothing counted yet'}`)
  }
  return lines.filter(({ ordered }) => Number(ordered) > 0).map(({ visit_id }) => visit_id)
}

/**
 * Writes beside each open call why it is still open: some of its documents have still to be signed, or to be finished with Submit, or ordered goods are
 * on none of them. If a document was voided, perhaps by the office, the rep has to know that before billing the goods again. `ordering`: the ids of
 * the calls that order something.
 */
async function whyStillOpen(ids: string[], ordering: Promise<string[]>): Promise<void> {
  const answers = await Promise.all(
    batches(ids).map(some =>
      rnFetchAll(() =>
        client
          .from('rn_invoice_summary')
          .select('visit_id, status, signed_at, signed_on_paper, delivered_at')
          .in('visit_id', some),
      ),
    ),
  )
  if (answers.some(({ error }) => error)) return
  const docs = answers.flatMap(({ data }) => data)
  const withOrder = await ordering
  for (const id of ids) {
    const ofCall = docs.filter(({ visit_id }) => visit_id === id)
    const own = ofCall.filter(({ status }) => status !== 'void')
    const voided = ofCall.length - own.length
    const open = own.filter(({ status }) => status !== 'signed')
    const signed = open.filter(isInked).length
    const why = [
      open.length > signed && `${counted(open.length - signed, 'document')} not signed yet`,
      signed && `${counted(signed, 'document')} signed and not submitted`,
      own.length && !open.length && 'not all of it is invoiced yet',
      voided && !open.length && `${counted(voided, 'document')} voided`,
      !ofCall.length && withOrder.includes(id) && !heldInvoiceFor(id) && 'no document yet',
    ].filter(Boolean)
    writeMark('why', id, why.map(words => ` · ${words}`).join(''))
  }
}
