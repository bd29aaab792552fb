// Reads the distributor's name and settings: what documents show of the distributor, and the rules that it has set.
import type { Row } from '../data/index.ts'
import { client } from './client.ts'

/** The distributor's settings and name. `isUnread`: some of them could not be read. */
export type Distributor = Partial<Row<'rn_distributor_settings'>> & { name?: string | null; isUnread?: boolean }

/** Every page reads the distributor through this function: without signal the device's copy is found only by the very same request. */
export async function readLetterhead(distributor: string): Promise<{ dist: Distributor; error: string | null }> {
  const [name, settings] = await Promise.all([
    client.from('distributors').select('name').eq('id', distributor).maybeSingle(),
    client.from('rn_distributor_settings').select('*').eq('distributor_id', distributor).maybeSingle(),
  ])
  const error = (name.error ?? settings.error)?.message ?? null
  return { dist: { ...name.data, ...settings.data, isUnread: !!error }, error }
}
