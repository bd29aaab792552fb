// Tells who has copied a week's payouts for the bank before, and what has changed since. Records each new copy.
import { tellsOutcome } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { money, rnToday, sum, toCents, usDate, weekDay } from '../../session/index.ts'
import { grouped, html, withAnd, type Markup } from '../../theme/index.ts'
import { nameOf, page, type EarlierCopy } from '../state.ts'
import type { PayRow } from './rows.ts'

/** The payouts of one territory, as they are copied for the bank. */
export interface BankList {
  /** Null for stores that are on no territory. */
  territory_id: string | null
  rows: PayRow[]
}

/** The lists that are on the page now, and copied at the next press. */
let shownLists: BankList[] = []
export const setLists = (lists: BankList[]): void => {
  shownLists = lists
}

/**
 * By week: what this page said of earlier copies, each time just before somebody copied the payouts here. That stays on the screen: the person who
 * pastes the list has to know what the bank may have had already.
 */
const notesBefore = new Map<string, EarlierCopy[][]>()

/** Whether two readings say the same of earlier copies. They differ once somebody has copied the payouts in between. */
const sayTheSame = (a: EarlierCopy[], b: EarlierCopy[]): boolean => JSON.stringify(a) === JSON.stringify(b)

/**
 * Whether the payee was on the list on screen when it was copied, and still gets the same amount. Such a payee is named only because another copy has
 * a different amount.
 */
const isAsCopied = ({ is_here, was, now }: EarlierCopy): boolean => is_here && was === now

/**
 * Records in the database that the lists on the page are copied for the bank. It comes before the copy itself, or nobody could tell later what the
 * bank has had. Returns null, or the error.
 */
export async function noteCopy(): Promise<string | null> {
  const p_lists = shownLists.map(({ territory_id, rows }) => ({
    territory_id,
    total: toCents(sum(rows.map(row => row.amt))),
  }))
  const { WEEK, COPIES } = page
  const answer = await client.rpc('rn_payouts_copied', { p_week: WEEK, p_lists })
  const notes = notesBefore.get(WEEK) ?? []
  // Whether `notes` already say all: the list wasn't read again since its last copy, or each payee of a list that this login copied is still on it, with
  // the same amount.
  const hasNothingNew =
    notes.some(told => sayTheSame(told, COPIES)) ||
    (notes.length > 0 && !COPIES.some(one => one.is_own && !isAsCopied(one)))
  // Without an answer, the copy may be recorded all the same. Then only these notes still tell what the one before had.
  if ((!answer.error || !tellsOutcome(answer)) && !hasNothingNew) notesBefore.set(WEEK, [...notes, COPIES])
  return answer.error && answer.error.message
}

/** Who made a copy, on which day and of which list, as one text. All notes about the same copy have the same text. */
const copyKey = ({ by, is_own, at, is_here, list_week }: EarlierCopy): string =>
  JSON.stringify([by, is_own, at && rnToday(at), is_here, list_week])

/** Which list was copied. It may have been that of a single territory, while this page shows all of them. */
function listWords(copy: EarlierCopy[]): string {
  const { is_here, list_week } = copy[0]!
  if (!is_here) return list_week ? `the list of the week ending ${usDate(list_week)}` : 'another list'
  const territories = new Set(copy.map(one => one.territory_id))
  if (shownLists.every(({ territory_id, rows }) => !rows.length || territories.has(territory_id))) return 'this list'
  const all = [...page.MYTERRS, { id: null, name: 'no territory' }]
  return `the list of ${withAnd(all.flatMap(({ id, name }) => (territories.has(id) ? name : [])))}`
}

/** What somebody was to get by an earlier copy, and what they get now. */
const payeeWords = (one: EarlierCopy, i: number) =>
  html`${i > 0 && ', '}<b>${one.name}</b> at ${nameOf(one.account_id!)} ${money(one.was)}${
    one.earlier !== null && `, in an earlier copy ${money(one.earlier)}`
  }${one.is_here && !isAsCopied(one) && ` (now ${money(one.now)})`}`

/** If a note about an earlier copy names more payees than this, they are folded away. Otherwise they would hide everything else. */
const MAX_UNFOLDED = 10

function payeesHtml(words: string, payees: EarlierCopy[]): Markup | false {
  const names = html`${payees.map(payeeWords)}.`
  return payees.length > MAX_UNFOLDED
    ? html`<details class="gold"><summary>${words} ${payees.length} payouts</summary>${names}</details>`
    : payees.length > 0 && html`<p class="gold">${words} ${names}</p>`
}

/** Who has copied which list, and when. */
function copyWords(copy: EarlierCopy[]): string {
  const { by, is_own, at } = copy[0]!
  return `${is_own ? 'You' : (by ?? 'Somebody')} copied ${listWords(copy)}${at ? ` on ${weekDay(rnToday(at), 'long')}` : ''}`
}

/** What is said of one earlier copy. `copy`: the notes about it, on the whole list and on single payees. */
function copyHtml(copy: EarlierCopy[]): Markup {
  const words = copyWords(copy)
  const payees = copy.filter(({ name }) => name !== null)
  const changed = payees.filter(one => !isAsCopied(one))
  return html`${payeesHtml(`${words}${copy[0]!.is_here ? '. Changed since' : ''}:`, changed)}${payeesHtml(
    `${changed.length ? '' : `${words}. `}Unchanged since:`,
    payees.filter(isAsCopied),
  )}`
}

function copiesHtml(copied: EarlierCopy[]): Markup {
  const copies = [...grouped(copied, copyKey).values()]
  const isUnchanged = (copy: EarlierCopy[]) => copy.every(({ name }) => name === null)
  const unchanged = copies.filter(isUnchanged)
  return html`${copies.filter(copy => !isUnchanged(copy)).map(copyHtml)}${
    unchanged.length > 0 && html`<p class="gold">${unchanged.map(copy => `${copyWords(copy)}. `)}</p>`
  }`
}

/**
 * Tells what somebody gets by each earlier copy of a territory's list. `key`: that of the payee's rows. `due`: what the list has for them now. Null if
 * no copy is known, or if some of the money was copied with the list of another week: nobody can tell which part of it.
 */
export function amountsCopied(territory: string | null): (key: string, due: number) => number[] | null {
  const byPayee = (notes: EarlierCopy[]) =>
    grouped(
      notes.filter(({ payout }) => payout),
      ({ payout }) => JSON.stringify(payout),
    )
  const toldNow = byPayee(page.COPIES)
  const toldBefore = byPayee((notesBefore.get(page.WEEK) ?? []).flat())
  // Notes that version 1.3.4 has left on the device have no `payout` at all, so they don't count here.
  const isCopied = page.COPIES.some(({ payout, territory_id }) => payout === null && territory_id === territory)
  return (key, due) => {
    const now = toldNow.get(key) ?? []
    const copies = [...now, ...(toldBefore.get(key) ?? [])]
    if ((!now.length && !isCopied) || copies.some(({ list_week }) => list_week)) return null
    // Payees on whom no copy differs from the list have no note: then all copies have what is due.
    return [...(now.length ? [] : [due]), ...copies.flatMap(({ was, earlier }) => [was, earlier ?? was])]
  }
}

/** Says who has copied the week's payouts before. Only people know whether the bank has had them: a list may be copied just to look it over. */
export function copiedNote(): Markup | false {
  // What this page said of earlier copies, each time just before somebody copied the week's payouts here.
  const earlier = (notesBefore.get(page.WEEK) ?? []).filter(told => told.length && !sayTheSame(told, page.COPIES))
  return (
    page.COPIES.length > 0 &&
    html`${copiesHtml(page.COPIES)}<p class="gold">If the bank already has such a list, paste only what it doesn’t have yet, and ask
      it to take back what is no longer due.</p>${
        earlier.length > 0 && html`<p class="gold">Before you copied it here:</p>${earlier.map(copiesHtml)}`
      }`
  )
}
