// Reads what sold at one store, and its prices. Each of the two is drawn as soon as it is there, without waiting for the other.
import { rnFetchAll } from '../../data/index.ts'
import { changes, client, newest } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import { page } from '../state.ts'
import { spansOf, type SpanRow } from './spans.ts'
import { store, type Line } from './state.ts'

/** Events: `spans` after reading what sold, and `lines` after reading the prices. */
export const { changed: storeChanged, whenChanged: whenStoreChanged } = changes<'spans' | 'lines'>()

/** The usual words under the report's title, for when there is no error to show there. */
let usualSub: string | null = null

function showReadProblem(problem: string | null): void {
  const line = $('cproSub')
  usualSub ??= line.textContent
  line.textContent = problem ? `Could not read your program: ${problem}` : usualSub
  $('cproBody').classList.remove('awaited')
}

/** Reads what sold off the shelf, and the store's counts of repair orders. */
export const loadSpans = newest(
  () =>
    Promise.all([
      client.rpc('rn_my_account_spans', { p_account: page.STORE! }, { get: true }),
      rnFetchAll(() =>
        client.from('rn_shop_cpro').select('from_date, to_date, ro_count').eq('account_id', page.STORE!),
      ),
    ]),
  async ([spans, counts]) => {
    const error = spans.error ?? counts.error
    showReadProblem(error?.message ?? null)
    if (error) return false
    store.SPANS = spansOf(spans.data as unknown as SpanRow[], rnToday())
    store.COUNTS = counts.data
      .map(({ from_date, to_date, ro_count }) => ({ from: from_date, to: to_date, orders: ro_count }))
      .sort((a, b) => (a.from < b.from ? -1 : 1))
    await storeChanged('spans')
    return true
  },
)

const loadPrices = newest(
  async () => client.rpc('rn_my_account_lines', { p_account: page.STORE! }, { get: true }),
  async ({ data, error }) => {
    store.unread = error?.message ?? null
    if (!error) store.LINES = data as unknown as Line[]
    await storeChanged('lines')
    return !error
  },
)

/** Reads the prices of the shelf. Answers why that failed, or null. */
export async function loadLines(): Promise<string | null> {
  await loadPrices()
  return store.unread
}
