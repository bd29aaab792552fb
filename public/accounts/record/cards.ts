// The cards of an account's record, and how each one stands against what was last written.
import type { Account } from '../state.ts'

/** What a step of the save comes to. */
export interface Step {
  /** Why it stopped, as a whole sentence that names what stands already. */
  failed?: string
  /** What to say beside "Saved." */
  note?: string
}

export interface RecordCard {
  /** Reads what has to be known before the card is filled. */
  prepare?: (account: Account) => Promise<unknown>
  /** Fills the card from the page's copies, at once: between a look at what was typed and this nobody types. */
  seed?: (account: Account) => void
  /** What the card reads besides; the record shows without it after a moment. */
  read?: (account: Account) => Promise<unknown>
  /** Everything on it that a save would write: two equal states are no change. */
  state?: () => unknown
  /** There is something to save that nobody typed here; leaving does not ask for its sake. */
  waits?: () => boolean
  /** Its step of the one save: writes what differs, and brings the page's copies along. */
  save?: (account: Account) => Promise<Step | void>
}

let cards: RecordCard[] = []

/** In the order in which they are saved. */
export function setCards(list: RecordCard[]): void {
  cards = list
}

export const theCards = (): readonly RecordCard[] => cards

export const prepare = (account: Account): Promise<unknown> => Promise.all(cards.flatMap(card => card.prepare?.(account) ?? []))
export const read = (account: Account): Promise<unknown> => Promise.allSettled(cards.flatMap(card => card.read?.(account) ?? []))

/** How each card stood when it was filled or last written; empty while no account is open. */
const clean = new Map<RecordCard, string>()

export const standsAt = (card: RecordCard): string => JSON.stringify(card.state?.() ?? null)

/** From here on the card is measured against this state: what was written, not what has been typed since. */
export const settle = (card: RecordCard, state: string): void => void clean.set(card, state)

/** Fills every card, but for those that hold unsaved work. */
export function seed(account: Account): void {
  for (const card of cards) {
    if (isChanged(card)) continue
    card.seed?.(account)
    settle(card, standsAt(card))
  }
}

export const dropSnapshot = (): void => clean.clear()
export const isMeasured = (): boolean => clean.size > 0

export const isChanged = (card: RecordCard): boolean => clean.has(card) && clean.get(card) !== standsAt(card)
export const detailDirty = (): boolean => cards.some(isChanged)
