// What the bank pays out: a row a person, type and method. A territory's paste and everybody's are made of the same rows.
import { isPayoutAccount, rnPot, rnSnapWeekEnd, sum, toCents, usDate } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'
import type { Cash, Payout } from '../state.ts'

export interface PayRow {
  /** The payee, the type and the method. */
  key: string
  payee: string
  deal: string
  name: string
  /** The number of the card that the money goes to; none, and the bank can't pay it. */
  acct: string
  method: 'Card' | 'Check'
  type: string
  amt: number
  /** Why the bank may have had it with another list, or not with this one; nothing of most. */
  note: string
}

export const forPaste = ({ method }: Pick<Payout, 'method'>): boolean => method === 'card' || method === 'check'

/** A person, or whoever a payment names where it has none. */
export const payeeOf = ({ employee_id, payee_name }: Pick<Payout, 'employee_id' | 'payee_name'>): string =>
  employee_id ?? payee_name

/** The number of somebody's card; none where what stands there can't be one. */
export function accountOf(person: Payout['rn_account_employees']): string {
  const written = person?.account_number?.trim() ?? ''
  return isPayoutAccount(written) ? written : ''
}

export const paidIn = (lines: Pick<Cash, 'paid'>[]): number => toCents(sum(lines.map(({ paid }) => paid)))

/** Somebody may have copied the list when its week was turned in: what came since then, or has been on another list, stands apart. */
function noteOf({ list_week, rn_spiff_runs: { week_ending } }: Payout, isTurnedIn: boolean): string {
  if (!list_week) return isTurnedIn ? 'counted since it was turned in' : ''
  const isMoved = rnSnapWeekEnd(list_week) !== rnSnapWeekEnd(week_ending!)
  return isMoved ? `moved here from ${usDate(list_week)}, which is turned in` : ''
}

/** `isTurnedIn`: the week of these lines is. */
export function payRowsFrom(lines: Payout[], nameOf: (account: string) => string, isTurnedIn = false): PayRow[] {
  const keyOf = (line: Payout) =>
    JSON.stringify([payeeOf(line), line.payout_type, line.method, noteOf(line, isTurnedIn)])
  return [...grouped(lines.filter(forPaste), keyOf).values()]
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
        amt: paidIn(own),
        note: noteOf(first, isTurnedIn),
      }
    })
    .filter(({ amt }) => amt)
    .sort((a, b) => a.deal.localeCompare(b.deal) || a.name.localeCompare(b.name) || a.note.localeCompare(b.note))
}

/** A store gets its rebate by check: there is no card to ask for. */
export const isRebate = ({ acct, type }: PayRow): boolean => !acct && rnPot(type) === 'rebate'

const amountOf = (rows: PayRow[]) => toCents(sum(rows.map(({ amt }) => amt)))

/** The same money twice: by how it is paid, and by the pot that it comes out of. */
export function totalsOf(rows: PayRow[]) {
  const by = (isOne: (row: PayRow) => boolean) => amountOf(rows.filter(isOne))
  return {
    card: by(({ method }) => method === 'Card'),
    check: by(({ method }) => method === 'Check'),
    spiff: by(({ type }) => rnPot(type) === 'spiff'),
    oem: by(({ type }) => rnPot(type) === 'oem'),
    rebate: by(({ type }) => rnPot(type) === 'rebate'),
    all: amountOf(rows),
  }
}
