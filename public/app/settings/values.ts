// The settings as somebody types them and as they are stored: shares are typed as percents and stored as fractions.
import type { Insert, Row } from '../../data/index.ts'
import { fractionOf, numberIn, percentOf, RN_DAYS, rnLateDays } from '../../session/index.ts'
import { withAnd } from '../../theme/index.ts'

/** A prefix for document numbers: the initials of the distributor's name, or nothing if that is a single word. */
export function proposedPrefix(name: string): string {
  const words = name
    .split(/\s+/)
    .map(word => word.replace(/[^a-z\d]/gi, ''))
    .filter(Boolean)
  return words.length < 2
    ? ''
    : words
        .map(word => word[0])
        .join('')
        .toUpperCase()
        .slice(0, 4)
}

/** Says which days after the end of a week still count in it. */
export const weekEndWords = (weekEndsOn: string): string =>
  `What is done on ${withAnd(rnLateDays(Number(weekEndsOn)))} still counts in the week that ended on ${RN_DAYS[Number(weekEndsOn)]}.`

export const isPrefix = (typed: string): boolean => /^[A-Z\d]{2,8}$/.test(typed)

/** Whether a time zone has the same time as this device, in winter and in summer. */
export const isOwnZone = (timeZone: string): boolean =>
  [0, 6].every(month => {
    const noon = new Date(new Date().getFullYear(), month, 1, 12)
    return noon.toLocaleString('en-US', { timeZone }) === noon.toLocaleString('en-US')
  })

/** Makes columns from typed texts. Each box is named after its column, and blank text becomes null. */
export const textOrNull = (typed: Record<string, string>): Record<string, string | null> =>
  Object.fromEntries(Object.entries(typed).map(([name, text]) => [name, text.trim() || null]))

/**
 * What is wrong with the two limits for suggesting whole cases of OEM parts, or null. Both are compared with how much of a case a store sells from
 * one call to the next. From `high` on, the count sheet suggests at least one case; below `low`, it suggests none.
 */
export function caseLimitsProblem(high: number, low: number): string | null {
  if (![high, low].every(share => share >= 0 && share <= 1)) return 'Both are fractions of a case, between 0 and 1.'
  return low > high ? 'The lower band cannot be above the upper one.' : null
}

/** Adds an e-mail address to the typed ones, unless it is among them. */
export function withAddress(typed: string, address: string): string {
  const addresses = typed
    .split(',')
    .map(one => one.trim())
    .filter(Boolean)
  return addresses.some(one => one.toLowerCase() === address.toLowerCase()) ? typed : [...addresses, address].join(', ')
}

export type Columns = Insert<'rn_distributor_settings'>

/** The operating rules of a distributor that never set any. */
const DEFAULTS = {
  spiff_approval: false,
  rep_po_after_close: true,
  load_posts_on_verify: true,
  drivers_see_prices: true,
  promo_budget_show: true,
  // How much may be given away, as a fraction of sales.
  promo_budget_pct: 0.04,
  // Whose name invoices print: that of the territory's rep, or that of the person who made the invoice (`creator`).
  salesperson_from: 'territory',
  special_order_turn_down: 'approval',
  warehouse_email: '',
  // How many units a rep may invoice although they are missing on the van.
  short_van_allowance: 0,
  // Bonuses for sales that reach a quota, as fractions of these sales.
  quota_q_bonus_rate: 0.02,
  quota_annual_rate: 0.005,
  quota_additional_rate: 0.015,
  quota_oem_q_rate: 0.005,
  // Each quarter's share of the year's quota.
  quota_q_weights: [0.22, 0.26, 0.26, 0.26],
  // What a year that reaches the OEM quota earns, in words.
  quota_oem_reward: '',
  // Month and day.
  fiscal_year_start: '11-01',
}

/** The columns with bonus rates, as fractions of sales. */
const RATES = ['quota_q_bonus_rate', 'quota_annual_rate', 'quota_additional_rate', 'quota_oem_q_rate'] as const
/** The form's boxes for each quarter's share of the year's quota. */
const QUARTERS = ['quarter_1', 'quarter_2', 'quarter_3', 'quarter_4']

/** What the form of the operating rules shows: a tick for each yes or no, else text. */
export function rulesShown(
  row: Partial<Row<'rn_distributor_settings'>> | null,
  hasWarehouse: boolean,
): Record<string, string | boolean> {
  const stored = Object.fromEntries(Object.entries(row ?? {}).filter(([, value]) => value !== null))
  const withDefaults = { ...DEFAULTS, ...stored }
  // `rules`: the settings that the form shows as they are stored, or as percents. The others are put into its boxes one by one.
  const { short_van_allowance, promo_budget_pct, quota_q_weights, fiscal_year_start, ...rules } = withDefaults
  const [, month, day] = /^(\d\d)-(\d\d)$/.exec(fiscal_year_start) ?? ['', '11', '01']
  const shownValue = (value: string | boolean | number) => (typeof value === 'number' ? percentOf(value) : value)
  return {
    ...Object.fromEntries(Object.entries(rules).map(([name, value]) => [name, shownValue(value)])),
    ...Object.fromEntries(QUARTERS.map((name, i) => [name, percentOf(quota_q_weights[i] ?? 0)])),
    // As long as nothing is set, reps collect the goods for their vans themselves if there is no warehouse.
    reps_pull_own_loads: row?.reps_pull_own_loads ?? !hasWarehouse,
    short_van_allowance: String(short_van_allowance),
    promo_budget_pct: percentOf(promo_budget_pct, 2),
    fiscal_month: month,
    fiscal_day: String(Number(day)),
  }
}

/** What the form of the operating rules holds: text, and a yes or no for each tick. */
export type Typed = Record<string, string | boolean>

/** The columns to write for what was typed, or what is wrong with it. */
export function readRules(given: Typed): Columns | { why: string } {
  const typed = given as Record<string, string>
  // The promo budget and the bonus rates, typed as percents, as fractions.
  const [promo, ...rates] = ['promo_budget_pct', ...RATES].map(name => fractionOf(typed[name]))
  const quarterShares = QUARTERS.map(name => fractionOf(typed[name]))
  // The four quarters' shares together, which have to be 1.
  const yearTotal = quarterShares.reduce<number>((sum, share) => sum + (share ?? 0), 0)
  const day = Math.trunc(numberIn(typed.fiscal_day!) ?? NaN)
  const addresses = typed
    .warehouse_email!.split(/[,;]/)
    .map(address => address.trim())
    .filter(Boolean)
  const badAddress = addresses.find(address => !/^[^\s@,]+@[^\s@,]+\.[^\s@,]+$/.test(address))
  // Whether a share was typed, and is at most a half.
  const isShare = (share: number | null | undefined) => typeof share === 'number' && share >= 0 && share <= 0.5

  if (!rates.every(isShare)) return { why: 'A bonus rate is a percentage of sales between 0 and 50 — 2 means 2%.' }
  if (quarterShares.some(share => share === null || share < 0) || Math.abs(yearTotal - 1) > 0.0001) {
    return { why: `The four quarters come to ${percentOf(yearTotal, 2)}%, not 100%.` }
  }
  if (!(day >= 1 && day <= 31)) return { why: 'The fiscal year needs the day of the month it begins on.' }
  if (!isShare(promo)) return { why: 'The promo budget is a percentage of V&O sales between 0 and 50 — 4 means 4%.' }
  if (badAddress) return { why: `The warehouse email does not read as an address: ${badAddress}` }

  return {
    ...Object.fromEntries(Object.entries(given).filter(([, value]) => typeof value === 'boolean')),
    ...Object.fromEntries(RATES.map((name, i) => [name, rates[i]])),
    quota_q_weights: quarterShares as number[],
    quota_oem_reward: typed.quota_oem_reward!.trim() || null,
    fiscal_year_start: `${typed.fiscal_month}-${String(day).padStart(2, '0')}`,
    promo_budget_pct: promo,
    short_van_allowance: Math.max(0, Math.trunc(numberIn(typed.short_van_allowance!) ?? 0)),
    warehouse_email: addresses.join(', ') || null,
    salesperson_from: typed.salesperson_from,
    special_order_turn_down: typed.special_order_turn_down,
  } as Columns
}
