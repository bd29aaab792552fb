// The distributor as its paper shows it, with its rules beside it.
import type { Row } from '../data/index.ts'
import { client } from './client.ts'

export type Distributor = Partial<Row<'rn_distributor_settings'>> & { name?: string | null; isUnread?: boolean }

/** One spelling for every page: only so does the device's copy answer without signal. */
export async function readLetterhead(distributor: string): Promise<{ dist: Distributor; error: string | null }> {
  const [name, settings] = await Promise.all([
    client.from('distributors').select('name').eq('id', distributor).maybeSingle(),
    client.from('rn_distributor_settings').select('*').eq('distributor_id', distributor).maybeSingle(),
  ])
  const error = (name.error ?? settings.error)?.message ?? null
  return { dist: { ...name.data, ...settings.data, isUnread: !!error }, error }
}
