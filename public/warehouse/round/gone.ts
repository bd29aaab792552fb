// Deliveries that were voided since the last working day, or that the rep has taken over. A driver who has their boxes on the truck reads here what
// to do with them.
import { client } from '../../page/index.ts'

/** A delivery that was voided since the last working day, or that the rep has taken over. */
export interface GoneDelivery {
  id: string
  doc_date: string
  ship_to_name: string | null
  territory_id: string | null
  /** Whether the warehouse had pulled the boxes already. */
  is_pulled: boolean
  /** Whether the rep brings the goods himself. */
  is_carried: boolean
}

/** Reads the deliveries that were voided since the last working day, or that the rep has taken over. Null if they can't be read. */
export async function readGone(): Promise<GoneDelivery[] | null> {
  const { data } = await client.rpc('rn_deliveries_gone', {}, { get: true })
  return data as GoneDelivery[] | null
}

/** Why a delivery can't be found any more; null if that isn't known. */
export async function whyGone(id: string): Promise<string | null> {
  const gone = (await readGone())?.find(one => one.id === id)
  if (!gone) return null
  const why = gone.is_carried ? 'The rep has taken this delivery over.' : 'This delivery was voided.'
  return `${why}${gone.is_pulled ? ' Its boxes go back to the warehouse.' : ''}`
}
