// The card with all calls on an account, newest first, and their paper. It only shows them: calls are worked on a page of their own.
import { batches, callDraftKey, rnFetchAll } from '../../data/index.ts'
import { client, early, newest } from '../../page/index.ts'
import { usDate } from '../../session/index.ts'
import { $, assign, counted, device, draw, grouped, html, rnSay } from '../../theme/index.ts'
import type { RecordCard } from '../record/cards.ts'
import { page, whenChanged, type Account } from '../state.ts'
import { historyTable, type Call, type Doc, type Line } from './rows.ts'

/** An imported history is long, so only the lines of so many calls are read at a time. */
const VH_PAGE = 20

/** All that the card with the past calls knows. */
const history = {
  /** The id of the account whose calls the card shows. */
  VH_FOR: '',
  /** All calls of the account, newest first. */
  VH_VISITS: [] as Call[],
  /** By the call's id: the lines of its count sheet. Only calls that are drawn have theirs here. */
  VH_LINES: new Map<string, Line[]>(),
  /** By the call's id: its documents. */
  VH_DOCS: new Map<string, Doc[]>(),
  /** How many calls, from the newest, have their lines and are drawn. */
  VH_SHOWN: 0,
  /** The ids of the calls whose lines are unfolded. */
  VH_OPEN: new Set<string>(),
}

const callColumns = `id, visit_date, week_ending, status, source, notes, updated_at, created_at, carried_by_rep, outcome, outcome_reason`
const documentColumns =
  'id, visit_id, document_no, kind, status, invoice_total, signed_at, signed_on_paper, delivered_at, voided_at'
const lineColumns = 'id, visit_id, part_no, par_at_visit, counted, ordered, delivered, lost_qty, lost_unit_value'

/** While a call is open, the button Start says Resume, and another button starts a new call. `savedCount`: how many open calls are on file. */
function sayOpenVisit(account: string, savedCount = 0): void {
  if (page.CURRENT?.id !== account) return
  const [start, another] = [$<HTMLAnchorElement>('start'), $<HTMLAnchorElement>('startNew')]
  const visitWord = start.dataset.base?.includes('throw-away') ? 'throw-away' : 'visit'
  const hasOpenVisit = !start.hidden && (savedCount > 0 || !!device.read(callDraftKey(account)))
  another.hidden = !hasOpenVisit
  start.title = ''
  start.textContent = start.dataset.base ?? ''
  if (!hasOpenVisit) return
  start.textContent = savedCount > 1 ? `Resume a saved ${visitWord} (${savedCount})` : `Resume the ${visitWord}`
  start.title =
    savedCount > 1
      ? `${savedCount} ${visitWord}s are saved and not finished on this account — you will be asked which`
      : savedCount
        ? `A ${visitWord} is saved and not finished on this account`
        : 'Counts typed on this device were never saved'
  another.textContent = `Start a new ${visitWord}`
  another.href = `${start.href}&new=1`
}

/** How many calls are open on the account, as far as they have been read. */
const openVisitCount = (id: string) =>
  history.VH_FOR === id ? history.VH_VISITS.filter(({ status }) => status === 'open').length : 0

/**
 * Reads an account's calls and documents. If the address names the account, they are requested as the page opens, because the record's head says
 * whether a call is open.
 */
export const askVisits = early((id: string) =>
  Promise.all([
    rnFetchAll(() => client.from('rn_visits').select(callColumns).eq('account_id', id)),
    rnFetchAll(() => client.from('rn_invoice_summary').select(documentColumns).eq('account_id', id)),
  ]),
)

function readVisits({ id }: Account) {
  assign(history, {
    VH_FOR: id,
    VH_VISITS: [],
    VH_LINES: new Map(),
    VH_DOCS: new Map(),
    VH_SHOWN: 0,
    VH_OPEN: new Set(),
  })
  $('visitCnt').textContent = ''
  $('visitSub').textContent = 'Reading…'
  $('visitList').replaceChildren()
  return askVisits(id)
}

const loadVisitHistory = newest(readVisits, async ([visits, docs], { id }) => {
  const error = visits.error ?? docs.error
  if (error) {
    $('visitSub').textContent = ''
    draw($('visitList'), html`<p class="msg">Could not read the visits: ${error.message}</p>`)
    return false
  }
  history.VH_VISITS = visits.data.sort(
    (a, b) => b.visit_date.localeCompare(a.visit_date) || b.created_at.localeCompare(a.created_at),
  )
  sayOpenVisit(id, openVisitCount(id))
  history.VH_DOCS = grouped(docs.data, ({ visit_id }) => visit_id ?? '')
  return vhMore()
})

/** Reads and draws some more calls. False when their lines could not be read. */
async function vhMore(): Promise<boolean> {
  // `from`: how many calls are drawn already.
  const { VH_SHOWN: from, VH_VISITS: visits } = history
  const nextCalls = visits.slice(from, from + VH_PAGE)
  // Why some lines could not be read; blank if all were.
  let failed = ''
  for (const visitIds of batches(
    nextCalls.map(visit => visit.id),
    40,
  )) {
    const { data, error } = await rnFetchAll(() =>
      client.from('rn_visit_lines').select(lineColumns).in('visit_id', visitIds),
    )
    // Opening this account again, or another one, has replaced the lists meanwhile. So the answer is dropped.
    if (history.VH_VISITS !== visits) return true
    failed ||= error?.message ?? ''
    for (const visit of visitIds)
      history.VH_LINES.set(
        visit,
        data.filter(({ visit_id }) => visit_id === visit),
      )
  }
  // Two readings may have brought the same calls. They are counted only once.
  if (!failed) history.VH_SHOWN = Math.max(history.VH_SHOWN, from + nextCalls.length)
  renderVisitHistory(failed)
  return !failed
}

function renderVisitHistory(failed = ''): void {
  const { VH_VISITS, VH_SHOWN } = history
  const [newest] = VH_VISITS
  if (!newest) {
    $('visitCnt').textContent = '· none yet'
    $('visitSub').textContent = 'No calls recorded on this account yet.'
    return $('visitList').replaceChildren()
  }
  const totalWords = counted(VH_VISITS.length, 'call')
  const openCount = VH_VISITS.filter(({ status }) => status === 'open').length
  const importedCount = VH_VISITS.filter(({ source }) => source === 'import').length
  $('visitCnt').textContent = `· ${totalWords}, last ${usDate(newest.visit_date)}`
  $('visitSub').textContent = `${[
    `${totalWords}, the latest on ${usDate(newest.visit_date)}`,
    openCount && `${openCount} in progress`,
    importedCount && `${importedCount} brought in from the runsheet`,
  ]
    .filter(Boolean)
    .join(' · ')}. Tap a call to see what was counted and ordered.`
  // How many calls are not drawn yet.
  const left = VH_VISITS.length - VH_SHOWN
  draw(
    $('visitList'),
    html`
    ${failed && html`<p class="msg">Could not read the lines: ${failed}</p>`}
    ${historyTable(VH_VISITS.slice(0, VH_SHOWN), history)}
    ${left > 0 && html`<button type="button" id="vhMore" class="btn">Show older (${left} more)</button>`}`,
  )
}

export function wireHistory(): void {
  whenChanged(['visits'], () => page.CURRENT && loadVisitHistory(page.CURRENT))
  $('visitList').addEventListener('click', event => {
    const pressed = event.target as Element
    const moreButton = pressed.closest<HTMLButtonElement>('#vhMore')
    if (moreButton) {
      moreButton.disabled = true
      moreButton.textContent = 'Reading…'
      return void vhMore().catch(error => rnSay('Could not read the lines', String(error)))
    }
    const id = pressed.closest<HTMLElement>('tr.vh')?.dataset.visit
    if (!id || pressed.closest('a')) return
    if (!history.VH_OPEN.delete(id)) history.VH_OPEN.add(id)
    renderVisitHistory()
    $('visitList').querySelector<HTMLElement>(`[data-visit="${id}"] button`)?.focus()
  })
}

export const historyCard: RecordCard = {
  seed: ({ id }) => sayOpenVisit(id, openVisitCount(id)),
  read: loadVisitHistory,
}
