// The open account's people as the card holds them, and how they are written.
import { isLive, NO_SIGNAL, rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { wrote } from '../load.ts'
import { saveList } from '../record/lists.ts'
import { page, type Employee } from '../state.ts'
import { liveOf, mergeSpiff, personOf, type CardPerson, type Person, type Written } from './roster.ts'

/** The working rows, in the order loaded; new ones stand last. */
export let EMP: Person[] = []
export const setPeople = (people: Person[]): void => {
  EMP = people
}

export const liveEmployees = (): Written[] => liveOf(EMP)

/** Answers why it failed, or null. */
export async function saveEmployees(
  account: string,
  now: Written[],
  was: Written[],
  people = EMP,
): Promise<string | null> {
  const source = new Map(people.map(person => [person.id, person.source]))
  const saved = await saveList('rn_account_employees', account, now, was, ({ id }) => ({
    source: source.get(id) ?? 'manual',
  }))
  if ('why' in saved) return saved.why
  page.EMPLOYEES.set(account, saved.rows)
  return null
}

/** Brings the people of a workbook's spiff tab to an account that need not be open. Answers why it failed, or null. */
export async function importSpiffEmployees(account: string, listed: CardPerson[]): Promise<string | null> {
  const stored = await rnFetchAll(
    () => client.from('rn_account_employees').select('*').eq('account_id', account),
    ['kind', 'sort', 'id'],
  )
  if (!isLive(stored)) return stored.error?.message ?? NO_SIGNAL
  const before = stored.data.map(personOf)
  const now = mergeSpiff(before, listed)
  return saveEmployees(account, liveOf(now), liveOf(before), now)
}

/** The saved row, which only people have who can be retired. */
export const savedRow = (id: string): Employee | undefined =>
  page.EMPLOYEES.get(page.CURRENT?.id ?? '')?.find(row => row.id === id)

/** Corrects a person wherever the page holds them. What is typed and not saved yet stays. */
export function correct(id: string, values: Partial<Pick<Person, 'retired_at' | 'source' | 'dms_aliases'>>): void {
  wrote(page.CURRENT!.id)
  for (const row of [savedRow(id), EMP.find(person => person.id === id)]) if (row) Object.assign(row, values)
}
