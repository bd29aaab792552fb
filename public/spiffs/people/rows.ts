// Finds the people in a week's payouts who are new to the bank, or whose card number is missing.
import { rnAddDays, rnIsoOf, rnMidday, rnPot, usDay } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'
import { accountOf, forPaste, payeeOf } from '../bank/rows.ts'
import type { Payee, Payout } from '../state.ts'

/** For how many days people count as new after they were added to a store's People card. */
const NEW_STAFF_DAYS = 21

/** People who were added to a store's People card on this day or later count as new in `week`. */
export const newSince = (week: string): string => rnAddDays(week, -NEW_STAFF_DAYS)

/** Somebody whom the bank doesn't know yet, or can't pay. */
export interface NewPerson {
  /** The store's name. */
  deal: string
  name: string
  /** Null for a payout that names nobody from the store's People card. */
  person: Payee | null
  /** Why the person is listed, in words. */
  why: string[]
}

/**
 * People who were lately added to a store's People card by hand and are paid for the first time, and people without a card number. Those who were
 * imported from a workbook are known to the bank already. Stores that get a rebate are left out, because the bank doesn't pay them. `earlier`: who
 * was paid before this week.
 */
export function newPeople(
  lines: Payout[],
  week: string,
  earlier: ReadonlySet<string>,
  nameOf: (account: string) => string,
): NewPerson[] {
  const sinceTime = rnMidday(newSince(week)).getTime()
  const isPerson = ({ employee_id, payout_type }: Payout) => !!employee_id || rnPot(payout_type) !== 'rebate'
  return [
    ...grouped(
      lines.filter(line => forPaste(line) && isPerson(line)),
      payeeOf,
    ).values(),
  ]
    .map((own): NewPerson => {
      const { account_id, payee_name, employee_id, rn_account_employees: person } = own[0]!
      const isNew =
        person?.source === 'manual' && Date.parse(person.created_at) >= sinceTime && !earlier.has(employee_id!)
      // The day on which a new person was added, as "8/31"; false for anybody else.
      const added = isNew && usDay(rnIsoOf(new Date(person.created_at))).replace(/\/\d+$/, '')
      return {
        deal: nameOf(account_id),
        name: payee_name,
        person,
        why: [added ? `new — added ${added}` : '', accountOf(person) ? '' : 'no payout account'].filter(Boolean),
      }
    })
    .filter(({ why }) => why.length)
    .sort((a, b) => a.deal.localeCompare(b.deal) || a.name.localeCompare(b.name))
}
