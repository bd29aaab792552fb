// What the page that imports prices knows: who has signed in, the chosen workbook, and what was chosen for it.
import { changes } from '../page/index.ts'
import type { Profile } from '../session/index.ts'
import type { InForce, PricePlan } from './forecast.ts'
import type { Parsed } from './workbook/read.ts'
import type { Sheet, Tab } from './workbook/tabs.ts'

export const page = {
  /** The signed-in person's profile; null until it was read. */
  ME: null as Partial<Profile> | null,
  /** The chosen workbook with the cells of its tabs. They are kept, because what they mean is worked out anew after every choice on the page. */
  BOOK: null as { file: File; sheets: Sheet[] } | null,
  /** The name, size and time of the file that the unticked tabs belong to. */
  TAB_FILE: '',
  /** Unticked tabs, as the workbook spells them. */
  TAB_OFF: new Set<string>(),
  /** What somebody has chosen for new part numbers that resemble one on file (`preview/twins.ts`): that part, or a part of its own. */
  MEANT: new Map<string, string>(),
  /**
   * Whether the person has chosen that the manufacturer no longer bills the parts that are missing on the tab "OEM Master". Stores are then billed
   * for them.
   */
  UNTAGS: false,
  /** The workbook's tabs, with what the import makes of each. */
  TABS: [] as Tab[],
  /** The names of the price lists that the database has. */
  LISTS_ON_FILE: [] as string[],
  /** What was read from the workbook. The button "Apply to database" writes it. */
  PARSED: null as Parsed | null,
  /** What "Apply" would do to the prices; null if there is nothing to tell. */
  PRICE_PLAN: null as PricePlan | null,
  /** The prices that count from a day on, read once for a file and a day: there are tens of thousands. */
  PRICES_ON_FILE: null as { day: string; prices: InForce[] } | null,
}

/**
 * `changed` tells the page what has changed, and `whenChanged` listens for that. `workbook`: another workbook was read, or the same one with other
 * choices.
 */
export const { changed, whenChanged } = changes<'workbook'>()
