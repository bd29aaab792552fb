// The words for the warehouse, and for the inventory counts that the distributor has opened.
import { counted } from '../../theme/index.ts'
import { numberOf } from '../figures.ts'

/** A stock location: a warehouse or a van. */
interface Place {
  id: string
  kind: string
  name: string
  active: boolean | null
}
/** Stock at a location: how many different parts it has (`parts`), or the quantity of a single part (`on_hand`). */
interface Stock {
  location_id: string
  parts?: number | string | null
  on_hand?: number | string | null
}

export const warehouseOf = <P extends Pick<Place, 'kind' | 'active'>>(places: P[]): P | undefined =>
  places.find(({ kind, active }) => kind === 'warehouse' && active !== false)

export function warehouseLine({ id, name }: Place, stock: Stock[]): string {
  const parts = stock
    .filter(({ location_id }) => location_id === id)
    .reduce((sum, row) => sum + numberOf(row.parts ?? (numberOf(row.on_hand) > 0 ? 1 : 0)), 0)
  const stockWords = parts ? `${counted(parts, 'part')} on hand` : 'nothing counted yet'
  return `${name || 'Warehouse'} · ${stockWords}. Every load a van receives comes off it.`
}

/** Where the inventory count is open, in words, and since which month and day, as in "9/5". Null if it is open nowhere. */
export function countOpen(
  territories: { id: string; name: string }[],
  openedAt: Map<string, string>,
): { where: string; since: string } | null {
  const open = territories.filter(({ id }) => openedAt.has(id))
  if (!open.length) return null
  const firstOpened = new Date([...openedAt.values()].sort()[0]!)
  return {
    where: open.length === territories.length ? 'every territory' : open.map(({ name }) => name).join(', '),
    since: `${firstOpened.getMonth() + 1}/${firstOpened.getDate()}`,
  }
}

/**
 * The words on the button that opens the inventory count on the ticked territories, or closes it if none is ticked. `of`: how many territories there
 * are. `isOpen`: whether a count is open anywhere.
 */
export function saveWords(ticked: number, of: number, isOpen: boolean): string {
  if (!ticked) return isOpen ? 'Close the count' : 'Save'
  return `Open the count on ${ticked === of ? 'every territory' : counted(ticked, 'territory', 'territories')}`
}
