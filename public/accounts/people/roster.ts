// The people of a store, as plain records: who they are, what is missing of them, and what a workbook says of them.
import { isPayoutAccount, lostZeros, norm } from '../../session/index.ts'
import { counted } from '../../theme/index.ts'
import type { ListLine } from '../record/lists.ts'
import type { Employee } from '../state.ts'

/** The groups of people: their name in the database, the heading, and the word for one person. */
export const KINDS = [
  { kind: 'advisor', label: 'Advisors', one: 'Advisor' },
  { kind: 'technician', label: 'Technicians', one: 'Technician' },
  { kind: 'parts', label: 'Parts', one: 'Part' },
]

/** The word for one person of a group, such as "technician". */
export const singular = (kind: string): string => KINDS.find(one => one.kind === kind)?.one.toLowerCase() ?? 'person'

/** What is noted of a person: the columns in the database, with their headings. */
export const EMP_COLS = {
  name: 'Name',
  email: 'Email',
  phone: 'Phone',
  dob: 'Date of birth',
  account_number: 'Account number',
  employee_id: 'Employee ID',
  address: 'Address',
  city: 'City',
  state: 'State',
  postal_code: 'ZIP',
}
export type Column = keyof typeof EMP_COLS
export const COLUMNS = Object.keys(EMP_COLS) as Column[]
/** The address columns. They can be hidden for each group of people. */
export const EMP_ADDR: Column[] = ['address', 'city', 'state', 'postal_code']

/** A person as the People card holds them, every text as typed. */
export type Person = Record<Column, string> & {
  id: string
  /** The person's group: `advisor`, `technician` or `parts`. */
  kind: string
  /** Where the person comes from: a workbook (`spiff-tab`), somebody's typing here (`manual`), a signature or the bank's list. */
  source: string
  /** When the person was retired; null for everybody else. */
  retired_at: string | null
  /** The names and numbers by which the store's commission reports call the person. */
  dms_aliases: string[]
}

/** A person as saved. */
export type SavedPerson = ListLine & Record<Column, string | null> & { name: string; kind: string }

export const newPerson = (kind: string): Person => ({
  ...(Object.fromEntries(COLUMNS.map(column => [column, ''])) as Record<Column, string>),
  id: crypto.randomUUID(),
  kind,
  source: 'manual',
  retired_at: null,
  dms_aliases: [],
})

/** A person on file, as the People card holds them. */
export const personOf = (row: Employee): Person => ({
  ...(Object.fromEntries(COLUMNS.map(column => [column, row[column] ?? ''])) as Record<Column, string>),
  id: row.id,
  kind: row.kind,
  source: row.source,
  retired_at: row.retired_at,
  dms_aliases: row.dms_aliases ?? [],
})

/** The first thing that is typed about a person, to name them in a message; blank for a line that was just added. */
export const firstText = (person: Record<Column, string | null>): string =>
  COLUMNS.map(column => person[column]?.trim()).find(Boolean) ?? ''

/** The people to save: every line that holds anything. The save refuses lines without a name. */
export const peopleToSave = (people: Person[]): SavedPerson[] =>
  people.filter(firstText).map(person => ({
    ...(Object.fromEntries(COLUMNS.map(column => [column, person[column].trim() || null])) as Record<Column, string>),
    id: person.id,
    kind: person.kind,
  }))

/** Whether a person is paid for what they sell: not the parts people, who share a sum of money, and nobody who is retired. */
const isPaidByCount = ({ kind, retired_at }: Person) => kind !== 'parts' && !retired_at

/**
 * Whether an advisor or technician lacks this column, which a payout needs. Email, phone and date of birth may stay blank, and a blank name stops the
 * save anyway.
 */
export const isMissing = (person: Person, column: Column): boolean =>
  person.kind !== 'parts' && !person[column].trim() && !['name', 'email', 'phone', 'dob'].includes(column)

/** How many of the people who are paid for what they sell lack any of these columns. */
const countLacking = (people: Person[], columns: Column[]) =>
  people.filter(person => isPaidByCount(person) && columns.some(column => isMissing(person, column))).length

/** How many of the people who are paid for what they sell lack a part of their address. */
export const countWithoutAddress = (people: Person[]): number => countLacking(people, EMP_ADDR)

/** The number of people in each group, such as "2 advisors · 5 technicians · 3 parts · 1 retired". */
export function groupCountWords(people: Person[]): string {
  const retired = people.filter(({ retired_at }) => retired_at).length
  const inService = (kind: string) => people.filter(one => one.kind === kind && !one.retired_at).length
  const groups = KINDS.map(({ kind, label, one }) => counted(inService(kind), one.toLowerCase(), label.toLowerCase()))
  return [...groups, ...(retired ? [`${retired} retired`] : [])].join(' · ')
}

export function missingWords(people: Person[]): string {
  const missing = countLacking(people, ['account_number', 'employee_id', 'postal_code'])
  return missing
    ? `${counted(missing, 'advisor/technician', 'advisor/technicians')} missing an account number, employee ID or ZIP.`
    : ''
}

/** Somebody on a workbook's spiff tab. */
export interface CardPerson {
  name: string
  kind: 'advisor' | 'technician'
  /** The person's Employee ID in the list for the bank, not the id of a row. */
  employee_id?: string | null
  account_number?: string | null
  address?: string | null
  city?: string | null
  state?: string | null
  postal_code?: string | null
}

/**
 * The people of a store after an import. Those from an earlier workbook are removed, unless the new one lists them, too: then they keep their row,
 * because payouts refer to it, and are no longer retired. Everybody else stays as they are: people who were typed, moved or retired by hand, for
 * instance.
 */
export function mergeSpiff(existing: Person[], listed: CardPerson[]): Person[] {
  // People whom the import leaves alone: they were typed or corrected here, or don't come from a workbook.
  const untouched = existing.filter(({ source }) => source !== 'spiff-tab')
  const untouchedNames = new Set(untouched.map(({ name }) => norm(name)).filter(Boolean))
  const fromEarlierCard = existing.filter(({ source }) => source === 'spiff-tab')
  // The people whom the workbook lists, without those whom the import leaves as they are.
  const current = listed
    .filter(({ name }) => !untouchedNames.has(norm(name)))
    .map((given): Person => {
      const at = fromEarlierCard.findIndex(({ name, kind }) => norm(name) === norm(given.name) && kind === given.kind)
      const [before = newPerson(given.kind)] = at < 0 ? [] : fromEarlierCard.splice(at, 1)
      const { name, employee_id, account_number, address, city, state, postal_code } = given
      const values = { name, employee_id, account_number, address, city, state, postal_code }
      // A blank in the workbook replaces nothing, nor does a number that has only lost its leading zeros.
      const isGiven = ([column, value]: [string, string | null | undefined]) =>
        value && !lostZeros(value, before[column as Column])
      const givenValues = Object.fromEntries(Object.entries(values).filter(isGiven)) as Partial<Person>
      return { ...before, ...givenValues, source: 'spiff-tab', retired_at: null }
    })
  return [...untouched, ...current]
}

/** A person on file. If they are retired, `source` tells how: `spiff-tab` by the import of a workbook, `manual` by hand. */
type StoredPerson = Pick<Person, 'id' | 'source' | 'retired_at'>

/**
 * People who were retired because an earlier workbook left them out, and whom another one lists again. Nobody who was retired by hand is among them.
 */
export const listedAgain = (people: Person[], stored: StoredPerson[]): StoredPerson[] =>
  stored.filter(
    row => row.retired_at && row.source === 'spiff-tab' && people.some(one => one.id === row.id && !one.retired_at),
  )

/** Whether two names have a word in common. Somebody who marries keeps the first name, and a typo is mostly in one word only. */
const haveCommonWord = (one: string, other: string) =>
  norm(one)
    .split(' ')
    .some(word => norm(other).split(' ').includes(word))

/** Who may get somebody else's payouts now, in words: the person's name was typed over, with or without a new account number. */
export const typedOverWords = (stored: Employee[], now: SavedPerson[]): string[] =>
  stored.flatMap(({ id, name: was, account_number: number, retired_at }) => {
    const person = now.find(person => person.id === id)
    if (!person || !number || retired_at || haveCommonWord(person.name, was)) return []
    const { name } = person
    return person.account_number === number
      ? `${name} now has the account number of ${was}. Two people? Type ${was} again, press Retire, and add ${name}.`
      : `${name} now gets what ${was} is still owed. Two people? Type ${was} and ${number} again, press Retire, and add ${name}.`
  })

const lastFour = (account: string) => `••••${account.slice(-4)}`

type Payee = Pick<SavedPerson, 'id' | 'name' | 'account_number'>

/** A person whose payout account changes. */
interface AccountChange {
  id: string
  name: string
  /** The number of the payout account before the change. */
  was: string
  /** The number of the payout account after the change. */
  now: string
}

/** The people whose payout account changes. */
export const accountChanges = (before: Payee[], after: Payee[]): AccountChange[] =>
  after.flatMap(({ id, name, account_number }) => {
    const was = before.find(person => person.id === id)?.account_number ?? ''
    const now = account_number ?? ''
    const isSame = was.replace(/\D/g, '') === now.replace(/\D/g, '')
    return was && !isSame ? { id, name, was, now } : []
  })

/**
 * What to say after a save that gives people their first account number, or another one: the list for the bank may have been copied before, without
 * them or with the old numbers. Where a name was typed over, `typedOverWords` says more.
 */
export function newNumberWords(stored: Payee[], now: Payee[]): string[] {
  const samePeople = now.filter(({ id, name }) => stored.some(one => one.id === id && haveCommonWord(one.name, name)))
  const isPayable = ({ account_number }: Payee) => isPayoutAccount(account_number ?? '')
  const payable = samePeople.filter(isPayable)
  const hadNone = payable.some(({ id }) => !stored.some(one => one.id === id && isPayable(one)))
  const changes = accountChanges(stored.filter(isPayable), payable)
  const todo = [
    changes.length > 0 && `Tell the bank the new ${changes.length > 1 ? 'numbers' : 'number'}.`,
    hadNone && 'Copy the payouts again for each week that lacked a number.',
  ].filter(Boolean)
  return todo.length ? [`Copied for the bank already? ${todo.join(' ')}`] : []
}

/** "2 payout accounts: Amy Lee (••••2222 → ••••4449), …" */
export const accountChangeWords = (moved: AccountChange[]): string =>
  `${counted(moved.length, 'payout account')}: ${moved.map(({ name, was, now }) => `${name} (${lastFour(was)} → ${lastFour(now)})`).join(', ')}`

/** Gives people their new payout accounts, or the old ones again. An account that somebody has typed since stays. */
export const withPayoutAccounts = (people: Person[], moved: AccountChange[], which: 'was' | 'now'): Person[] =>
  people.map(person => {
    const one = moved.find(({ id }) => id === person.id)
    const isTyped = !one || ![one.was, one.now].includes(person.account_number)
    return isTyped ? person : { ...person, account_number: one[which] }
  })

/** The people after an import, together with those whom it would remove. */
export const withLeavers = (before: Person[], after: Person[]): Person[] => [
  ...after,
  ...before.filter(({ id }) => !after.some(person => person.id === id)),
]

/** The names of the people whom an import removes. */
export const peopleGone = (before: Person[], after: Person[]): string[] =>
  before.filter(({ id, retired_at }) => !retired_at && !after.some(person => person.id === id)).map(({ name }) => name)
