// What the quota tracker knows. Nothing else on the page touches it.
import { rnSnapWeekEnd } from '../../session/index.ts'
import type { Kind, StoredWeek, Figures } from './figure.ts'
import { usualTerms } from './terms.ts'
import { YEAR_START, type Plan } from './years.ts'

export const quotas = {
  /** Whether this login may enter goals. */
  CAN_SET: false,
  /** What a new year starts out with, and why the distributor's own could not be read. */
  TERMS: usualTerms,
  TERMS_ERR: null as string | null,
  YEAR_START,

  /** The territory's years, and the one that shows. */
  PLANS: [] as Plan[],
  PLAN: null as Plan | null,
  stored: new Map<string, StoredWeek>(),
  app: new Map<string, Figures>(),
  /** What was saved since the last reading began: that may have been too early to see it. */
  saved: [] as StoredWeek[],
  /** What stands in boxes and is not saved, or not yet. */
  typed: new Map<string, string>(),
}

/** A week that has neither figure is none, to the database as well. */
export function hold(row: StoredWeek): void {
  const week = rnSnapWeekEnd(row.week_ending)
  if (row.sales === null && row.oem_sales === null) quotas.stored.delete(week)
  else quotas.stored.set(week, row)
}

export const boxKey = (week: string, kind: Kind): string => `${week} ${kind}`
