// What the quota tracker knows. Nothing else on the page touches it.
import { rnSnapWeekEnd } from '../../session/index.ts'
import type { Kind, StoredWeek, Figures } from './figure.ts'
import { usualTerms } from './terms.ts'
import { YEAR_START, type Plan } from './years.ts'

export const quotas = {
  /** Whether this login may enter goals. */
  CAN_SET: false,
  /** The terms for bonuses that a new year starts out with, and why the distributor's own terms could not be read. */
  TERMS: usualTerms,
  TERMS_ERR: null as string | null,
  /** Month and day on which fiscal years begin, as in "11-01". */
  YEAR_START,

  /** The territory's years that have quotas, and the one on the screen. */
  PLANS: [] as Plan[],
  PLAN: null as Plan | null,
  /** By week ending: what was typed or brought in from a workbook, and what the application's own documents come to. */
  stored: new Map<string, StoredWeek>(),
  app: new Map<string, Figures>(),
  /** Rows that were saved since the last read began: its answer may lack them. */
  saved: [] as StoredWeek[],
  /** What was typed in boxes and is not saved yet, or could not be: the texts by `boxKey`. */
  typed: new Map<string, string>(),
}

/** Keeps a stored week. A week with neither of the two figures counts as not stored, in the database as well. */
export function keepStored(row: StoredWeek): void {
  const week = rnSnapWeekEnd(row.week_ending)
  if (row.sales === null && row.oem_sales === null) quotas.stored.delete(week)
  else quotas.stored.set(week, row)
}

/** The key of a box: "2026-09-25 sales". */
export const boxKey = (week: string, kind: Kind): string => `${week} ${kind}`
