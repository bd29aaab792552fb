// What a unit costs the open account, and what its settings say of its calls. The warm pass sends these very requests.
import { NO_SIGNAL, rnFetchAll } from '../data/index.ts'
import { client } from '../page/index.ts'
import { toCents } from '../session/index.ts'
import { isOem, keyOf, loadCanon } from './catalogue.ts'
import { listed } from './list/load.ts'
import { isThrowCall, page, type Line } from './state.ts'
import { loadThrowPrices, throwValueOf, valuation } from './throw-away/prices.ts'

/** The account whose pricing the page holds. */
let PRICES_ACC: string | null = null
/** The price list of that store. */
let LIST: string | null = null

export const forgetPrices = (): void => {
  PRICES_ACC = null
}

export const isPriced = (account: string): boolean => PRICES_ACC === account

export async function readPricing(account: string) {
  const [prices, settings] = await Promise.all([
    rnFetchAll(
      () =>
        client
          .from('rn_account_pricing')
          .select('part_no, container_cost, incentive_per_container')
          .eq('account_id', account),
      ['account_id', 'part_no'],
    ),
    client
      .from('rn_account_settings')
      .select('is_delivery, call_frequency_weeks, price_list_id')
      .eq('account_id', account)
      .maybeSingle(),
    loadCanon(),
    listed,
  ])
  if (page.THROW.has(account)) await loadThrowPrices(account, settings.data?.price_list_id ?? null).catch(() => {})
  const isValued = !page.THROW.has(account) || valuation.LISTPRICE_ACC === account
  return {
    account,
    prices: prices.data,
    settings: settings.data,
    isWhole: !prices.error && !settings.error && isValued,
    /** Anything was there to answer. */
    isAnswered: [prices, settings].every(({ error }) => error?.message !== NO_SIGNAL),
  }
}

export function keepPricing({ account, prices, settings, isWhole }: Awaited<ReturnType<typeof readPricing>>): void {
  page.ACCT_DELIVERS = !!settings?.is_delivery
  LIST = settings?.price_list_id ?? null
  page.CALL_WEEKS = Number(settings?.call_frequency_weeks) || null
  page.SUMPRICE = new Map(
    prices.flatMap(({ part_no, container_cost, incentive_per_container }) => {
      if (container_cost === null) return []
      const cost = Number(container_cost)
      return [[keyOf(part_no), { cost, gross: cost + Number(incentive_per_container ?? 0) }] as const]
    }),
  )
  PRICES_ACC = isWhole ? account : null
}

const isUnpriced = (line: Line): boolean => !!line.product_id && !isOem(line) && !page.SUMPRICE.has(keyOf(line.part_no))

/** What the page has of the open account stays; what it lacks is read again. `lost`: lines that are worth something without being ordered. */
export async function loadAccountPricing(account: string, lost: Line[] = []): Promise<void> {
  if (!isPriced(account)) {
    const pricing = await readPricing(account)
    if (page.ACCOUNT?.id === account) keepPricing(pricing)
  }
  // Most calls order only what is on the shelf.
  const wanted = [...page.LINES.filter(({ ordered }) => ordered), ...lost]
  if (LIST && page.ACCOUNT?.id === account && wanted.some(isUnpriced))
    await loadThrowPrices(account, LIST).catch(() => {})
}

const priceOf = (line: Pick<Line, 'part_no' | 'product_id'>) => {
  if (isOem(line)) return null
  const own = page.SUMPRICE.get(keyOf(line.part_no))
  const isListed = isThrowCall() || valuation.LISTPRICE_ACC === page.ACCOUNT?.id
  const listed = own || !isListed ? null : throwValueOf(line)
  return own ?? (listed === null ? null : { cost: listed, gross: listed })
}

/** What a unit bills at here, and the same without the incentive; null where the manufacturer bills it, or nobody has a price. */
export const eachOf = (line: Pick<Line, 'part_no' | 'product_id'>): number | null => priceOf(line)?.gross ?? null
export const netOf = (line: Pick<Line, 'part_no' | 'product_id'>): number | null => priceOf(line)?.cost ?? null

/** What a lost sale of one would have billed at. */
export function unitValueOf(line: Pick<Line, 'part_no' | 'product_id'>): number | null {
  const gross = page.SUMPRICE.get(keyOf(line.part_no))?.gross ?? eachOf(line)
  return gross === null ? null : toCents(gross)
}
