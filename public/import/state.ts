// What the import page knows: one record, filled by its start-up and by the workbook in hand.
import { rnClient } from '../data/index.ts'
import type { Profile } from '../session/index.ts'
import type { InForce, PricePlan } from './forecast.ts'
import type { Parsed } from './read.ts'
import type { Sheet, Tab } from './tabs.ts'

export const client = rnClient(window.RN_BACKEND.url, window.RN_BACKEND.key)

export const page = {
  ME: {} as Partial<Profile>,
  DIST: null as string | null,
  /** The workbook in hand, read again with every change of the choices below. */
  BOOK: null as { file: File, sheets: Sheet[] } | null,
  /** The file that the unticked tabs belong to. */
  TAB_FILE: '',
  /** Unticked tabs, as the workbook spells them. */
  TAB_OFF: new Set<string>(),
  TABS: [] as Tab[],
  LISTS_ON_FILE: [] as string[],
  /** What "Apply" writes. */
  PARSED: null as Parsed | null,
  PRICE_PLAN: null as PricePlan | null,
  /** Prices in force, read once a file: there are tens of thousands. */
  IN_FORCE: null as InForce[] | null,
}
