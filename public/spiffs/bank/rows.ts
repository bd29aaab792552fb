// The list for the bank, which sends people their payouts by card or check: a row for each person, type of payout, method and note. The lists of one
// territory and of all territories are made in the same way.
import { isPayoutAccount, rnPot, rnSnapWeekEnd, sum, toCents, usDate } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'
import type { CashClaim, Payout } from '../state.ts'
import type { amountsCopied } from './copies.ts'

/** A row of the list for the bank: what one person gets, in dollars, by one method and for one type of incentive. */
export interface PayRow {
  /** The payee, the type and the method, as one text. */
  key: string
  /** The id of the person, or the name on the payment if it has none. */
  payee: string
  /** The store's name. */
  deal: string
  name: string
  /** The number of the payee's card. If it is blank the bank can't pay them. */
  acct: string
  method: 'Card' | 'Check'
  /** "Spiff", "Rebate", or the maker of the OEM parts that it is paid for. */
  type: string
  /** What the payee gets, in dollars. */
  amt: number
  /** A warning, if earlier copies of this list may lack the payout, or if the bank may have had it with the list of another week. Usually blank. */
  note: string
}

/** Whether a payout is on the list for the bank. Others were paid in cash. */
export const forPaste = ({ method }: Pick<Payout, 'method'>): boolean => method === 'card' || method === 'check'

/** Who is paid: the person's id, or the name on the payment if it has none. */
export const payeeOf = ({ employee_id, payee_name }: Pick<Payout, 'employee_id' | 'payee_name'>): string =>
  employee_id ?? payee_name

/** What is said of the list: how many lines there are for each person. */
export const linesWords = (rows: PayRow[]): string =>
  new Set(rows.map(({ key }) => key)).size < rows.length
    ? 'one line per person per type, or several if the bank may have part of the amount already'
    : 'one line per person per type'

/** The number of the card on which somebody gets their payouts; blank if what was typed for it can't be one. */
export function accountOf(person: Payout['rn_account_employees']): string {
  const written = person?.account_number?.trim() ?? ''
  return isPayoutAccount(written) ? written : ''
}

/** What was paid out, in dollars. */
export const sumPaid = (lines: Pick<CashClaim, 'paid'>[]): number => toCents(sum(lines.map(({ paid }) => paid)))

/** The note on payouts that were added after the week was turned in. */
const LATE = 'counted after it was turned in'

/**
 * Marks two kinds of payouts. Those that were added after the week was turned in may be missing in a copy of which nothing is known. Those that were
 * moved here from another week that is turned in may have been paid with the list of that week.
 */
function noteOf({ list_week, rn_spiff_runs: { week_ending } }: Payout, isTurnedIn: boolean): string {
  if (!list_week) return isTurnedIn ? LATE : ''
  const isMoved = rnSnapWeekEnd(list_week) !== rnSnapWeekEnd(week_ending!)
  return isMoved ? `moved here from ${usDate(list_week)}, which is turned in` : ''
}

/**
 * Subtracts money that was taken back from somebody from that person's other rows. If it had a row of its own, with an amount below zero, the bank
 * might skip it and pay the other rows in full.
 */
function subtractTakenBack(rows: PayRow[]): void {
  for (const minus of rows.filter(({ amt }) => amt < 0))
    for (const row of rows.filter(({ key, amt }) => key === minus.key && amt > 0)) {
      const off = Math.min(row.amt, -minus.amt)
      row.amt = toCents(row.amt - off)
      minus.amt = toCents(minus.amt + off)
    }
}

/**
 * Divides what somebody gets by what earlier copies of the list have, so that the rows that a copy lacks come to what is due beyond it. If $20.00 were
 * turned in, $15.00 were copied, and $23.00 are due, the rows are $15.00 and $8.00. `copied`: see `amountsCopied`.
 */
function divideByCopies(rows: PayRow[], copied: ReturnType<typeof amountsCopied>): PayRow[] {
  return [...grouped(rows, ({ key }) => key)].flatMap(([key, own]) => {
    const due = amountOf(own)
    // People without a card number are on no copy.
    const amounts = own[0]!.acct ? copied(key, due) : null
    if (!amounts || due <= 0) return own
    // If money was moved here from another week, nobody can tell which part of it a copy lacks.
    if (own.some(({ note }) => note && note !== LATE))
      return amounts.some(amount => amount < due)
        ? own
        : own.map(row => (row.note === LATE ? { ...row, note: '' } : row))
    const ends = [...new Set([...amounts.filter(amount => amount > 0 && amount < due), due])].sort((a, b) => a - b)
    return ends.map((end, i) => {
      const lacking = amounts.filter(amount => amount < end)
      const note = lacking.length < amounts.length ? 'missing in an earlier copy' : 'not copied yet'
      return { ...own[0]!, amt: toCents(end - (ends[i - 1] ?? 0)), note: lacking.length ? note : '' }
    })
  })
}

/**
 * Makes the rows of the list for the bank. `isTurnedIn`: whether the check-in sheet of this week is turned in. Then money that earlier copies of the
 * list may lack has rows of its own. `copied`: what these copies have (`amountsCopied`).
 */
export function payRowsFrom(
  lines: Payout[],
  nameOf: (account: string) => string,
  isTurnedIn = false,
  copied: ReturnType<typeof amountsCopied> = () => null,
): PayRow[] {
  const keyOf = (line: Payout) =>
    JSON.stringify([payeeOf(line), line.payout_type, line.method, noteOf(line, isTurnedIn)])
  const rows = [...grouped(lines.filter(forPaste), keyOf).values()]
    .map((own): PayRow => {
      const [first] = own as [Payout]
      return {
        key: JSON.stringify([payeeOf(first), first.payout_type, first.method]),
        payee: payeeOf(first),
        deal: nameOf(first.account_id),
        name: first.payee_name,
        acct: accountOf(first.rn_account_employees),
        method: first.method === 'check' ? 'Check' : 'Card',
        type: first.payout_type ?? '',
        amt: sumPaid(own),
        note: noteOf(first, isTurnedIn),
      }
    })
    .sort((a, b) => a.deal.localeCompare(b.deal) || a.name.localeCompare(b.name) || a.note.localeCompare(b.note))
  subtractTakenBack(rows)
  const due = rows.filter(({ amt }) => amt)
  return isTurnedIn ? divideByCopies(due, copied) : due
}

/** Whether this is a rebate without a card number. It needs none, because a store gets its rebate by check. */
export const isRebate = ({ acct, type }: PayRow): boolean => !acct && rnPot(type) === 'rebate'

const amountOf = (rows: PayRow[]) => toCents(sum(rows.map(({ amt }) => amt)))

/** Adds up the same money in two ways: by how it is paid, and by the kind of incentive. */
export function totalsOf(rows: PayRow[]) {
  const amountWhere = (isOne: (row: PayRow) => boolean) => amountOf(rows.filter(isOne))
  return {
    card: amountWhere(({ method }) => method === 'Card'),
    check: amountWhere(({ method }) => method === 'Check'),
    spiff: amountWhere(({ type }) => rnPot(type) === 'spiff'),
    oem: amountWhere(({ type }) => rnPot(type) === 'oem'),
    rebate: amountWhere(({ type }) => rnPot(type) === 'rebate'),
    all: amountOf(rows),
  }
}
