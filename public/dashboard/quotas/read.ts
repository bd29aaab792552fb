// Reads what the quota tracker shows: the years that have quotas, their stored weeks, the sales on documents, and the distributor's terms.
import { isLive, NO_SIGNAL, rnFetchAll, type ReadResult } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { filedWithin } from '../../session/index.ts'
import { assign } from '../../theme/index.ts'
import { readSales } from '../read.ts'
import { loadSlipValues } from '../slips.ts'
import { page } from '../state.ts'
import { appFigures, type AppFigures } from './app.ts'
import { quotas } from './state.ts'
import { termColumns, termsOf } from './terms.ts'

/** Why an answer can't be relied on; null when it can. */
export const whyUnread = (answer: ReadResult): string | null =>
  isLive(answer) ? null : (answer.error?.message ?? NO_SIGNAL)

/** Reads the distributor's own terms for bonuses; until then the usual ones apply. Answers whether the distributor's terms are known. */
export async function readTerms(): Promise<boolean> {
  const answer = await client
    .from('rn_distributor_settings')
    .select(termColumns)
    .eq('distributor_id', page.ME!.distributor_id!)
    .maybeSingle()
  quotas.TERMS_ERR = whyUnread(answer)
  if (!answer.error) assign(quotas, termsOf(answer.data))
  return quotas.TERMS_ERR === null
}

/** Reads whether this login may enter goals. Answers whether that is known now. */
async function readMaySet(): Promise<boolean> {
  const { data, error } = await client.rpc('rn_can', { cap: 'set_quotas' }, { get: true })
  quotas.CAN_SET = data === true
  return !error
}

/** The reading that `readCommon` has begun; undefined after an error, so that the next call reads again. */
let readingCommon: Promise<void> | undefined

/**
 * Reads the distributor's terms for bonuses, and whether this login may enter goals. That happens once; if it fails, it is repeated when a year is
 * read again.
 */
export const readCommon = (): Promise<void> =>
  (readingCommon ??= Promise.all([readTerms(), readMaySet()]).then(known => {
    if (known.includes(false)) readingCommon = undefined
  }))

/** Reads the years that have quotas: all that the login may see, or one territory's. The earliest comes first. */
export const readPlans = (territory?: string) =>
  rnFetchAll(() => {
    const plans = client.from('rn_sales_plans').select('*')
    return territory ? plans.eq('territory_id', territory) : plans
  }, ['fiscal_year', 'id'])

/**
 * The stored figures of these weeks. Their dates may be up to three days off, because weeks may have ended on another day when the figures were
 * stored.
 */
export const readStored = (weeks: string[], territory?: string) =>
  rnFetchAll(() => {
    const [from, to] = filedWithin({ list: weeks })
    const stored = client.from('rn_sales_weeks').select('*').gte('week_ending', from).lte('week_ending', to)
    return territory ? stored.eq('territory_id', territory) : stored
  })

/**
 * Reads what this system's own documents come to in these weeks. `app`: the sums, by territory and week. `error`: why some of the sales may be
 * missing.
 */
export async function readApp(weeks: string[], territory?: string): Promise<{ app: AppFigures; error: string | null }> {
  const salesAnswer = await readSales(client, ...filedWithin({ list: weeks }), territory ?? null)
  /** Why some OEM slips have no value yet; null when all have one. */
  const unpriced = await loadSlipValues(salesAnswer.data.slips)
  return { app: appFigures(salesAnswer.data, page.ACCTS, page.OEMV), error: salesAnswer.error?.message ?? unpriced }
}
