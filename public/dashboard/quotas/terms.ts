// The bonuses for reaching a year's goals. A year keeps its own terms; a new one starts out with the distributor's.
import type { Row } from '../../data/index.ts'
import { YEAR_START } from './years.ts'

export interface Terms {
  /** How much of the year's goals each quarter has to reach, from 0 to 1. */
  q_weights: number[]
  /** All rates are shares of the sales: 0.02 is 2%. This one is paid for each quarter that reaches its part of the bonus quota. */
  q_bonus_rate: number
  /** Both are paid on the year's sales: `annual_bonus_rate` for reaching the sales quota, `additional_bonus_rate` on top for the bonus quota. */
  annual_bonus_rate: number
  additional_bonus_rate: number
  /** Paid for each quarter that reaches its part of the OEM quota. */
  oem_q_bonus_rate: number
  /** What reaching the year's OEM quota brings, in words. */
  oem_year_reward: string | null
}

/** The terms of a distributor that has set none of its own. */
export const usualTerms: Terms = {
  q_weights: [0.22, 0.26, 0.26, 0.26],
  q_bonus_rate: 0.02,
  annual_bonus_rate: 0.005,
  additional_bonus_rate: 0.015,
  oem_q_bonus_rate: 0.005,
  oem_year_reward: null,
}

export const termColumns =
  'quota_q_bonus_rate, quota_annual_rate, quota_additional_rate, quota_oem_q_rate, quota_q_weights, quota_oem_reward, fiscal_year_start' as const

/** The distributor's settings that a new year starts out with. */
type Settings = Pick<
  Row<'rn_distributor_settings'>,
  | 'quota_q_bonus_rate'
  | 'quota_annual_rate'
  | 'quota_additional_rate'
  | 'quota_oem_q_rate'
  | 'quota_q_weights'
  | 'quota_oem_reward'
  | 'fiscal_year_start'
>

/**
 * The terms for bonuses that a new year starts out with, and the day on which fiscal years begin. What the distributor has not set comes from
 * `usualTerms` and `YEAR_START`.
 */
export function termsOf(settings: Settings | null): { TERMS: Terms; YEAR_START: string } {
  const yearStart = settings?.fiscal_year_start ?? ''
  const rate = (own: number | null | undefined, usual: number) => Number(own ?? usual)
  return {
    TERMS: {
      q_weights: settings?.quota_q_weights?.map(Number) ?? usualTerms.q_weights,
      q_bonus_rate: rate(settings?.quota_q_bonus_rate, usualTerms.q_bonus_rate),
      annual_bonus_rate: rate(settings?.quota_annual_rate, usualTerms.annual_bonus_rate),
      additional_bonus_rate: rate(settings?.quota_additional_rate, usualTerms.additional_bonus_rate),
      oem_q_bonus_rate: rate(settings?.quota_oem_q_rate, usualTerms.oem_q_bonus_rate),
      oem_year_reward: settings?.quota_oem_reward || null,
    },
    YEAR_START: /^\d\d-\d\d$/.test(yearStart) ? yearStart : YEAR_START,
  }
}
