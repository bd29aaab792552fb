// Who sits where: on a territory, behind a store, in the tree.
import { rnIsAdmin, rnRepsTerritory } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'
import type { Assignment, Person, Store, Territory } from '../state.ts'

/** The roles outside the distributor's own branches of the tree. */
const TREE_BRANCH = { warehouse: ['warehouse_manager', 'driver'], account: ['manager', 'advisor', 'parts'] }

/** Only these have a choice of territories: reps have one of their own, a warehouse serves them all. */
export const COVERS_TERRITORIES = ['sales_manager']

type Who = Pick<Person, 'id' | 'role' | 'territory_id'>

/** The territories that somebody oversees. A row that names another role than their present one grants nothing. */
export const coveredBy = ({ id, role }: Who, assigns: Assignment[], today: string): string[] =>
  assigns
    .filter(row => row.person_id === id && row.role === role && (!row.ends_on || row.ends_on >= today))
    .map(row => row.scope_id)

const coversTerritory = (person: Who, territory: string, assigns: Assignment[], today: string): boolean =>
  coveredBy(person, assigns, today).includes(territory)

/** Runs the territory or covers it. */
export const isOn = (person: Who, territory: string, assigns: Assignment[], today: string): boolean =>
  rnRepsTerritory(person.role) &&
  (person.territory_id === territory || coversTerritory(person, territory, assigns, today))

export const nameOf = ({ name, email }: Pick<Person, 'name' | 'email'>): string => name || email

/** They are read by id, an order that says nothing to anybody. */
export const byName = <P extends Pick<Person, 'name' | 'email'>>(people: P[]): P[] =>
  [...people].sort((a, b) => nameOf(a).localeCompare(nameOf(b)))

/** People as a list names them: who shares a name with somebody else in it carries the address. */
export const toldApart = <P extends Person>(people: P[]): { person: P; email: string | null }[] =>
  people.map(person => {
    const isShared = person.name && people.some(other => other !== person && nameOf(other) === person.name)
    return { person, email: isShared ? person.email : null }
  })

interface Organisation {
  TERRS: Territory[]
  ACCT_BY: Map<string, Store[]>
  ASSIGNS: Assignment[]
}

export interface Places {
  admins: Person[]
  management: Person[]
  warehouse: Person[]
  territories: { territory: Territory; reps: Person[]; stores: { store: Store; logins: Person[] }[] }[]
  /** Nobody can say where these belong. */
  rest: Person[]
}

/** The tree's branches. An admin or a manager who runs or covers a territory stands there too; all others stand once. */
export function placePeople(people: Person[], { TERRS, ACCT_BY, ASSIGNS }: Organisation, today: string): Places {
  const placed = new Set<Person>()
  const take = (belongs: (person: Person) => boolean) => {
    const taken = people.filter(person => !placed.has(person) && belongs(person))
    for (const person of taken) placed.add(person)
    return taken
  }
  const admins = take(({ role }) => rnIsAdmin(role))
  const management = take(({ role }) => role === 'sales_manager')
  const warehouse = take(({ role }) => TREE_BRANCH.warehouse.includes(role))
  const byStore = grouped(
    people.filter(({ role }) => TREE_BRANCH.account.includes(role)),
    ({ dealer_id }) => dealer_id,
  )
  const territories = TERRS.map(territory => {
    const reps = people.filter(person => isOn(person, territory.id, ASSIGNS, today))
    const stores = (ACCT_BY.get(territory.id) ?? [])
      .filter(({ id }) => byStore.has(id))
      .map(store => ({ store, logins: byStore.get(store.id)! }))
    for (const person of [...reps, ...stores.flatMap(({ logins }) => logins)]) placed.add(person)
    return { territory, reps, stores: stores.sort((a, b) => a.store.name.localeCompare(b.store.name)) }
  })
  return { admins, management, warehouse, territories, rest: take(() => true) }
}
