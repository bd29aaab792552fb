// Where people belong: to which territory or store, and into which branch of the tree on the Users view.
import { rnIsAdmin, rnRepsTerritory } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'
import type { Assignment, Person, Store, Territory } from '../state.ts'

/** The roles that work in the warehouse, and those that work at a store. */
const TREE_BRANCH = { warehouse: ['warehouse_manager', 'driver'], account: ['manager', 'advisor', 'parts'] }

/** The roles that are given territories to oversee. A rep has one of their own, and a warehouse serves them all. */
export const COVERS_TERRITORIES = ['sales_manager']

/** What decides which territories somebody runs or oversees. */
type Who = Pick<Person, 'id' | 'role' | 'territory_id'>

/** The ids of the territories that somebody oversees. A row that names another role than their present one grants nothing. */
export const coveredBy = ({ id, role }: Who, assigns: Assignment[], today: string): string[] =>
  assigns
    .filter(row => row.person_id === id && row.role === role && (!row.ends_on || row.ends_on >= today))
    .map(row => row.scope_id)

const coversTerritory = (person: Who, territory: string, assigns: Assignment[], today: string): boolean =>
  coveredBy(person, assigns, today).includes(territory)

/** Whether this person runs the territory or oversees it, in a role that can run territories. */
export const runsOrCovers = (person: Who, territory: string, assigns: Assignment[], today: string): boolean =>
  rnRepsTerritory(person.role) &&
  (person.territory_id === territory || coversTerritory(person, territory, assigns, today))

export const nameOf = ({ name, email }: Pick<Person, 'name' | 'email'>): string => name || email

/** Sorts people by name: they are read in the order of their ids. */
export const byName = <P extends Pick<Person, 'name' | 'email'>>(people: P[]): P[] =>
  [...people].sort((a, b) => nameOf(a).localeCompare(nameOf(b)))

/** The people of a list, each with their e-mail address if somebody else in the list has the same name. */
export const toldApart = <P extends Person>(people: P[]): { person: P; email: string | null }[] =>
  people.map(person => {
    const isShared = person.name && people.some(other => other !== person && nameOf(other) === person.name)
    return { person, email: isShared ? person.email : null }
  })

/** What `page` knows of all territories: `ACCT_BY` has the stores by territory, `ASSIGNS` who oversees which territory. */
interface Organisation {
  TERRS: Territory[]
  ACCT_BY: Map<string, Store[]>
  ASSIGNS: Assignment[]
}

/** Everybody with a login, by branch of the tree. */
export interface PeopleTree {
  admins: Person[]
  /** The sales managers. */
  management: Person[]
  /** Warehouse managers and drivers. */
  warehouse: Person[]
  /** `reps`: all who run or oversee the territory. `stores`: only stores that have logins. */
  territories: { territory: Territory; reps: Person[]; stores: { store: Store; logins: Person[] }[] }[]
  /** People whose territory or store is unknown to this page. */
  rest: Person[]
}

/** Sorts people into the tree's branches. An admin or manager who runs or oversees a territory is listed there, too; everybody else only once. */
export function placePeople(people: Person[], { TERRS, ACCT_BY, ASSIGNS }: Organisation, today: string): PeopleTree {
  // The people who are in a branch of the tree already.
  const placed = new Set<Person>()
  // Answers the people for whom `belongs` is true, and who are in no branch of the tree yet. From then on, they count as placed.
  const takeUnplaced = (belongs: (person: Person) => boolean) => {
    const taken = people.filter(person => !placed.has(person) && belongs(person))
    for (const person of taken) placed.add(person)
    return taken
  }
  const admins = takeUnplaced(({ role }) => rnIsAdmin(role))
  const management = takeUnplaced(({ role }) => role === 'sales_manager')
  const warehouse = takeUnplaced(({ role }) => TREE_BRANCH.warehouse.includes(role))
  // The people who work at each store, by the store's id.
  const byStore = grouped(
    people.filter(({ role }) => TREE_BRANCH.account.includes(role)),
    ({ dealer_id }) => dealer_id,
  )
  const territories = TERRS.map(territory => {
    const reps = people.filter(person => runsOrCovers(person, territory.id, ASSIGNS, today))
    const stores = (ACCT_BY.get(territory.id) ?? [])
      .filter(({ id }) => byStore.has(id))
      .map(store => ({ store, logins: byStore.get(store.id)! }))
    for (const person of [...reps, ...stores.flatMap(({ logins }) => logins)]) placed.add(person)
    return { territory, reps, stores: stores.sort((a, b) => a.store.name.localeCompare(b.store.name)) }
  })
  return { admins, management, warehouse, territories, rest: takeUnplaced(() => true) }
}
