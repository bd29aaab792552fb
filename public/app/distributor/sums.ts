// Adds up the database's counts by territory, and puts them into words for the tiles of the distributor's Home.
import { money } from '../../session/index.ts'
import { counted, type Markup } from '../../theme/index.ts'
import {
  highlighted,
  numberOf,
  onHandWords,
  openCallsWords,
  paidOutWords,
  plannedWords,
  toDeliverWords,
  unsignedWords,
} from '../figures.ts'

/** A number as the database answers it: large ones come as text. */
type Figure = number | string | null

/** What `rn_home_rollup` answers; its figures may come as text. */
export interface Rollup {
  /** What the bank pays out this week. */
  spiff_paid: Figure
  /** How many calls each store has (`n`), and how many of them are open. */
  visits: { account_id: string; n: Figure; open: Figure }[]
  /** How many documents (`n`) of each status a store has. */
  invoices: { account_id: string; status: string; n: Figure }[]
  /** Calls whose goods were billed twice, each with the documents (`docs`) that bill them. */
  twice: { account_id: string; docs: { id: string; kind: string; document_no: string | null }[] }[]
  /** How many machines each store has on loan, what these cost, and how many it has returned. */
  equipment: { territory_id: string | null; account_id: string; machines: Figure; cost: Figure; returned: Figure }[]
  /** The stock locations: the vans and the warehouse. */
  locs: { id: string; territory_id: string | null; kind: string; name: string; active: boolean }[]
  /** How many different parts are in stock at each location. */
  hand: { location_id: string; parts: Figure }[]
  /** Calls on the calendar: how many are planned, how many were made (`called`), and how many of the planned ones are overdue. */
  calls: { territory_id: string; planned: Figure; called: Figure; overdue: Figure }[]
}

/** The statuses of documents that have a column of their own. `ordered`: sent to the warehouse, for delivery. */
export const STATUSES = ['draft', 'ordered', 'issued', 'signed', 'void'] as const

/** The figures that are shown for one territory, all still 0. */
const noFigures = () => ({
  /** How many calls there are, and how many of them are open. */
  visits: 0,
  open: 0,
  /** The number of documents, by status. `other`: those with a status that is not named here. */
  inv: { draft: 0, ordered: 0, issued: 0, signed: 0, void: 0, other: 0, all: 0 },
  /** The number of machines on loan, what they cost together, and how many others were returned. */
  machines: 0,
  cost: 0,
  returned: 0,
  /** The number of stock locations, and of different parts there. */
  locs: 0,
  parts: 0,
  /** Calls on the calendar: planned ones, those that were made (`called`), and how many of the planned ones are overdue. */
  planned: 0,
  called: 0,
  overdue: 0,
})
/** The figures that are shown for one territory. */
export type TerritoryFigures = ReturnType<typeof noFigures>

/** The figures of each territory in `territories`, by its id. Those of others are dropped. `accountsBy`: the stores, by the id of their territory. */
export function rollUp(
  answer: Rollup,
  territories: { id: string }[],
  accountsBy: Map<string, { id: string }[]>,
): Map<string, TerritoryFigures> {
  const byTerritory = new Map(territories.map(({ id }) => [id, noFigures()]))
  // The territory of each store, by the store's id.
  const territoryOf = new Map(
    [...accountsBy].flatMap(([territory, accounts]) => accounts.map(({ id }) => [id, territory] as const)),
  )
  const territoryOfLocation = new Map(answer.locs.map(({ id, territory_id }) => [id, territory_id]))
  // The record to add a territory's figures to. Those of an unknown territory go into a new record, which is thrown away.
  const figuresAt = (territory: string | null | undefined) => byTerritory.get(territory ?? '') ?? noFigures()

  for (const { account_id, n, open } of answer.visits) {
    const sum = figuresAt(territoryOf.get(account_id))
    sum.visits += numberOf(n)
    sum.open += numberOf(open)
  }
  for (const { account_id, status, n } of answer.invoices) {
    const { inv } = figuresAt(territoryOf.get(account_id))
    inv.all += numberOf(n)
    inv[STATUSES.find(known => known === status) ?? 'other'] += numberOf(n)
  }
  for (const { territory_id, account_id, machines, cost, returned } of answer.equipment) {
    const sum = figuresAt(territory_id ?? territoryOf.get(account_id))
    sum.machines += numberOf(machines)
    sum.cost += numberOf(cost)
    sum.returned += numberOf(returned)
  }
  for (const { territory_id } of answer.locs) figuresAt(territory_id).locs += 1
  for (const { location_id, parts } of answer.hand)
    figuresAt(territoryOfLocation.get(location_id)).parts += numberOf(parts)
  for (const call of answer.calls) {
    const sum = figuresAt(call.territory_id)
    for (const figure of ['planned', 'called', 'overdue'] as const) sum[figure] += numberOf(call[figure])
  }
  return byTerritory
}

/** The figures of the distributor that go by the week. */
export interface OrgWeek {
  /** The ids of the territories that have turned in the week that the Check-in page opens on. */
  turnedIn: string[]
  /** The sum that the bank pays out for the week that the Incentives page opens on. */
  paid: number
}

/** The figures that the tiles of the distributor's Home show. */
export interface GridFigures {
  /** How many territories there are. */
  territories: number
  /** In how many of the distributor's territories this login may read figures. */
  reached: number
  /** How many stores there are, without retired ones; null when they could not be read. */
  accounts: number | null
  /** How many people have a login. */
  people: number
  /** How many requests wait for a decision; null until they were counted. */
  waiting: number | null
  /** The figures of each territory, by its id; null until they were read. */
  rollup: Map<string, TerritoryFigures> | null
  /** How many calls were billed twice. */
  twice: number
  /** How many check-in sheets are turned in, and the sum that the bank pays out, each for the week that its page opens on; null until read. */
  week: { turnedIn: number; paid: number } | null
}

/** The words on the distributor's tiles, by the tile's key. Tiles whose figures are not known yet are left out. */
export function gridWords({
  territories,
  reached,
  accounts,
  people,
  waiting,
  rollup,
  twice,
  week,
}: GridFigures): Record<string, Markup | string> {
  // One figure, added up over all territories.
  const sum = (figure: (of: TerritoryFigures) => number) =>
    [...(rollup?.values() ?? [])].reduce((total, of) => total + figure(of), 0)
  // How many machines are on loan.
  const machines = sum(of => of.machines)
  const openCalls = sum(of => of.open)
  return {
    ...(waiting !== null && { orgreq: waiting ? highlighted(waiting, 'waiting') : 'nothing waiting' }),
    ...(territories && { orgterr: counted(territories, 'territory', 'territories') }),
    ...(accounts !== null && { orgaccts: accounts ? counted(accounts, 'account') : 'none yet' }),
    ...(people && { orgusers: counted(people, 'person', 'people') }),
    orgsettings: 'distributor-wide',
    ...(rollup && {
      orginv: onHandWords(sum(of => of.parts)),
      orgvisits: openCalls ? openCallsWords(openCalls, 0) : 'none in progress',
      orginvoice: twice
        ? highlighted(twice, 'billed twice')
        : unsignedWords(sum(({ inv }) => inv.draft + inv.ordered + inv.issued)),
      orgequip: machines ? `${machines} out · ${money(sum(of => of.cost))}` : 'none out',
      orgcal: plannedWords(
        sum(of => of.planned),
        sum(of => of.overdue),
      ),
      orgwh: toDeliverWords(sum(({ inv }) => inv.ordered)),
      orgdash: 'compare',
    }),
    ...(week && {
      orgcheckin: week.turnedIn ? `${week.turnedIn} of ${reached} turned in` : 'none turned in yet',
      orgspiff: paidOutWords(week.paid),
    }),
  }
}
