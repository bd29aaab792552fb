// Works out what the import would do with everybody whom the bank has paid, store by store.
import type { Row } from '../../data/index.ts'
import { lostZeros } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'
import { accountOf, dealerKey, type DealerChoices } from '../dealers/match.ts'
import type { PaidPerson, PersonData } from '../paid.ts'
import { nameKey } from '../workbook/cells.ts'

/** What somebody does at a store. */
export type StaffKind = 'advisor' | 'technician' | 'parts'

export type Account = Pick<Row<'accounts'>, 'id' | 'name' | 'distributor_id' | 'archived_at'>

export const rosterColumns =
  'id, account_id, name, kind, sort, source, account_number, email, phone, dob, address, city, state, postal_code, retired_at'
/** Somebody on file at a store. `retired_at`: when they were taken off; null while they work there. */
export type Person = Pick<
  Row<'rn_account_employees'>,
  'id' | 'account_id' | 'name' | 'kind' | 'sort' | 'source' | 'retired_at' | Blank
>

/** The fields of a person that may be filled in from the bank's sheet, each with the word that the page has for it. */
export const BLANKS = {
  account_number: 'payout account',
  email: 'email',
  phone: 'phone',
  dob: 'date of birth',
  address: 'street',
  city: 'city',
  state: 'state',
  postal_code: 'ZIP',
}
export type Blank = keyof typeof BLANKS
const blankFields = Object.keys(BLANKS) as Blank[]

/** What would be filled in for a person, by field. */
type Fills = Partial<Record<Blank, string>>

/**
 * What the import does with a person. It leaves the person alone if nothing can be filled in (`none`), the store has taken them off (`retired`),
 * another payout account is on file (`differs`), another payment to them counts in place of this one (`other`), or several people at the store may be
 * meant (`unclear`).
 */
export type Act = 'add' | 'fill' | 'none' | 'retired' | 'differs' | 'other' | 'unclear'

export interface PlanEntry {
  /** Made from the store's id and the key of the `PaidPerson`, so that an entry has the same key whenever the plan is made anew. */
  key: string
  /** The store's id. */
  account: string
  /** The person as the bank's sheet has them. */
  person: PaidPerson
  /** The person on file; null if the store has nobody who fits, or several. */
  personOnFile: Person | null
  /** What the import does with the person. */
  act: Act
  /** What the bank's sheet knows and the person on file lacks. */
  fills: Fills
  /** Whether the entry is ticked. Only ticked entries are written. */
  on: boolean
  /** What somebody new is added as: an advisor, a technician, or a person of the parts counter. */
  kind: StaffKind
}

/** What the rep has chosen for people in the import, by the entry's key: whether it is ticked, and what somebody new is added as. */
export type PlanChoices = Map<string, { on?: boolean; kind?: StaffKind }>

/** Whether the import would write something for this person. */
export const isWritten = ({ act }: Pick<PlanEntry, 'act'>): boolean => act === 'add' || act === 'fill'

const digits = (account: string | null) => (account ?? '').replace(/\D/g, '')
/** Whether a payout account is this person's. The bank's sheet may have lost its leading zeros. */
const isAccountOf = ({ account_number }: Person, acct: string) =>
  digits(account_number) === acct || lostZeros(acct, account_number)

/**
 * Finds the people at a store who may be somebody whom the bank has paid: by the payout account, or else by the name. Retired people only count if
 * nobody else fits, because they may have been added again since. If it finds several, nobody can tell which one it is.
 */
function peopleMatching({ acct, data }: PaidPerson, roster: Person[]): Person[] {
  const byAccount = roster.filter(person => acct && isAccountOf(person, acct))
  const byName = roster.filter(({ name }) => nameKey(name) === nameKey(data.name))
  const isActive = ({ retired_at }: Person) => !retired_at
  const candidates = [byAccount.filter(isActive), byName.filter(isActive), byAccount, byName]
  return candidates.find(({ length }) => length) ?? []
}

/** What is blank on file and can be filled in from the bank's sheet. */
export function fillsOf(row: Partial<Record<Blank, string | null>>, data: PersonData): Fills {
  const fillable = blankFields.filter(field => !row[field]?.trim() && data[field]?.trim())
  return Object.fromEntries(fillable.map(field => [field, data[field]!]))
}

function actOf({ acct }: PaidPerson, rows: Person[], fills: Fills): Act {
  const [row, ...others] = rows
  if (!row) return 'add'
  if (others.length) return 'unclear'
  if (row.retired_at) return 'retired'
  if (acct && digits(row.account_number) && !isAccountOf(row, acct)) return 'differs'
  return Object.keys(fills).length ? 'fill' : 'none'
}

/** What the import would do with a person at a store, before the rep's own choices are put into it. */
type UntickedEntry = Omit<PlanEntry, 'on' | 'kind'>

/** Which of somebody's payments counts: one with a payout account before one without, then the later one. */
const paymentRank = ({ acct, last, lastRow }: PaidPerson) =>
  `${acct ? 1 : 0} ${last} ${String(lastRow).padStart(9, '0')}`

/**
 * Whether another payment to the same person counts in place of this one. If both counted, the person would be added twice, or one payout account
 * would replace the other.
 */
function isOutdone(one: UntickedEntry, all: UntickedEntry[]): boolean {
  const isSame = (other: UntickedEntry) =>
    one.personOnFile && other.personOnFile
      ? one.personOnFile === other.personOnFile
      : nameKey(one.person.data.name) === nameKey(other.person.data.name)
  return all.some(other => other !== one && isSame(other) && paymentRank(other.person) > paymentRank(one.person))
}

/** What `planOf` needs, besides the people who were paid. */
interface PlanInputs {
  accounts: Account[]
  /** The people on file at the territory's stores. */
  roster: Person[]
  /** Which store each dealership is, as the rep has chosen. */
  choices: DealerChoices
  /** What the rep has chosen so far, by the entries' keys. */
  kept: PlanChoices
  /** What new people are added as, unless the rep has chosen otherwise for somebody. */
  kind: StaffKind
}

/** Works out what the import would do: an entry for each store and each person who was paid there. */
export function planOf(people: PaidPerson[], { accounts, roster, choices, kept, kind }: PlanInputs): PlanEntry[] {
  // The people on file, by their store's id.
  const rosterOf = grouped(roster, ({ account_id }) => account_id)
  // The entries by their keys.
  const found = new Map<string, UntickedEntry>()
  for (const person of people) {
    for (const label of person.dealers) {
      const account = accountOf({ key: dealerKey(label), label }, choices, accounts)
      const key = `${account}|${person.key}`
      if (!account || account === 'skip' || found.has(key)) continue
      const rows = peopleMatching(person, rosterOf.get(account) ?? [])
      const fills = rows[0] ? fillsOf(rows[0], person.data) : {}
      const personOnFile = rows.length === 1 ? rows[0]! : null
      found.set(key, { key, account, person, personOnFile, act: actOf(person, rows, fills), fills })
    }
  }
  // The entries of the plan, by their store's id.
  const entriesOf = grouped([...found.values()], ({ account }) => account)
  return [...found.values()].map(entry => {
    const act = isWritten(entry) && isOutdone(entry, entriesOf.get(entry.account)!) ? 'other' : entry.act
    // What the rep has chosen for this entry in an earlier plan.
    const choice = kept.get(entry.key)
    return { ...entry, act, on: isWritten({ act }) && (choice?.on ?? true), kind: choice?.kind ?? kind }
  })
}
