// What the page reads: once, all at a time. Drilling, years and figures only group the same rows anew.
import { rnFetchAll } from '../data/index.ts'
import { client, isOfStore, newest } from '../page/index.ts'
import { rnCanWork, rnIsAdmin, type Profile } from '../session/index.ts'
import { readBundle } from './bundle.ts'
import { changed } from './changed.ts'
import { forgetFigures } from './figures.ts'
import { chooseStores } from './groups/groups.ts'
import { keepCopy, keptCopy } from './kept.ts'
import { mergeLive, type LiveStore } from './live.ts'
import { cleaned, correctionKey, dealersOf, monthRows, restate, salesRows } from './rows.ts'
import { page, type Correction, type Dealer } from './state.ts'

const readLive = (withTest: boolean) => client.rpc('rn_report_live_months', { p_with_test: withTest }, { get: true })
type LiveAnswer = Awaited<ReturnType<typeof readLive>>

/** When these can't be had, the months on screen stay as they are. */
function takeLive({ data, error }: Pick<LiveAnswer, 'data' | 'error'>, withTest: boolean): boolean {
  page.LIVE.error = error?.message ?? null
  if (error) return false
  page.LIVE.isRead = true
  page.WITH_TEST = withTest
  mergeLive((data ?? []) as unknown as LiveStore[])
  page.YEARS = yearsOf()
  forgetFigures()
  return true
}

/** The system's own months anew, with test documents or without. */
export const loadLive = newest(
  async (withTest: boolean) => readLive(withTest),
  async (answer, withTest) => {
    takeLive(answer, withTest)
    // Some stores are known from these documents alone.
    if (page.VIEW === 'stores') chooseStores()
    await changed('report')
    return page.LIVE.isRead
  },
)

interface Corrections {
  /** Null where there are none to be had, on the device neither. */
  data: Correction[] | null
  isLive: boolean
}

/** The corrected prices. Without signal the device's copy, so that sales stand there as they stood with it. */
async function readCorrections(): Promise<Corrections> {
  const key = `corrections|${page.ME!.id}`
  const { data, error } = await rnFetchAll(() => client.from('rn_history_price_adjust').select())
  if (error) return { data: (await keptCopy<Correction[]>(key)) ?? null, isLive: false }
  void keepCopy(key, data)
  return { data, isLive: true }
}

/** All sales at the corrected prices. */
function takeCorrections({ data }: Corrections): void {
  page.CORRECTIONS = data && new Map(data.map(row => [correctionKey(row), row]))
  restate(page.SALES, page.CORRECTIONS)
  forgetFigures()
}

/** Whoever has corrected a price reads them again. */
export const loadCorrections = newest(readCorrections, async answer => {
  if (!answer.isLive) return false
  takeCorrections(answer)
  await changed('report')
})

/** The names that several parts are reported under. Without them each stands for itself. */
async function readReportAs(): Promise<Map<string, string>> {
  const { data } = await rnFetchAll(() =>
    client.from('rn_products').select('id, part_no, part_short, report_as').not('report_as', 'is', null),
  )
  const names = data.flatMap(({ part_no, part_short, report_as }) =>
    [part_no, part_short].map(part => [cleaned(part), report_as!.trim()] as const),
  )
  return new Map(names.filter(([part]) => part))
}

/**
 * Whose documents this login reads: those of the stores that it works with. The history of every territory may be open to it all the same.
 * Null for everybody's, and where nobody can tell.
 */
async function readReach(role: Profile['role'] | undefined): Promise<((dealer: Dealer) => boolean) | null> {
  if (rnIsAdmin(role) || isOfStore(role)) return null
  if (!rnCanWork(role)) return () => false
  const { data, error } = await rnFetchAll(() => client.from('accounts').select('id, territory_id'))
  if (error) return null
  const accounts = new Set<string | null>(data.map(({ id }) => id))
  const territories = new Set([page.ME?.territory_id, ...data.map(({ territory_id }) => territory_id)])
  return ({ account_id, territory_id }) => (account_id ? accounts.has(account_id) : territories.has(territory_id))
}

const yearsOf = (): number[] =>
  [...new Set([...page.MONTHS, ...page.SALES].map(({ year }) => year))].sort((a, b) => b - a)

/** Everything behind the report. Answers why there is none, if the history can't be had, and whether there is any beyond this login's reach. */
export async function loadHistory(user: string): Promise<{ error: string | null; isElsewhere: boolean }> {
  const territories = client.from('territories').select('id, name').eq('distributor_id', page.ME!.distributor_id!)
  const [{ data, error, known }, live, names, { data: TERRS }, reaches, corrections] = await Promise.all([
    readBundle(user),
    readLive(false),
    readReportAs(),
    territories.order('name'),
    readReach(page.ME!.role),
    readCorrections(),
  ])
  if (error) return { error: error.message, isElsewhere: false }
  page.TERRS = TERRS ?? []
  page.MONTHS = monthRows(data ?? {})
  page.SALES = salesRows(data ?? {}, names)
  page.DEALERS = dealersOf(page.MONTHS, page.SALES)
  for (const { dealer, year } of page.MONTHS) {
    const one = page.DEALERS.get(dealer)!
    one.sheetsTo = Math.max(year, one.sheetsTo ?? 0)
  }
  for (const dealer of page.DEALERS.values()) if (reaches && !reaches(dealer)) dealer.isFar = true
  takeCorrections(corrections)
  if (!corrections.isLive) loadCorrections.later()
  if (!takeLive(live, false)) loadLive.later(false)
  page.YEARS = yearsOf()
  return { error: null, isElsewhere: known }
}
