// Where a machine may come from: the van of the store's territory, the warehouse, or no stock at all.
import { client } from '../../page/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import { page } from '../state.ts'
import { equipment } from './state.ts'
import { placeName } from './words.ts'

const readLocations = () =>
  client
    .from('rn_stock_locations')
    .select('id, territory_id, kind, name, active')
    .eq('distributor_id', page.ME?.distributor_id ?? '')
    .eq('active', true)

/** A place with stock: the van of a territory, or the warehouse. */
type Location = NonNullable<Awaited<ReturnType<typeof readLocations>>['data']>[number]

/** The request that reads the stock locations, under way or answered; undefined before the first one, and after a failure. */
let locationsRead: Promise<{ data: Location[] | null }> | undefined

/** The distributor's active stock locations, read only once. After a failure the next call reads again. */
async function equipLocations(): Promise<Location[]> {
  const { data } = await (locationsRead ??= Promise.resolve(readLocations()))
  if (!data) locationsRead = undefined
  return data ?? []
}

/** Choices that stand for no stock location. `NONE`: the machine was at the store already. `OWNED`: the store has bought it. */
const NONE = 'none'
const OWNED = 'owned'

/** The places from which a machine may come, as choices. `owned`: whether to offer, too, that the store has bought the machine. */
function choicesOf(all: Location[], owned: boolean): [id: string, words: string][] {
  const van = all.find(({ kind, territory_id }) => kind === 'territory' && territory_id === page.CURRENT?.territory_id)
  const warehouse = all.find(({ kind }) => kind === 'warehouse')
  return [
    ...[van, warehouse].flatMap(place =>
      place ? [[place.id, `off the ${placeName(place)}`] as [string, string]] : [],
    ),
    [NONE, 'not from stock — already out there'],
    ...(owned ? [[OWNED, "the shop's own — bought, not on loan"] as [string, string]] : []),
  ]
}

/** Fills a list of the places from which a machine may come. */
export async function offerPlaces(id: string, { owned = false } = {}): Promise<void> {
  const all = await equipLocations()
  const select = document.getElementById(id) as HTMLSelectElement | null
  if (!select || select.options.length) return
  const choices = choicesOf(all, owned)
  draw(select, html`${choices.map(([value, words]) => html`<option value="${value}">${words}</option>`)}`)
  if (choices.some(([value]) => value === equipment.EQUIP_FROM_LAST)) select.value = equipment.EQUIP_FROM_LAST
}

/** Where a new machine comes from. */
interface Origin {
  /** The location whose stock a machine leaves; null if it comes from no stock. */
  fromId: string | null
  /** Whether the store has bought the machine, so that it isn't lent. */
  isOwned: boolean
}

/** What is chosen in a list of places. While the list is still empty, a machine comes from no stock. */
export function originIn(id: string): Origin {
  const { value } = $<HTMLSelectElement>(id)
  return { fromId: [NONE, OWNED, ''].includes(value) ? null : value, isOwned: value === OWNED }
}

/** Notes which place was chosen, to propose it for the next machine. */
export const rememberPlace = ({ target }: Event): void => {
  equipment.EQUIP_FROM_LAST = (target as HTMLSelectElement).value
}

/** Forgets that a store has bought its machines, because another store opens: a machine that is lent there would count as that store's own. */
export function forgetOwned(): void {
  if (equipment.EQUIP_FROM_LAST === OWNED) equipment.EQUIP_FROM_LAST = ''
}
