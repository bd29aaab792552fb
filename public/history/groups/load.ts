import { rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { page } from '../state.ts'

/** The distributor's groups, by name. Those that can't be read are missing, and the report goes on without them. */
export async function loadGroups(): Promise<void> {
  const { data } = await rnFetchAll(() =>
    client.from('rn_report_groups').select().eq('distributor_id', page.ME!.distributor_id!),
  )
  page.GROUPS = data.sort((a, b) => a.name.localeCompare(b.name))
}
