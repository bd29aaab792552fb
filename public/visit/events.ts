// Handles presses on the page, and the browser's Back and Forward.
import { callDraftKey, rnClashes, rnPaperToCheck, rnWorkOn } from '../data/index.ts'
import { boxOf, client, tell, waitBriefly, withButtonOff } from '../page/index.ts'
import { rnParam } from '../session/index.ts'
import { $, device, undoBack } from '../theme/index.ts'
import { drawState } from './call/head.ts'
import { openAccount } from './call/open.ts'
import { viewVisit } from './call/view.ts'
import { loadCanon } from './catalogue.ts'
import { clashesForMe } from './clashes.ts'
import { draftFlush, sheetChanged, sheetDirty } from './draft.ts'
import { timeOf } from './figures.ts'
import { heldInvoiceFor, heldVisitJob, statusHere, wireHeld } from './held/jobs.ts'
import { isSigning, sayHeldDocs } from './held/screen.ts'
import { showMoreHistory } from './history.ts'
import { loadAll, showPick } from './list/list.ts'
import { isListWhole, loadList, loadStock, NEWS } from './list/load.ts'
import { showHistory } from './list/past.ts'
import { filterStores, renderPick } from './list/pick.ts'
import { loadPaper } from './paper/load.ts'
import { goToDoc } from './paper/status.ts'
import { forgetPrices, loadAccountPricing } from './pricing.ts'
import { loadRequests } from './requests/load.ts'
import { areRulesRead, renewRules } from './rules.ts'
import { cancelSavedVisit, cancelSheet } from './save/cancel.ts'
import { toList } from './save/leave.ts'
import { persist, readInBackground } from './save/persist.ts'
import { redrawPast, redrawRows, totals } from './sheet/draw.ts'
import { notAdded } from './sheet/typed.ts'
import { accountWith, page, whenChanged } from './state.ts'
import { renderSummary } from './summary/draw.ts'
import { isShowing, staying } from './views.ts'
import { warmQuietly } from './warm.ts'

/** Saves the call from its sheet. */
async function save(): Promise<void> {
  const visit = page.VISIT
  // Tells later whether the rep has stayed on the sheet.
  const isThere = staying()
  const pressedFrom = document.activeElement
  // Whether the rep has gone into a box since pressing Save.
  const isInBox = () => document.activeElement !== pressedFrom && !!document.activeElement?.matches('input, textarea')
  const saved = await withButtonOff('saveVisit', null, () =>
    persist('open', 'sheetMsg', { reopens: true, tells: true }),
  )
  if (!saved || saved.isHeld) return
  // After a save the sheet is opened again, but not if the rep has typed on or left it, or if the call was finished here or elsewhere.
  const isOver = !visit?.id || statusHere({ id: visit.id, status: visit.status }) !== 'open'
  if (!isThere() || isOver || !isShowing('sheet') || sheetChanged() || isInBox()) return void readInBackground(visit!)
  const [boxScroll, pageScroll] = [$('sheetBox').scrollTop, scrollY]
  const { note, failed } = saved.paper
  // The Visits list is only read here. It is drawn when the rep goes back to it.
  await openAccount(visit.account_id, { fromHistory: true, visit: visit.id, list: loadList() })
  $('sheetBox').scrollTop = boxScroll
  scrollTo(0, pageScroll)
  const missing = notAdded()
  tell('sheetMsg', `Saved ${timeOf(Date.now())}.${note}${missing && ` ${missing}`}`, failed || missing ? 'bad' : 'ok')
}

/**
 * Notes that the rep has read which figures of a call another save had changed differently. Without signal the server doesn't learn it, and the
 * message comes back when the Visits list is read again.
 */
async function markClashesRead(id: string, account: string): Promise<void> {
  rnClashes.seen(id)
  const visit = page.VISITS_BY.get(account)?.find(one => one.id === id)
  // Whether the server still lists figures that two saves have changed differently, and that this login hasn't read of.
  const isOnServer = clashesForMe(visit?.unread).length > 0
  if (visit) visit.unread = null
  renderPick()
  // oxlint-disable-next-line fieldhand/one-way -- the rep has read it
  if (isOnServer) await client.from('rn_visits').update({ unread: null }).eq('id', id).select('id')
}

/** Runs for each press on the Visits list. */
function pickClick(event: Event): void {
  const target = event.target as Element
  const button = target.closest<HTMLElement>(
    '[data-open], [data-new], [data-past], [data-cancel], [data-doc], [data-read]',
  )
  // Ids of stores (`open`, `newCallAt`, `past`, `account`), of calls (`resumes`, `cancel`, `clash`), and of a document (`doc`).
  const { open, visit: resumes, new: newCallAt, past, cancel, doc, read: clash, account } = button?.dataset ?? {}
  if (past) event.preventDefault()
  if (cancel) {
    const visit = page.VISITS_BY.get(account!)?.find(({ id }) => id === cancel)
    if (visit) void cancelSavedVisit(visit, false)
  } else if (past) void showHistory(past)
  else if (clash) void markClashesRead(clash, account!)
  else if (doc) {
    rnPaperToCheck.seen(doc)
    const isNews = NEWS.some(({ id }) => id === doc)
    // oxlint-disable-next-line fieldhand/one-way -- the rep has read it
    const read = isNews && client.from('rn_invoices').update({ unread_by: null }).eq('id', doc).select('id')
    // By opening the document, the rep has read the message that it was voided or bills too much. The page waits a moment until the server has noted
    // that. Without an answer, the document opens all the same.
    void waitBriefly(Promise.resolve(read)).then(() => goToDoc(doc, '', account))
  } else if (newCallAt) void openAccount(newCallAt, { startsNew: true })
  else {
    const id = open ?? target.closest<HTMLElement>('tr.click')?.dataset.account
    if (id) void openAccount(id, { resumes })
  }
}

/** Runs for each press on the list of a store's past calls. */
function pastClick({ target }: Event): void {
  const row = (target as Element).closest<HTMLElement>('[data-visit]')
  if (!row) return
  if (row.dataset.state === 'open') void openAccount(page.ACCOUNT!.id, { resumes: row.dataset.visit })
  else void viewVisit(row.dataset.visit!)
}

/**
 * When the signal is back: reads the catalogue and the van's stock. If the server had not answered for them, also the settings for calls (`rules.ts`)
 * and the store's special orders: goods that the store has turned down may still be on the order.
 */
async function readAfterOutage(): Promise<void> {
  if (!areRulesRead() && page.TERR) await renewRules(page.TERR.id)
  if (page.REQS_ERROR && !isShowing('pick')) await loadRequests()
  await showStock()
}

/** Reads the van's stock again, and draws it in the view that shows. */
async function showStock(): Promise<void> {
  await Promise.all([loadCanon(), loadStock()])
  if (isShowing('sum')) return renderSummary()
  if (isShowing('pick')) return warmQuietly()
  if (!isShowing('sheet')) return
  redrawRows()
  totals()
}

/**
 * Runs when the catalogue has come or changed. The parts may have other keys (`keyOf`) now, so everything that the page keeps by part is read again.
 */
async function readByNewKeys(): Promise<void> {
  forgetPrices()
  const vanRead = page.AVAIL.size ? loadStock() : null
  const account = page.ACCOUNT
  if (!account || !page.VISIT || isShowing('pick')) return
  const callReads = page.READONLY ? [] : [loadRequests(), loadPaper()]
  await Promise.all([loadAccountPricing(account.id), showMoreHistory(0), vanRead, ...callReads])
  if (isShowing('sum')) return renderSummary()
  if (!isShowing('sheet')) return
  redrawPast()
  totals()
}

/**
 * Runs when held work has changed, for instance because another tab has sent it. Once the open call was sent, its sheet no longer says “not sent”, and
 * once its documents were, it names them. `isDiscarded`: somebody has thrown the work away.
 */
async function showWhatWasSent(isDiscarded: boolean): Promise<void> {
  const id = page.VISIT?.id ?? null
  const [heldSave, heldDocs] = [heldVisitJob(id), heldInvoiceFor(id)]
  await sayHeldDocs()
  if (isDiscarded || isShowing('pick') || page.VISIT?.id !== id) return
  // A call that was begun on this sheet has no line that says so. It gets none now: that would move the sheet under the rep's finger.
  if (heldSave && !heldVisitJob(id) && !$('sheetSub').hidden) drawState()
  if (heldDocs && !heldInvoiceFor(id)) await loadPaper()
}

/** Runs after the browser's Back or Forward: opens what the address names. */
function followAddress(): void {
  const storeId = rnParam('a')
  if (isShowing('sheet') && !page.READONLY && storeId === page.ACCOUNT?.id) return
  // Unsaved work goes into the draft before another view opens.
  draftFlush()
  // If the device has no room for the draft, the sheet stays, and the rep is asked first.
  if (sheetDirty() && !device.isStored(callDraftKey(page.ACCOUNT!.id))) return void undoBack().then(toList)
  // If the store has several open calls, the one that was last on screen opens again.
  const resumes = page.VISIT?.account_id === storeId ? page.VISIT?.id : null
  if (accountWith(storeId)) void openAccount(storeId!, { fromHistory: true, resumes })
  else showPick()
}

export function wireEvents(): void {
  $('v-pick').addEventListener('click', event => {
    if (!(event.target as Element).closest('#heldCard')) pickClick(event)
  })
  $('histRows').addEventListener('click', pastClick)
  $('crumbSheet').addEventListener('click', event => {
    if (!(event.target as Element).closest('.toPast')) return
    event.preventDefault()
    void showHistory(page.ACCOUNT!.id)
  })
  boxOf('q').addEventListener('input', filterStores)
  $('throwBtn').addEventListener('click', () => {
    const account = page.ACCTS.find(({ id }) => page.THROW.has(id))
    if (account) void openAccount(account.id)
  })
  $('saveVisit').addEventListener('click', () => void save())
  $('cancelVisit').addEventListener('click', () => void cancelSheet())
  wireHeld(renderPick, loadAll)
  addEventListener('popstate', followAddress)
  addEventListener('rn-data-again', () => void readAfterOutage())
  whenChanged(['catalogue'], () => void readByNewKeys())
  whenChanged(['rules'], () => void showStock())
  addEventListener('rn-data-again', () => {
    if (!isListWhole) void loadAll()
  })
  addEventListener('rn-outbox-changed', ({ detail }) => {
    const discarded = detail?.discarded
    void showWhatWasSent(!!discarded)
    // The held save of this call was discarded. What it changed on the shelf was never sent, so the next save of this sheet has to send it.
    if (discarded?.kind === 'visit-save' && page.VISIT?.known && discarded.payload.head.id === page.VISIT.id)
      page.VISIT.known.shelf = undefined
  })
  // Other tabs may send held work of the store that is open here, but not while a customer is signing. What the rep types is merged into it later.
  whenChanged(['work'], () => rnWorkOn(isSigning() ? page.VISIT!.account_id : null))
  // Held work of the store that is open here isn't sent by itself: the rep may still change it.
  window.rnOutboxSkip = job => {
    // The id of the store that the held work is for.
    const account = job.kind === 'visit-save' ? job.payload.head.account_id : job.payload.account_id
    return (
      account === page.ACCOUNT?.id &&
      (isShowing('held') || ((isShowing('sheet') || isShowing('sum')) && !page.READONLY))
    )
  }
}
