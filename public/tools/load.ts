// Counts the data of the chosen stores. People decide by these numbers what to delete, so the device's copy is not good enough.
import { batches, forIds, isLive, NO_SIGNAL, rnFetchAll, type ReadResult } from '../data/index.ts'
import { boxOf, client, newest, refocus, withViewLocked } from '../page/index.ts'
import { totOf } from '../session/index.ts'
import { $, assign, html, redraw } from '../theme/index.ts'
import { log } from './log.ts'
import { changed, chosenAccountIds, KINDS, page, type Call, type Found, type Kind } from './state.ts'

const readAccounts = (territory: string) =>
  rnFetchAll(() => client.from('accounts').select('id, name').eq('territory_id', territory).order('name'))

/** Reads documents that are to be deleted. There may be thousands, so until then they are only counted. */
export const readPapers = (ids: string[]) =>
  forIds(ids, some =>
    rnFetchAll(() => client.from('rn_invoices').select('id, status, visit_id').in('account_id', some)),
  )

/** How many calls show at first, and how many more with each press. */
export const callsPerPress = 100
/** How many calls show now, at most. */
let shownCalls = callsPerPress

/** Reads the newest calls: all of one store, or the latest dozen and the open ones of each store. `left`: how many more there are to show. */
async function readCalls(ids: string[]): Promise<ReadResult & { data: { calls: Call[]; left: number } }> {
  const allCalls = await forIds(ids, some =>
    rnFetchAll(() =>
      client
        .from((ids.length === 1 ? 'rn_visits' : 'rn_recent_visits') as 'rn_recent_visits')
        .select('id, visit_date')
        .in('account_id', some),
    ),
  )
  const newestFirst = allCalls.data.toSorted(
    (a, b) => b.visit_date!.localeCompare(a.visit_date!) || a.id!.localeCompare(b.id!),
  )
  // The ids of the calls that are shown.
  const shown = newestFirst.slice(0, shownCalls).map(({ id }) => id!)
  const detailsAnswer = await forIds(shown, some =>
    rnFetchAll(() =>
      client
        .from('rn_visits')
        .select('id, account_id, visit_date, status, updated_at, rn_visit_lines(count)')
        .in('id', some),
    ),
  )
  const calls = detailsAnswer.data
    .map(({ rn_visit_lines: [lines], ...call }) => ({ ...call, lines: lines!.count }))
    .sort((a, b) => shown.indexOf(a.id) - shown.indexOf(b.id))
  return { ...(isLive(allCalls) ? detailsAnswer : allCalls), data: { calls, left: newestFirst.length - shown.length } }
}

/** Reads how many calls and documents the stores `ids` have. The database keeps both numbers for each store. */
async function readTallies(ids: string[]): Promise<ReadResult & { data: Record<'visits' | 'documents', number> }> {
  const answer = await forIds(ids, some =>
    rnFetchAll(() => client.from('rn_account_tallies').select('id, kind, n').in('account_id', some)),
  )
  // How many calls each store has, and how many documents.
  const [calls, papers] = [true, false].map(isCall => answer.data.filter(({ kind }) => (kind === 'visit') === isCall))
  return { ...answer, data: { visits: totOf(calls!, 'n'), documents: totOf(papers!, 'n') } }
}

/** The kinds of data whose rows have to be counted. For calls and documents, the database keeps the numbers. */
const countedKinds: Kind[] = ['shelf', 'contacts', 'employees', 'settings', 'payments', 'spiffruns']

/** Counts the rows that the stores `ids` have in a table. */
async function countRows(table: string, ids: string[]): Promise<ReadResult & { data: number }> {
  const answers = await Promise.all(
    batches(ids).map(some =>
      client
        // The type of one table does for all, because they all have the columns that are named here.
        .from(table as 'rn_payments')
        .select('id', { count: 'exact', head: true })
        .in('account_id', some),
    ),
  )
  const { error = null, statusText = '' } = answers.find(answer => !isLive(answer)) ?? {}
  return { error, statusText, data: answers.reduce((sum, answer) => sum + (answer.count ?? 0), 0) }
}

async function readChosen(territory: string, account: string): Promise<Found & { unread: Set<string> }> {
  const unread = new Set<string>()
  // Answers null for what could not be read, and adds the reason to `unread`.
  const ifLive = async <T>(reading: Promise<ReadResult & { data: T }>): Promise<T | null> => {
    const answer = await reading
    if (isLive(answer)) return answer.data
    unread.add(answer.error?.message ?? NO_SIGNAL)
    return null
  }
  const TERR = page.TERRS.find(({ id }) => id === territory) ?? null
  const ACCTS = TERR ? await ifLive(readAccounts(territory)) : []
  const ACCT = ACCTS?.find(({ id }) => id === account) ?? null
  const found = { TERR, ACCTS, ACCT, VISITS: null, LEFT: 0, COUNTS: {}, unread }
  if (!ACCTS) return found
  const ids = chosenAccountIds(found)
  const [calls, tallies, ...counts] = await Promise.all([
    ifLive(readCalls(ids)),
    ifLive(readTallies(ids)),
    ...countedKinds.map(kind => ifLive(countRows(KINDS[kind].table, ids))),
  ])
  const { visits, documents } = tallies ?? { visits: null, documents: null }
  return {
    ...found,
    VISITS: calls?.calls ?? null,
    LEFT: calls?.left ?? 0,
    COUNTS: { visits, documents, ...Object.fromEntries(countedKinds.map((kind, i) => [kind, counts[i]])) },
  }
}

/** Counts the lines of calls. That takes longer than all the rest, so the page doesn't wait for it. */
const countLines = newest(
  (ids: string[]) => countRows('rn_visit_lines', ids),
  async answer => {
    page.COUNTS.lines = isLive(answer) ? answer.data : null
    await changed('found')
  },
)

/** Reads the stores of a territory, and counts the data of the chosen one or, if none is chosen, of all. */
export const load = newest(readChosen, async ({ unread, ...found }) => {
  assign(page, found)
  if (found.ACCTS) {
    redraw(
      $('account'),
      html`<option value="">— all accounts —</option>${found.ACCTS.map(({ id, name }) => html`<option value="${id}">${name}</option>`)}`,
    )
    boxOf('account').value = found.ACCT?.id ?? ''
  }
  for (const why of unread) log(`✗ ${why}`)
  await changed('found')
  if (found.ACCTS) void countLines(chosenAccountIds(found))
  return !unread.size
})

/** Reads everything again. `part` names the part of the page that is locked meanwhile, because it may still show another store. */
export async function refresh(part: 'found' | 'scope' = 'found', account = boxOf('account').value): Promise<void> {
  await withViewLocked(part, () => load(boxOf('territory').value, account))
  refocus($('refresh'))
}

/** Shows a hundred more calls. */
export async function showMore(): Promise<void> {
  shownCalls += callsPerPress
  await refresh()
}

/**
 * Reads everything again, so that the question before a deletion is about what is there now. The reading redraws the button that was pressed
 * (`button` is its selector), so the new button gets the focus.
 */
export async function reread(button: string): Promise<void> {
  await refresh('scope')
  $('found').querySelector<HTMLElement>(button)?.focus({ preventScroll: true })
}
