// The list of a territory's stores: its filter, its order, and the line above it.
import { storesWithDraft } from '../../data/index.ts'
import { boxOf, client, longList, typedIn } from '../../page/index.ts'
import { norm, rnReturnHere, rnToday } from '../../session/index.ts'
import { $, assign, counted, draw, html, withAnd } from '../../theme/index.ts'
import { askRequests, loadAll } from '../load.ts'
import { openAccount } from '../record/open.ts'
import { changed, isDistributor, page, settingsOf, whenChanged, type AccountRequest } from '../state.ts'
import { readCalls } from './calls.ts'
import { doneMessages } from './done.ts'
import { fillFrequency } from './frequency.ts'
import { rowOf } from './row.ts'
import { hasNeed, inOrder, matching, storeOf, type Column, type Need, type Order, type Store } from './stores.ts'
import { joined, requestClauses, summary } from './summary.ts'

/** The list of accounts may be long, so its rows are only drawn when they are scrolled to. */
const { showRows, wireRows } = longList<Store>('accountList')

/** All of the territory's stores, in order. The filter is applied when the rows are drawn. */
let stores: Store[] = []
let order: Order = { key: 'name', dir: 1 }
/** Whether the list shows the retired stores in place of the live ones. */
let showsRetired = false
/** The button above the list that is pressed: only stores with an overdue call show, or only those with a visit to resume. Null: all show. */
let need: Need | null = null

/** The message about the last estimate of call frequencies. */
let FREQ_SAID = ''

/** The stores with all that the list shows of them. Only admins see the territory's account for promotions, which is no store. */
function makeStores(): Store[] {
  // What the page knows besides the accounts and their settings.
  const known = {
    areSettingsRead: page.SETTINGS_READ,
    listNames: new Map(page.LISTS.map(({ id, name }) => [id, name])),
    lastCallDays: page.LASTCALL,
    openVisits: page.OPENVIS,
    storesWithDraft: new Set(storesWithDraft()),
  }
  const all = page.ACCTS.map(account => storeOf(account, settingsOf(account.id), known))
  return inOrder(isDistributor() ? all : all.filter(({ internalKind }) => internalKind !== 'promo'), order)
}

function renderList(): void {
  stores = makeStores()
  const { name = '', id = '' } = page.TERR ?? {}
  draw($('listCrumb'), html`<a href="app.html">Home</a> › <a href="app.html?t=${id}">Territory ${name}</a> › Accounts`)
  $('listTitle').textContent = `Accounts — territory ${name}`
  drawSummary()
  drawNeedButtons()
  drawRows()
}

/** Whether this login may take a declined request for an account off the list. */
const mayClear = ({ requested_by }: AccountRequest) => isDistributor() || requested_by === page.ME?.id

function drawSummary(): void {
  const doneWords = [...doneMessages(), FREQ_SAID]
    .filter(Boolean)
    .map(what => html`<span class="msg ok">${what}</span>`)
  const listWords = page.UNREAD ? `Could not read the accounts: ${page.UNREAD}` : summary(stores, showsRetired)
  draw($('listSub'), joined([joined([...doneWords, listWords], ' '), ...requestClauses(page.REQS, mayClear)]))
}

/** The live stores or the retired ones, whichever the list shows, before the filter and the buttons above it are applied. */
const shownStores = () => stores.filter(({ isRetired }) => isRetired === showsRetired)

/** Buttons that show only the stores with an overdue call, or only those with a visit to resume. */
function drawNeedButtons(): void {
  const today = rnToday()
  const count = (what: Need) => shownStores().filter(store => hasNeed(store, what, today)).length
  const [overdueCount, resumeCount] = [count('overdue'), count('resume')]
  if (need && !count(need)) need = null
  const button = (what: Need, words: string) =>
    html`<button type="button" class="btn sm" data-need="${what}" aria-pressed="${need === what}">${words}</button>`
  // Whether the accounts were read, but not all that the list says of them.
  const isIncomplete = !page.UNREAD && page.MISSING.size > 0
  // Whether the page can tell at all that no call is overdue.
  const isKnown = !isIncomplete && page.LASTCALL && shownStores().length > 0
  draw(
    $('needs'),
    html`${overdueCount > 0 && button('overdue', counted(overdueCount, 'call overdue', 'calls overdue'))}${
      resumeCount > 0 && button('resume', `${resumeCount} to resume`)
    }${!overdueCount && !resumeCount && isKnown && html`<span class="muted">No call is overdue.</span>`}${
      isIncomplete && html`<span class="msg">Could not read ${withAnd([...page.MISSING])}.</span>`
    }`,
  )
}

function drawRows(): void {
  const today = rnToday()
  const found = matching(shownStores(), typedIn('filter')).filter(store => !need || hasNeed(store, need, today))
  // Rows further down are drawn later, when the page may have another address. So each row looks up anew where its links lead back to.
  showRows(found, store => rowOf(store, today, `&t=${page.TERR?.id}${rnReturnHere()}`))
  $('accountList').hidden = !found.length
  $('listNone').hidden = found.length > 0 || !!page.UNREAD
  $('listNone').textContent = found.length ? '' : whyNone()
}

function whyNone(): string {
  if (!page.ACCTS.length) return 'No accounts in this territory yet.'
  const typed = typedIn('filter')
  if (!typed) return `No ${showsRetired ? 'retired' : 'live'} accounts in this territory.`
  // Stores that the list leaves out: the retired ones or, while it shows those, the live ones.
  const others = matching(stores, typed).length
  const kind = showsRetired ? 'live' : 'retired'
  return `Nothing matches "${typed}".${others ? ` ${counted(others, `${kind} account does`, `${kind} accounts do`)}.` : ''}`
}

/** Runs for each key typed in the filter. It lets go of the buttons above the list, or a store that isn't overdue would seem to be missing. */
function search(): void {
  if (need) {
    need = null
    drawNeedButtons()
  }
  drawRows()
}

function sortBy(key: Column): void {
  order = { key, dir: order.key === key && order.dir === 1 ? -1 : 1 }
  for (const heading of $('accountList').querySelectorAll<HTMLElement>('[data-by]')) {
    const isOrder = heading.dataset.by === key
    heading.querySelector('.rnSortMark')!.textContent = !isOrder ? '' : order.dir === 1 ? ' ▲' : ' ▼'
    heading.closest('th')!.ariaSort = !isOrder ? 'none' : order.dir === 1 ? 'ascending' : 'descending'
  }
  stores = inOrder(stores, order)
  drawRows()
}

async function removeRequest(request: string): Promise<void> {
  // oxlint-disable-next-line fieldhand/one-way -- deletes a declined request that somebody has read
  await client.from('rn_account_requests').delete().eq('id', request)
  const { data } = await askRequests()
  if (data) page.REQS = data
  drawSummary()
}

async function estimateFrequencies(button: HTMLButtonElement): Promise<void> {
  assign(button, { textContent: 'estimating…', disabled: true })
  // `thin`: the accounts whose calls are too few for an estimate, or too far apart.
  const { set, thin, error } = await fillFrequency(
    stores.filter(({ isRetired, lacksWeeks }) => lacksWeeks && !isRetired).map(({ id }) => id),
  )
  const names = thin.map(id => stores.find(store => store.id === id)?.name ?? 'an account').join(', ')
  FREQ_SAID = error
    ? `Could not set the call frequencies: ${error}`
    : `${set.length ? `Set the call frequency on ${counted(set.length, 'account')} from their history.` : 'Nothing set.'}${
        thin.length ? ` ${thin.length} had too few calls to tell (${names}) — set those by hand.` : ''
      }`
  await loadAll()
  drawSummary()
}

function pressButton(button: HTMLButtonElement): void {
  const { dataset } = button
  if (dataset.clear) return void removeRequest(dataset.clear)
  if (dataset.estimate !== undefined) return void estimateFrequencies(button)
  if (dataset.need) {
    need = need === dataset.need ? null : (dataset.need as Need)
    boxOf('filter').value = ''
  }
  if (dataset.retired !== undefined) {
    showsRetired = !showsRetired
    drawSummary()
  }
  drawNeedButtons()
  drawRows()
}

/** A press anywhere on a row opens its account. With Ctrl, Command or Shift, the browser follows the name as a link, into a new tab for instance. */
function pressRow(event: MouseEvent, row: HTMLElement): void {
  const link = (event.target as Element).closest('a')
  if (link?.closest('.resume') || (link && (event.ctrlKey || event.metaKey || event.shiftKey))) return
  event.preventDefault()
  void openAccount(row.dataset.id!)
}

export function wireList(): void {
  wireRows()
  whenChanged(['list', 'calls'], renderList)
  whenChanged(['read', 'visits'], () => void readCalls())
  $('filter').addEventListener('input', search)
  $('filter').addEventListener('keydown', event => {
    const typed = typedIn('filter')
    if (event.key !== 'Enter' || !typed) return
    // Return also puts the keyboard of an iPad away, so it opens a store only if no other one matches, or if its whole name or number was typed.
    const found = matching(shownStores(), typed)
    const exact = found.filter(({ name, accountNo }) => [name, accountNo].some(words => norm(words) === norm(typed)))
    const [store, other] = exact.length ? exact : found
    if (store && !other) void openAccount(store.id)
  })
  $('v-list').addEventListener('click', event => {
    const target = event.target as Element
    const button = target.closest<HTMLButtonElement>('[data-need], [data-retired], [data-clear], [data-estimate]')
    const heading = target.closest<HTMLElement>('[data-by]')
    const row = target.closest<HTMLElement>('#accountList [data-id]')
    if (button) pressButton(button)
    if (heading) sortBy(heading.dataset.by as Column)
    if (row) pressRow(event, row)
  })
  // After Back from a visit, the browser may show this page as it was left. So everything that may have changed is read again.
  addEventListener('pageshow', event => {
    if (event.persisted && page.TERR) void changed('read')
  })
}
