// Machines on loan, by the territory that lent them and the store where they are.
import type { Row } from '../../data/index.ts'
import { sum } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'

/** A machine that was lent to a store. `removed_on`: the day on which it came back; null while it is there. */
export type Machine = Pick<
  Row<'rn_account_equipment'>,
  | 'id'
  | 'account_id'
  | 'account_name'
  | 'territory_id'
  | 'part_no'
  | 'description'
  | 'serial_no'
  | 'placed_on'
  | 'removed_on'
  | 'cost'
  | 'agreement_id'
> & {
  /** What tells whether the agreement is signed. Null if there is none, or if this login can't read it. */
  rn_equipment_agreements?: Pick<Row<'rn_equipment_agreements'>, 'signed_at' | 'signed_on_paper'> | null
}

interface Named {
  id: string
  name: string
}

interface Places {
  /** The territories, in the order in which they are shown. */
  territories: Named[]
  stores: (Named & { territory_id: string | null })[]
}

export interface Counts {
  /** How many machines are on site. */
  on: number
  /** What the machines on site cost together. */
  cost: number
  /** How many other machines have been returned. */
  returned: number
}

/** A store and its machines. */
export interface StoreMachines extends Counts {
  id: string
  name: string
  /** False for a store that was deleted or that this login may not read: there is no record to open. */
  isKnown: boolean
  /** The machines to list. Returned ones are left out unless somebody asked for them, but `returned` always counts them. */
  machines: Machine[]
}

/** A territory, and the stores that have machines from it. */
export interface TerritoryMachines extends Counts {
  /** Empty for machines that belong to no territory. */
  id: string
  /** Null for machines that belong to no territory. */
  name: string | null
  stores: StoreMachines[]
}

export function countsOf(machines: Machine[]): Counts {
  const on = machines.filter(({ removed_on }) => !removed_on)
  return { on: on.length, cost: sum(on.map(({ cost }) => cost)), returned: machines.length - on.length }
}

const byDatePlaced = (a: Machine, b: Machine) =>
  (a.placed_on ?? '').localeCompare(b.placed_on ?? '') || a.part_no.localeCompare(b.part_no)

/** The machines by territory and store. Without `showReturned`, returned machines are only counted. */
export function equipGroups(
  machines: Machine[],
  { territories, stores }: Places,
  showReturned = false,
): TerritoryMachines[] {
  const storesById = new Map(stores.map(store => [store.id, store]))
  // The place of each territory in the order in which they are shown, by its id.
  const positions = new Map(territories.map(({ id }, i) => [id, i]))
  const nameOf = (id: string) => territories.find(territory => territory.id === id)?.name ?? '?'

  // A store with its machines, from its id and all machines that it ever had.
  const storeOf = ([id, group]: [string, Machine[]]): StoreMachines => ({
    id,
    name: storesById.get(id)?.name ?? group[0]!.account_name ?? '(account gone)',
    isKnown: storesById.has(id),
    machines: group.filter(({ removed_on }) => showReturned || !removed_on).toSorted(byDatePlaced),
    ...countsOf(group),
  })
  // A machine belongs to the territory that lent it, even if its store has moved to another territory since.
  const byLender = grouped(
    machines,
    machine => machine.territory_id ?? storesById.get(machine.account_id)?.territory_id ?? '',
  )
  return [...byLender]
    .map(([id, group]) => ({
      id,
      name: id ? nameOf(id) : null,
      stores: [...grouped(group, ({ account_id }) => account_id)]
        .map(storeOf)
        .sort((a, b) => a.name.localeCompare(b.name)),
      ...countsOf(group),
    }))
    .sort(
      (a, b) =>
        (positions.get(a.id) ?? Infinity) - (positions.get(b.id) ?? Infinity) ||
        (a.name ?? '').localeCompare(b.name ?? ''),
    )
}
