// Proposes the stores that the machines on a workbook's tab belong to. A person decides.
import { custKey, isSameCustomer, mayBeSameCustomer, norm } from '../../../session/index.ts'
import type { StoreTab } from '../../../workbook-reader/equipment.ts'
import type { Account, Settings } from '../../state.ts'

export interface MatchedTab extends StoreTab {
  /** Whether the tab's name ends in a car maker's, such as GM. The page then marks the tab "OEM". */
  oem: boolean
  /** By what the accounts were found; null if none was. */
  matched_on: 'name' | 'customer number' | null
  /** The ids of the accounts that the tab's machines go to. With several, each account gets all of them. */
  to: string[]
  /** Whether all accounts that the tab may mean are in another territory. */
  elsewhere: boolean
  /** Ticked for the import. */
  use: boolean
}

/** What tabs are compared with. `numberOf`: the customer number of an account, by the account's id. */
interface OnFile {
  accounts: Pick<Account, 'id' | 'name' | 'territory_id'>[]
  numberOf: (account: string) => Settings['account_no'] | undefined
  /** The id of the open territory. */
  territory: string | undefined
}

/** Finds a tab's accounts by its name, else by its customer number. */
export function matchEquipmentAccount(tab: StoreTab, { accounts, numberOf, territory }: OnFile): MatchedTab {
  // Takes the car maker off the end of the tab's name. "Motorcraft" may be cut short there, because a tab's name has at most 31 characters.
  const name = norm(tab.name.replace(/\s[–-]\s*(gm|mo(t\w*)?)\b.*$/is, ''))
  // An account with the tab's name, but with another customer number, is another store.
  const byName = accounts.filter(
    account => norm(account.name) === name && mayBeSameCustomer(tab.customer_no, numberOf(account.id)),
  )
  const byNumber = accounts.filter(
    ({ id }) => custKey(tab.customer_no) && isSameCustomer(tab.customer_no, numberOf(id)),
  )
  const found = byName.length ? byName : byNumber
  const elsewhere = found.length > 0 && found.every(({ territory_id }) => territory_id && territory_id !== territory)
  return {
    ...tab,
    oem: /\s[–-]\s*(gm|motorcraft|mo)$/i.test(tab.tab),
    matched_on: byName.length ? 'name' : byNumber.length ? 'customer number' : null,
    to: found.map(({ id }) => id),
    elsewhere,
    use: found.length > 0 && !elsewhere,
  }
}
