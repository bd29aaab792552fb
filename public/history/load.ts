// Reads the history in two parts: what dealers bought, and what they sold. Choosing a territory, a dealer, a year or a figure reads nothing more, but
// groups the same rows again. Only the calls on a dealer are read when its report opens.
import { rnFetchAll } from '../data/index.ts'
import { client, isOfStore, newest } from '../page/index.ts'
import { rnCanWork, rnIsAdmin, type Profile } from '../session/index.ts'
import { assign } from '../theme/index.ts'
import { readPart } from './bundle.ts'
import { changed } from './changed.ts'
import { forgetFigures } from './figures.ts'
import { chooseStores } from './groups/groups.ts'
import { readCopy, storeCopy } from './device-copies.ts'
import { mergeLive, type LiveStore } from './live.ts'
import { applyCorrections, cleanPart, correctionKey, type Buyer, type DealerSales } from './rows.ts'
import { takePurchases, takeSales } from './sheets.ts'
import { chosen, page, type Correction } from './state.ts'

/** Reads how many months of each year can be compared with the year before. Without signal, the device's copy is used. */
async function readFullMonths(): Promise<typeof page.FULL_TO | undefined> {
  const key = `full|${page.ME!.id}`
  const { data, error } = await client.rpc('rn_report_full_months', {}, { get: true })
  if (error) return readCopy(key)
  void storeCopy(key, data)
  return data as typeof page.FULL_TO
}

/** Reads what stores bought on this system's own documents, and how many months of each year can be compared with the year before. */
async function readLive(withTest: boolean) {
  page.WANTS_TEST = withTest
  const months = client.rpc('rn_report_live_months', { p_with_test: withTest }, { get: true })
  const [{ data, error }, FULL_TO = page.FULL_TO] = await Promise.all([months, readFullMonths()])
  return { data, error, FULL_TO }
}

/** Lists the years that there are purchases or sales for. Call this function after rows were read. */
function updateYears(): void {
  const years = [...page.PURCHASES, ...page.SALES].map(({ year }) => year)
  page.YEARS = [...new Set(years)].sort((a, b) => b - a)
  forgetFigures()
}

/** Takes over what stores bought on this system's own documents. If that could not be read, the page keeps what it had read before. */
function takeLive({ data, error, FULL_TO }: Awaited<ReturnType<typeof readLive>>, withTest: boolean): boolean {
  page.FULL_TO = FULL_TO
  page.LIVE.error = error?.message ?? null
  if (error) return false
  page.LIVE.isRead = true
  page.LIVE.stores = (data ?? []) as unknown as LiveStore[]
  page.WITH_TEST = withTest
  mergeLive(page.LIVE.stores)
  updateYears()
  return true
}

/** Reads again what stores bought on this system's own documents, with test documents or without. */
export const loadLive = newest(readLive, async (answer, withTest) => {
  const isRead = takeLive(answer, withTest)
  // There may be documents of stores that the old runsheets don't have. The report has to include these stores.
  if (page.VIEW === 'stores') chooseStores()
  await changed('report')
  return isRead
})

/** The answer to a request for all corrected prices. */
interface Corrections {
  /** Null if the corrected prices could not be read, and the device has no copy of them either. */
  data: Correction[] | null
  /** False if `data` is the device's copy. */
  isLive: boolean
}

/** The corrected prices. Without signal they come from the device's copy, so that sales look the same as with it. */
async function readCorrections(): Promise<Corrections> {
  const key = `corrections|${page.ME!.id}`
  const { data, error } = await rnFetchAll(() => client.from('rn_history_price_adjust').select())
  if (error) return { data: (await readCopy<Correction[]>(key)) ?? null, isLive: false }
  void storeCopy(key, data)
  return { data, isLive: true }
}

/** Recalculates what dealers sold at the corrected prices. */
function takeCorrections({ data }: Corrections): void {
  page.CORRECTIONS = data && new Map(data.map(row => [correctionKey(row), row]))
  applyCorrections(page.SALES, page.CORRECTIONS)
  forgetFigures()
}

/** Reads the corrected prices again after one was changed. */
export const loadCorrections = newest(readCorrections, async answer => {
  if (!answer.isLive) return false
  takeCorrections(answer)
  await changed('report')
})

/**
 * Reads the names that parts are reported under, by part number. All parts with one name count as one product, and a part without a name is a product
 * by itself.
 */
async function readReportAs(): Promise<Map<string, string>> {
  const { data } = await rnFetchAll(() =>
    client.from('rn_products').select('id, part_no, part_short, report_as').not('report_as', 'is', null),
  )
  const names = data.flatMap(({ part_no, part_short, report_as }) =>
    [part_no, part_short].map(part => [cleanPart(part), report_as!.trim()] as const),
  )
  return new Map(names.filter(([part]) => part))
}

/**
 * Answers a function that tells whether this login reads a dealer's documents. It reads those of the stores that it works with, even if it sees the
 * history of every territory. Null if it reads the documents of every dealer, or if that is not known.
 */
async function readReach(role: Profile['role'] | undefined): Promise<typeof page.REACHES> {
  if (rnIsAdmin(role) || isOfStore(role)) return null
  if (!rnCanWork(role)) return () => false
  const { data, error } = await rnFetchAll(() => client.from('accounts').select('id, territory_id'))
  if (error) return null
  const accounts = new Set<string | null>(data.map(({ id }) => id))
  const territories = new Set([page.ME?.territory_id, ...data.map(({ territory_id }) => territory_id)])
  return ({ account_id, territory_id }) => (account_id ? accounts.has(account_id) : territories.has(territory_id))
}

/** Whether this login sees the figures of every territory, and not only of its own. People of a store have no territory, so for them this is true. */
async function readsEverywhere(role: Profile['role'] | undefined): Promise<boolean> {
  if (rnIsAdmin(role) || isOfStore(role)) return true
  /** Either of these permissions lets a login see the figures of every territory. */
  const caps = ['report_all_territories', 'see_all_territories']
  const answers = await Promise.all(caps.map(cap => client.rpc('rn_can', { cap }, { get: true })))
  return answers.some(({ data }) => data === true)
}

/** Reads what dealers sold, the names that parts are reported under, and the corrected prices. */
const readSales = (user: string) =>
  Promise.all([readPart<DealerSales[]>('rv', user), readReportAs(), readCorrections()])

/** Takes over what dealers sold, with the corrected prices and the names that parts are reported under. Answers whether the sales could be read. */
function takeSalesAnswer([{ data, error }, names, corrections]: Awaited<ReturnType<typeof readSales>>): boolean {
  page.SOLD = { isRead: !error, error: error?.message ?? null }
  if (error) return false
  takeSales(data ?? [], names)
  takeCorrections(corrections)
  if (!corrections.isLive) loadCorrections.later()
  updateYears()
  return true
}

/**
 * Reads what dealers sold, after the first drawing. If the report is on the newest year, and the sales bring a newer one, the report changes to that
 * year.
 */
export const loadSales = newest(readSales, async (answer, user) => {
  // Somebody else has signed in while the sales were read.
  if (user !== page.ME?.id) return
  const isNewest = chosen.year === page.YEARS[0]
  const isRead = takeSalesAnswer(answer)
  if (isNewest) chosen.year = page.YEARS[0]!
  await changed('report')
  return isRead
})

/**
 * Reads what the report is first drawn from: what dealers bought. What they sold is read with it only if `withSales`, or if there are no purchases.
 * Answers the error, and in `hasHistory` whether the distributor has a history, even if this login may read none of it.
 */
export async function loadHistory(
  user: string,
  withSales: boolean,
): Promise<{ error: string | null; hasHistory: boolean }> {
  const territoriesQuery = client.from('territories').select('id, name').eq('distributor_id', page.ME!.distributor_id!)
  const readingSales = withSales ? readSales(user) : null
  // `REACHES` and `EVERYWHERE`: which dealers' documents this login reads, and whether the history covers every territory.
  const [{ data, error, hasHistory }, live, { data: TERRS }, REACHES, EVERYWHERE] = await Promise.all([
    readPart<Buyer[]>('vm', user),
    readLive(false),
    territoriesQuery.order('name'),
    readReach(page.ME!.role),
    readsEverywhere(page.ME!.role),
  ])
  if (error) return { error: error.message, hasHistory: false }
  assign(page, { TERRS: TERRS ?? [], REACHES, EVERYWHERE })
  takePurchases(data ?? [])
  updateYears()
  if (!takeLive(live, false)) loadLive.later(false)
  if ((withSales || !page.YEARS.length) && !takeSalesAnswer(await (readingSales ?? readSales(user))))
    return { error: page.SOLD.error, hasHistory: false }
  return { error: null, hasHistory }
}
