// Sets of dealers that somebody has put together by hand.
import { rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { chosen, page, type ReportGroup } from '../state.ts'

const byName = (groups: ReportGroup[]): ReportGroup[] => groups.toSorted((a, b) => a.name.localeCompare(b.name))

/** Reads the distributor's groups of dealers. If that fails, the page keeps those that it knows, and adds the one that was just `saved`. */
export async function loadGroups(saved?: ReportGroup): Promise<void> {
  const { data, error } = await rnFetchAll(() =>
    client.from('rn_report_groups').select().eq('distributor_id', page.ME!.distributor_id!),
  )
  const known = saved ? [...page.GROUPS.filter(({ id }) => id !== saved.id), saved] : page.GROUPS
  page.GROUPS = byName(error ? known : data)
}

export const groupOf = (id: string | null): ReportGroup | undefined => page.GROUPS.find(group => group.id === id)

/** Narrows the report to a group's dealers. With null, the report is on all dealers again. */
export function chooseGroup(id: string | null): void {
  const group = groupOf(id)
  chosen.group = group?.id ?? null
  page.MEMBERS = new Set(group?.members)
}

/** Narrows the report to the stores that a store's login oversees, as if they were a group. */
export function chooseStores(): void {
  const accounts = new Set<string | null>(page.STORES.map(({ id }) => id))
  const dealers = [...page.DEALERS.values()].filter(({ account_id }) => accounts.has(account_id))
  chosen.group = '__stores__'
  page.MEMBERS = new Set(dealers.map(({ key }) => key))
}
