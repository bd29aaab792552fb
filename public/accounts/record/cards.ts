// The cards of an account's record, and how each one stands against what was last written.
import { inDoubt } from '../../data/index.ts'
import { askDiscard } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import type { Account } from '../state.ts'

/** What a step of the save comes to. */
export interface Step {
  /** Why it stopped, as a whole sentence that names what stands of this card already. */
  failed?: string
  /** How that sentence begins where this save has written an earlier card. */
  after?: string
  /** How the card is known to stand on file after that, where a failure leaves no doubt of it. */
  known?: unknown
  /** What to say beside "Saved." */
  note?: string
}

export interface RecordCard<State = unknown> {
  /** The id of what it fills: while somebody is in there, nothing is drawn anew. */
  at?: string
  /** What it reads besides the page's copies. The record shows without it after a moment; `refill` brings in what came late. */
  read?(account: Account): Promise<unknown>
  /** Reads again what others may have decided of that. Answers whether they have. */
  readAgain?(account: Account): Promise<boolean>
  /** Fills it from what the page knows, at once. */
  seed?(account: Account): void
  /** Everything on it that a save would write, as plain records: two equal states are no change. */
  state?(): State
  /** What is typed on it and written by itself, not by the record's save. It counts once `done` has come back, and goes only with a word. */
  loose?: { done(): Promise<unknown>; isTyped(): boolean; drop(): void }
  /** There is something to save that nobody typed here; leaving does not ask for its sake. */
  waits?(): boolean
  /**
   * Its step of the one save: writes what differs between the two states, and brings the page's copies along. What an earlier save has left open
   * is in doubt in `was`.
   */
  save?(account: Account, now: State, was: State): Promise<Step | void>
}

let cards: RecordCard[] = []

/** In the order in which they are saved. */
export function setCards(list: RecordCard[]): void {
  cards = list
}

export const theCards = (): readonly RecordCard[] => cards

export const read = (account: Account): Promise<unknown> =>
  Promise.allSettled(cards.flatMap(card => card.read?.(account) ?? []))

/** How each card stood when it was filled or last written; empty while no account is open. */
const clean = new Map<RecordCard, unknown>()

export const stoodAt = (card: RecordCard): unknown => clean.get(card)

/** From here on the card is measured against this state: what was written, not what has been typed since. */
export const settle = (card: RecordCard, state: unknown): void => void clean.set(card, state)

/** Asked many times after every key. */
const texts = new WeakMap<object, string>()
function asText(state: unknown): string {
  if (typeof state !== 'object' || state === null) return String(state)
  const text = texts.get(state) ?? JSON.stringify(state)
  texts.set(state, text)
  return text
}

export const isChanged = (card: RecordCard): boolean =>
  clean.has(card) && asText(clean.get(card)) !== asText(card.state?.())

/** The card's step of the save. Until that has come to a good end, whatever it sends may be on file. */
export async function saveCard(card: RecordCard, account: Account): Promise<Step> {
  const [now, was] = [card.state?.(), stoodAt(card)]
  settle(card, inDoubt(was, now))
  const step = (await card.save?.(account, now, was)) ?? {}
  if (!step.failed) settle(card, now)
  else if (step.known) settle(card, step.known)
  return step
}

export const detailDirty = (): boolean => cards.some(isChanged)
const loose = () => (clean.size ? cards.flatMap(card => card.loose ?? []) : [])
export const isLoose = (): boolean => loose().some(typed => typed.isTyped())

/** Answers whether what no save of the record would write may go. */
export async function mayDropLoose(): Promise<boolean> {
  await Promise.all(loose().map(typed => typed.done()))
  if (isLoose() && !(await askDiscard())) return false
  for (const typed of loose()) typed.drop()
  return true
}

export const isMeasured = (): boolean => clean.size > 0
export const dropSnapshot = (): void => clean.clear()

function fill(card: RecordCard, account: Account): void {
  card.seed?.(account)
  settle(card, card.state?.())
}

/** Fills every card anew, whatever was typed. */
export function seed(account: Account): void {
  for (const card of cards) fill(card, account)
}

const isInUse = ({ at }: RecordCard) => !!at && $(at).contains(document.activeElement)

/** Shows what has come in since, unless the card holds unsaved work. */
export function refill(card: RecordCard, account: Account): void {
  if (clean.has(card) && !isChanged(card) && !isInUse(card)) fill(card, account)
}
