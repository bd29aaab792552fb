// Draws the list of the territory's documents, and searches in it.
import { boxOf, wireFolds } from '../../page/index.ts'
import { contains, rnKindLabel, money, usDate } from '../../session/index.ts'
import { $, afterPaint, counted, draw, html, type Markup } from '../../theme/index.ts'
import { docStatusPill } from '../pills.ts'
import { isListFull, page, whenChanged, type ListRow } from '../state.ts'
import { foldedRows } from './groups.ts'
import { readOlder } from './read.ts'

function docRow(doc: ListRow): Markup {
  const isSlip = doc.kind === 'oem'
  const unpriced = isSlip ? 0 : (doc.unpriced_lines ?? 0)
  const numberLabel = doc.document_no
    ? html`<span class="muted">${doc.document_no}</span>`
    : html`<span class="pill gold" title="Sage MAS has not been given a number for this yet">no number</span>`
  return html`<tr class="doc click" data-doc="${doc.id}">
    <td class="when">${usDate(doc.doc_date)}</td>
    <td><b>${doc.account_name}</b><small>${usDate(doc.doc_date)}</small></td>
    <td><a href="invoice.html?t=${page.TERR?.id}&i=${doc.id}">${rnKindLabel(doc.kind)} ${numberLabel}</a></td>
    <td class="lines n">${doc.line_count}${
      unpriced > 0 &&
      html` <span class="pill gold" title="${counted(unpriced, 'line')} had no price">${unpriced} unpriced</span>`
    }</td>
    <td class="n">${isSlip ? '—' : money(doc.invoice_total)}</td>
    <td class="below">${docStatusPill(doc)}</td></tr>`
}

/** Whether this is a whole document number, such as NS-004512. */
const isWholeNumber = (typed: string) => /^\w+-\d{6,}$/.test(typed)

/** Why documents that are too old for the list may be missing in a search; blank if none can be. */
function olderWords(typed: string): string {
  const { number, unread } = page.OLDER
  if (!isListFull()) return ''
  if (!isWholeNumber(typed)) return 'Older documents: type the whole number.'
  if (number !== typed.toUpperCase()) return 'Looking among older ones…'
  return unread && `Could not read the older ones: ${unread}`
}

function whyEmpty(typed: string): Markup {
  const { TERR, ROWS, UNREAD, IS_OTHERS } = page
  if (UNREAD) return html`Could not load: ${UNREAD}`
  const older = olderWords(typed)
  if (older) return html`Nothing among the newest 1,000 documents matches “${typed}”. ${older}`
  if (ROWS.length) return html`Nothing matches “${typed}”.`
  if (IS_OTHERS) {
    return html`No documents you can see on this territory. If it is not one of yours, your login only shows the territories you cover.`
  }
  return html`Nothing raised yet. Invoices are raised from a call on the <a href="visit.html?t=${TERR?.id}">Visits</a> screen.`
}

/**
 * How many matches of a search are drawn at once. More follow as the end of the list comes near the window. A search shows no folded groups, so that
 * no match is hidden.
 */
const MATCHES_AT_ONCE = 25
/** What the search has found, and the list doesn't show yet. */
let matches: ListRow[] = []

function drawMatches(): void {
  const host = document.createElement('template')
  draw(host, html`${matches.splice(0, MATCHES_AT_ONCE).map(docRow)}`)
  $('listRows').append(host.content)
}

function fillWindow(): void {
  while (matches.length && $('listTable').getBoundingClientRect().bottom < 2 * innerHeight) drawMatches()
}

function renderList(): void {
  const { TERR } = page
  draw(
    $('crumbList'),
    html`<a href="app.html">Home</a> › <a href="app.html?t=${TERR?.id}">Territory ${TERR?.name}</a> › Invoices`,
  )
  $('listTitle').textContent = `Invoices — territory ${TERR?.name}`
  $('listSub').className = 'sub'
  $('listSub').textContent = 'Invoices, OEM slips and credit memos raised from calls.'
  renderRows()
}

function renderRows(): void {
  const { ROWS, OLDER, UNREAD } = page
  const typed = boxOf('q').value.trim()
  matches = typed
    ? [...ROWS, ...OLDER.docs].filter(
        ({ account_name, document_no }) => contains(account_name, typed) || contains(document_no, typed),
      )
    : []
  if (!matches.length && isWholeNumber(typed) && isListFull() && OLDER.number !== typed.toUpperCase())
    void readOlder(typed.toUpperCase())
  draw($('listRows'), html`${!typed && foldedRows(ROWS, docRow)}`)
  drawMatches()
  afterPaint(fillWindow)
  $('listTable').classList.toggle('flat', !!typed)
  $('listTable').hidden = !$('listRows').childElementCount
  /** What stands below the list, or in its place. */
  const note = UNREAD || $('listTable').hidden ? whyEmpty(typed) : typed && !isWholeNumber(typed) && olderWords(typed)
  $('listEmpty').hidden = !note
  draw($('listEmpty'), html`${note}`)
}

/** Draws the list after a group was opened or folded, and puts the focus back on that group's button. */
function redrawFrom(group: string): void {
  renderList()
  $('listRows').querySelector<HTMLElement>(`[data-group="${group}"] button`)!.focus({ preventScroll: true })
}

export function wireList(): void {
  whenChanged(['list'], renderList)
  whenChanged(['older'], renderRows)
  boxOf('q').addEventListener('input', renderList)
  wireFolds($('listRows'), page.OPEN, redrawFrom)
  addEventListener('scroll', fillWindow, { passive: true })
}
