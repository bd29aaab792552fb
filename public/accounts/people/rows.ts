// The open account's people as the People card holds them, and how they are saved.
import { asSeen, batches, forIds, isLive, NO_SIGNAL, rnFetchAll, saveRows } from '../../data/index.ts'
import { client, refusal } from '../../page/index.ts'
import { assign } from '../../theme/index.ts'
import { noteAccountSaved } from '../load.ts'
import { alikeForAll, saveList } from '../record/lists.ts'
import { page, type Employee } from '../state.ts'
import {
  accountChanges,
  listedAgain,
  mergeSpiff,
  peopleGone,
  peopleToSave,
  personOf,
  withLeavers,
  withPayoutAccounts,
  type CardPerson,
  type Person,
  type SavedPerson,
} from './roster.ts'

/** The people on the People card, in the order in which they were read; new ones come last. */
export let EMP: Person[] = []
export const setPeople = (people: Person[]): void => {
  EMP = people
}

/** The people that a save would write: every line that holds anything, also of somebody retired. */
export const liveEmployees = (): SavedPerson[] => peopleToSave(EMP)

const table = () => client.from('rn_account_employees')

/** Retires people, or brings them back if `retired_at` is null. Returns why that failed, or null. */
async function setRetired(people: { id: string }[], retired_at: string | null): Promise<string | null> {
  for (const some of batches(people.map(({ id }) => id))) {
    const why = refusal(await table().update({ retired_at }).in('id', some).select('id'), some.length)
    if (why !== null) return why
  }
  return null
}

/**
 * Retires those of the people removed on the card who were ever paid, and returns their ids. Their row stays, because it names the payout account
 * that the money went to.
 */
async function retirePaid(gone: SavedPerson[]): Promise<{ paid: string[] } | { why: string }> {
  const ids = gone.map(({ id }) => id)
  const payoutCounts = await forIds(ids, some =>
    rnFetchAll(() => table().select('id, retired_at, rn_spiff_lines(count)').in('id', some)),
  )
  if (!isLive(payoutCounts)) return { why: payoutCounts.error?.message ?? NO_SIGNAL }
  // The removed people who have payouts.
  const paid = payoutCounts.data.filter(({ rn_spiff_lines: [lines] }) => lines?.count)
  const retired_at = new Date().toISOString()
  const rows = paid.flatMap(({ id, retired_at: since }) => {
    const { id: _, ...person } = gone.find(one => one.id === id)!
    return since ? [] : { key: { id }, now: { ...person, retired_at }, known: { ...asSeen(person), retired_at: null } }
  })
  const why = refusal(await saveRows(client, 'rn_account_employees', rows), 0)
  return why === null ? { paid: paid.map(({ id }) => id) } : { why }
}

/** Saves a store's people: `now` as they are to be, `was` as the page knows them on file. Returns why that failed, or null. */
export async function saveEmployees(
  account: string,
  now: SavedPerson[],
  was: SavedPerson[],
  people = EMP,
  stored: Parameters<typeof listedAgain>[1] = page.EMPLOYEES.get(account) ?? [],
): Promise<string | null> {
  const why = await setRetired(listedAgain(people, stored), null)
  if (why !== null) return why
  const keptIds = new Set(now.map(({ id }) => id))
  const removedPeople = was.filter(({ id }) => !keptIds.has(id))
  const retireOutcome = await retirePaid(removedPeople)
  if ('why' in retireOutcome) return retireOutcome.why
  // The removed people who have payouts: they stay on file as retired.
  const keptRetired = removedPeople.filter(({ id }) => retireOutcome.paid.includes(id))
  // Where each person comes from, by the person's id: a workbook (`spiff-tab`), or somebody's typing (`manual`), for instance.
  const source = new Map(people.map(person => [person.id, person.source]))
  const saved = await saveList('rn_account_employees', account, [...now, ...keptRetired], was, ({ id }) => ({
    source: source.get(id) ?? 'manual',
  }))
  if ('why' in saved) return saved.why
  page.EMPLOYEES.set(account, saved.rows)
  return null
}

/** What an import of people answers. */
export interface PeopleImport {
  /** The names of people who came from an earlier workbook, and whom the new one doesn't list. */
  gone: string[]
  /** People for whom the workbook has another payout account. */
  moved: ReturnType<typeof accountChanges>
}

/** What an import does to people who are on file already. */
export interface ImportWishes {
  /** Whether people who came from an earlier workbook are removed if the new one's spiff tab doesn't list them. */
  removesLeavers: boolean
  /** Whether the payout accounts of the workbook replace those on file. */
  replacesPayoutAccounts: boolean
}

/**
 * Imports the people of a workbook's spiff tab into an account, which need not be open. Returns whom the tab no longer lists and whose payout
 * account differs, or why the import failed.
 */
export async function importSpiffEmployees(
  account: string,
  listed: CardPerson[],
  { removesLeavers, replacesPayoutAccounts }: ImportWishes,
): Promise<PeopleImport | { why: string }> {
  const stored = await rnFetchAll(() => table().select('*').eq('account_id', account), ['kind', 'sort', 'id'])
  if (!isLive(stored)) return { why: stored.error?.message ?? NO_SIGNAL }
  const before = stored.data.map(personOf)
  const merged = mergeSpiff(before, listed)
  const moved = accountChanges(before, merged)
  const people = withPayoutAccounts(
    removesLeavers ? merged : withLeavers(before, merged),
    moved,
    replacesPayoutAccounts ? 'now' : 'was',
  )
  const now = alikeForAll(account, people, before, ({ kind, name }) => `${kind} ${name}`)
  const why = await saveEmployees(account, peopleToSave(now), peopleToSave(before), now, before)
  return why === null ? { gone: peopleGone(before, merged), moved } : { why }
}

/** A person's saved row. Without one they can't be retired. */
export const savedRow = (id: string): Employee | undefined =>
  page.EMPLOYEES.get(page.CURRENT?.id ?? '')?.find(row => row.id === id)

/** Corrects a person wherever the page holds them. What is typed and not saved yet stays. */
export function correctPerson(
  id: string,
  values: Partial<Pick<Person, 'retired_at' | 'source' | 'dms_aliases'>>,
): void {
  noteAccountSaved(page.CURRENT!.id)
  for (const row of [savedRow(id), EMP.find(person => person.id === id)]) if (row) assign(row, values)
}
