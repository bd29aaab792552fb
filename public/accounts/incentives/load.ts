// Reads an account's incentive grid and one week of its payouts, and puts together what the Incentives card shows.
import { rnFetchAll } from '../../data/index.ts'
import { boxOf, client, newest } from '../../page/index.ts'
import { isInPot, RN_WEEK_END_ERROR, rnAddDays, rnLoadWeekEnd, rnPayWeek, rnToday } from '../../session/index.ts'
import { $, assign, tab } from '../../theme/index.ts'
import { distributorRules } from '../load.ts'
import { resolveProduct } from '../shelf/lines.ts'
import { accountWith, page, type Account } from '../state.ts'
import { lockReportDuring } from './busy.ts'
import { noteUnsaved, readDraft, restoreCounts, restoreDraft, writeDraft } from './draft.ts'
import { headingOf, sortColumns } from './headings.ts'
import { proposeColumns } from './propose.ts'
import {
  allTexts,
  cardContent,
  COUNTED,
  forgetAccount,
  forgetReading,
  forgetReport,
  isWeekOver,
  redraw,
  rosterPeople,
  spiff,
  textAt,
  type Column,
  type PotDocument,
  type Week,
} from './state.ts'
import { fillBoxes, potFromShares } from './week.ts'

/** What the queries below need of an account. */
type Store = Pick<Account, 'id' | 'distributor_id'>

/** Empties the card for another account. */
function emptyCardFor(account: string): void {
  forgetAccount()
  assign(spiff, { FOR: account, LINKED: account === page.WANT_A ? page.WANT_WEEK : null })
  page.WANT_WEEK = null
  boxOf('spiffWeek').value = ''
  // On a slow line the rest of the record shows first. The empty card keeps its place there, so that the cards below don't move under a finger.
  $('spiffSub').textContent = 'Reading…'
  for (const part of ['spiffBody', 'spiffWeekNote', 'potDocList']) $(part).replaceChildren()
  for (const part of ['spiffDrop', 'spiffReview']) $(part).hidden = true
}

/** What tokens are worth: the distributor's own values, and those that were set for this account. */
export const readRates = ({ id, distributor_id }: Store) =>
  client
    .from('rn_spiff_rates')
    .select('*')
    .eq('distributor_id', distributor_id)
    .or(`account_id.is.null,account_id.eq.${id}`)

/** Reads the requests for other token values at this account that wait for approval. */
export const readTokenRequests = ({ id }: Store) =>
  client
    .from('rn_token_changes')
    .select('id, colour, old_value, new_value, note, requested_by, requested_at')
    .eq('account_id', id)
    .eq('status', 'requested')

/** Reads what doesn't depend on the week: columns, token values, and incentive money with the documents that it comes from. */
const readGrid = (store: Store) =>
  Promise.all([
    rnFetchAll(() => client.from('rn_account_spiff_columns').select('*').eq('account_id', store.id)),
    readRates(store),
    client.from('rn_spiff_pot').select('*').eq('account_id', store.id).maybeSingle(),
    rnFetchAll(() =>
      client
        .from('rn_invoice_summary')
        .select('id, document_no, doc_date, kind, status, voided_at, incentive_total')
        .eq('account_id', store.id),
    ),
    rnFetchAll(() =>
      client.from('rn_invoices').select('id').eq('account_id', store.id).not('spiff_paid_outside_at', 'is', null),
    ),
    // Requests for other token values. If they can't be read, the card keeps those that it knows.
    readTokenRequests(store),
  ])
/**
 * What `readGrid` has read: columns, token values, what was paid, documents, those whose incentives were paid out by hand, and requests for other
 * token values.
 */
type Grid = Awaited<ReturnType<typeof readGrid>>

/** A week's payouts come in one or more runs, each with its lines. One request reads both, so that the lines belong to these very runs. */
const readWeek = ({ id }: Store, week: string) =>
  client.rpc('rn_spiff_week', { p_account: id, p_week: week }, { get: true })

/** Locks the boxes, which then fade after a moment, or unlocks them. */
const lockBoxes = (isLocked: boolean) => assign($('spiffBody'), { inert: isLocked, ariaBusy: String(isLocked) })

/** Under this key the tab keeps at which account somebody is counting, in which week, and on which day (`noteWeek`). */
const WEEK_KEY = 'rn.spiffWeek'

/** Notes that somebody has chosen this week, on the card or with a link, or has saved its counts. */
export const noteWeek = (week: string): boolean => tab.write(WEEK_KEY, `${spiff.FOR} ${week} ${rnToday()}`)

/**
 * The week in which somebody may still be counting: they have worked in it in the last days, and since then the browser has only loaded the page again,
 * as it does when a tablet wakes on another day, or they have come back from a page that the record had led to. Undefined if the account was opened by
 * any other link.
 */
function begunWeek(account: string): string | undefined {
  const [load] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
  const [countedAt, week, day = ''] = tab.read(WEEK_KEY)?.split(' ') ?? []
  const isOpenedAnew = !load || (load.type === 'navigate' && !page.IS_BACK)
  if (isOpenedAnew || account !== page.WANT_A || account !== countedAt) return undefined
  // After four days, even a long weekend is over.
  return day >= rnAddDays(rnToday(), -4) ? week : undefined
}

/**
 * Reads an account, and the week that the card is to show. In the answer, `saves` has the payouts of that week, and `typed` what somebody has typed
 * during the reading, by the keys of the boxes.
 */
async function read(store: Store) {
  // Which week is the present one depends on the day on which the distributor's weeks end.
  await distributorRules
  if (RN_WEEK_END_ERROR) await rnLoadWeekEnd(client, store.distributor_id)
  if (spiff.LINKED === rnPayWeek()) spiff.LINKED = null
  // An account begins with the week of counts that were typed on this device and never saved, with that of the link, or with the one in which somebody
  // is still counting. Without any, it begins with the present week.
  const begun = spiff.WEEK ?? readDraft(spiff.FOR ?? '')?.week ?? spiff.LINKED ?? begunWeek(store.id)
  if (!begun) tab.remove(WEEK_KEY)
  else if (begun === spiff.LINKED) noteWeek(begun)
  const week = begun ?? rnPayWeek()
  // If the day on which the weeks end could not be read, this may be the wrong week. The card then shows only the error, and is read again.
  if (!spiff.WEEK && !RN_WEEK_END_ERROR) boxOf('spiffWeek').value = spiff.WEEK = week
  // The boxes are locked while another week is being read, because they still show the former one.
  lockBoxes(week !== spiff.SHOWN_WEEK)
  // The text of every box before the requests are sent.
  const before = allTexts()
  const [grid, saves] = await Promise.all([readGrid(store), readWeek(store, week)])
  return { week, grid, saves, typed: typedSince(before) }
}

/** The boxes whose text has changed since `before`, with their text now. */
const typedSince = (before: ReadonlyMap<string, string>): Map<string, string> =>
  new Map([...allTexts()].filter(([key, text]) => text !== before.get(key)))

/** Why the account could not be read; blank if it was. Requests for other token values don't count: the card works without them. */
const gridError = ([columns, rates, pot, documents, outside]: Grid) =>
  [columns, rates, pot, documents, outside].find(({ error }) => error)?.error?.message ?? ''

/** Puts what was read into `spiff`, the card's record: columns, token values, and incentive money with the documents that it comes from. */
function setGridData([columns, rates, pot, documents, outside, asks]: Grid): void {
  spiff.COLUMNS = columns.data
  spiff.RATES = rates.data ?? []
  if (asks.data) spiff.TOKEN_REQ = new Map(asks.data.map(ask => [ask.colour, ask]))
  // `owedMoney`: what is entered and not yet paid. `lastPaidByPerson`: the last week in which each person was paid, by their id.
  const { paid_spiff, paid_oem, owed: owedMoney, last_paid_on, people: lastPaidByPerson } = pot.data ?? {}
  spiff.POT_PAID = { spiff: paid_spiff ?? 0, oem: paid_oem ?? 0, owed: owedMoney ?? 0, last: last_paid_on ?? null }
  spiff.LAST_PAID = new Map(Object.entries((lastPaidByPerson ?? {}) as Record<string, string>))
  // Documents whose incentives were paid out by hand, before this system kept track of them.
  const leftOutIds = new Set(outside.data.map(document => document.id))
  spiff.POT_DOCS = documents.data
    .filter(isInPot)
    .map(({ document_no: no, doc_date: date, incentive_total, ...rest }) => ({
      id: rest.id,
      no,
      date,
      kind: rest.kind,
      status: rest.status,
      inc: Number(incentive_total),
      outside: leftOutIds.has(rest.id),
    }))
    .sort((a: PotDocument, b: PotDocument) => (b.date ?? '').localeCompare(a.date ?? ''))
}

/** Reads an account's incentives and a week of its payouts, and shows them in place of all that is on the card. */
const readAndShow = newest(read, ({ week, grid, saves, typed }, { id }) => {
  const FAILED = gridError(grid) || RN_WEEK_END_ERROR || ''
  const WEEK_FAILED = saves.error?.message ?? ''
  const isRead = !FAILED && !WEEK_FAILED
  // The boxes on screen are replaced now, so the device keeps their unsaved input as a draft.
  if (spiff.DIRTY && week === spiff.SHOWN_WEEK) writeDraft()
  forgetReading()
  refresh.outdate()
  assign(spiff, { FAILED, WEEK_FAILED, SHOWN_WEEK: week, TYPED: isRead ? typed : null })
  setGridData(grid)
  if (!WEEK_FAILED) fillBoxes(saves.data as unknown as Week)
  lockBoxes(false)
  showAccount(id)
  return isRead
})

/** Reads and shows what is saved for an account, in the week that was last chosen there. */
export function load(store: Store): Promise<void> {
  if (store.id !== spiff.FOR) emptyCardFor(store.id)
  return lockReportDuring(readAndShow(store))
}

/**
 * Whether the page has read the account's people, shelf and settings, and the catalogue: the grid is made from these. They may come after the card's
 * own reading.
 */
const isAccountDataRead = (account: string) =>
  page.EMPLOYEES.has(account) &&
  page.SHELVES.has(account) &&
  (page.READ.settings.has(account) || page.SETTINGS.has(account)) &&
  (page.PRODUCTS_READ || page.PRODUCTS.length > 0)

/** Shows the Incentives card, once the page has also read the account's people, shelf and settings, and the catalogue. What was typed stays. */
export function showAccount(account: string): void {
  if (account !== spiff.FOR || !spiff.SHOWN_WEEK) return
  if (!isAccountDataRead(account)) {
    // The grid can't be drawn before the page knows the account's people and shelf, for instance. An error is shown at once.
    if (spiff.FAILED) void redraw('card')
    return
  }
  if (spiff.TYPED) openWeek(account, spiff.TYPED)
  else layOutGrid(account)
  // Without a grid nothing can be saved, so nobody has to be asked before leaving.
  if (cardContent() === 'build') spiff.DIRTY = false
  $('spiffDrop').hidden = cardContent() !== 'grids'
  void redraw('card')
}

/** Lays out a week that was just read, with its unsaved input: the draft that this device holds, and what was `typed` while the week was read. */
function openWeek(account: string, typed: ReadonlyMap<string, string>): void {
  spiff.TYPED = null
  // Counts go into their boxes first. For their sake, `layOutGrid` keeps columns whose part is gone, and retired people, on the grid.
  restoreCounts(typed)
  layOutGrid(account)
  spiff.DMS_POT = potFromShares()
  const isDraftSaved = restoreDraft(typed)
  if (typed.size) noteUnsaved()
  // The account was opened in a past week only because of its draft. With nothing unsaved there, the card goes on to the present week.
  if (isDraftSaved && !spiff.IS_OPENED && isWeekOver()) {
    spiff.WEEK = null
    void load(accountWith(account)!)
  }
  spiff.IS_OPENED = true
}

/** Whether a count in this column differs from what is saved. */
const isUnsaved = ({ id }: Column) =>
  [...spiff.COUNTS].some(([key, text]) => key.endsWith(`|${id}`) && text !== textAt(key, spiff.BASE))

/** Decides which columns and people are on the grid. Without any column, it works out which columns a grid could have. */
function layOutGrid(account: string): void {
  // The store's shelf: each line with its product, which is null if the catalogue lacks the part.
  const shelf = (page.SHELVES.get(account) ?? []).map(line => ({ line, product: resolveProduct(line.part_no) }))
  // The shelf's lines to whose service the store gives a name of its own.
  const withOwnName = shelf.filter(({ line, product }) => product && line.service_label)
  spiff.SERVICE_LABEL = new Map(withOwnName.map(({ line, product }) => [product!.id, line.service_label!]))
  // The ids of the products that the store carries now.
  const activeProducts = new Set(shelf.filter(({ line }) => line.active).map(({ product }) => product?.id))
  // A column whose part is gone from the shelf stays until what is typed in it is saved.
  const isLeftOut = (column: Column) =>
    !!column.product_id && !activeProducts.has(column.product_id) && !isUnsaved(column)
  const shown = sortColumns(spiff.COLUMNS.filter(column => !isLeftOut(column)))
  for (const group of COUNTED) spiff.COLS[group] = shown.filter(({ staff_group }) => staff_group === group)
  spiff.HIDDEN = spiff.COLUMNS.filter(isLeftOut).map(headingOf)
  spiff.SEED = shown.length ? null : proposeColumns(shelf, spiff.RATES)
  rosterPeople()
}

/**
 * Reads columns and incentive money again, which others may have changed. The counts on screen stay. If the reading fails, all stays as it was.
 */
export const refresh = newest(
  async (store: Store) => ({ before: spiff.COLUMNS, grid: await readGrid(store) }),
  ({ before, grid }, { id }) => {
    if (id !== spiff.FOR) return true
    const isRead = !gridError(grid)
    const { COLUMNS } = spiff
    if (isRead) setGridData(grid)
    // Keeps columns that were added or changed here meanwhile: they are newer than the answer.
    if (COLUMNS !== before) spiff.COLUMNS = COLUMNS
    showAccount(id)
    return isRead
  },
)

/**
 * Ends a save: shows the week as it was saved (`saved`). Boxes that differ from `atSave`, their texts when the save began, were typed in since and
 * are still unsaved.
 */
export function showSavedWeek(saved: Week, atSave: ReadonlyMap<string, string>): void {
  const typed = typedSince(atSave)
  forgetReport()
  fillBoxes(saved)
  spiff.RESTORED = null
  spiff.DMS_POT = potFromShares()
  for (const [key, text] of typed) spiff.COUNTS.set(key, text)
  spiff.DIRTY = typed.size > 0
  writeDraft()
  noteWeek(spiff.SHOWN_WEEK!)
  window.rnPaintSaves?.()
}
