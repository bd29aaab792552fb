// What the import of runsheets knows: the cards from the files that were dropped last, and what was answered about them. It is gone when the page
// closes.
import { $, assign } from '../../theme/index.ts'
import { bringsOnlyCalls } from '../runsheet/past.ts'
import { isWithheld, page } from '../state.ts'
import type { KnownAccount, OnFile, ReviewRow } from './cards.ts'
import type { EquipmentReview } from './equipment/rows.ts'
import type { UnknownPart } from './parts.ts'

/** All that the import of cards knows. */
export const bulk = {
  /** What the page lists before the import: a row for each card, and for each file that is skipped. */
  CARDS: [] as ReviewRow[],
  /** The workbook of lent machines among the dropped files. If there were several, it is the last one. */
  EQUIP: null as EquipmentReview | null,
  /** The part numbers on the cards that are not in the catalogue, by their spelling. */
  UNKNOWN: new Map<string, UnknownPart>(),
  /** The accounts that this import has made. Further workbooks of such a store update its account, and make no second one. */
  MADE: [] as KnownAccount[],
  /** The ids of the accounts whose settings this import has written. */
  SETTLED: new Set<string>(),
  /** Whether somebody has typed or chosen anything for these cards. */
  isTyped: false,
  /** The settings on file as the page showed them before the import, by the account's id. */
  SEEN: page.SETTINGS,
  /** Whether files are being read, or something is being written. Files that are dropped meanwhile are refused. */
  isBusy: false,
  /** Whether something is being written. Whoever leaves the page meanwhile is asked first. */
  isWriting: false,
  /** Whether the last reading or import ended while something else was on the screen, and nobody has looked at it since. */
  isUnseen: false,
}

/** What cards are compared with: all that the page knows of the accounts, and the accounts that this import has made. */
export const onFile = (): OnFile => ({
  accounts: [...page.ALL, ...bulk.MADE],
  settings: page.SETTINGS,
  lists: page.LISTS,
  isWithheld,
  territory: page.TERR?.id,
  bringsOnlyCalls,
})

/** Whether this import has made the account, for this card or for another. */
export const isMadeHere = (account: KnownAccount | null): boolean => bulk.MADE.some(({ id }) => id === account?.id)

/** Runs something that nothing else may disturb. */
export async function whileBusy(work: () => Promise<unknown>, isWriting = true): Promise<void> {
  assign(bulk, { isBusy: true, isWriting })
  try {
    await work()
  } finally {
    assign(bulk, { isBusy: false, isWriting: false, isUnseen: !$('importPane').checkVisibility() })
  }
}
