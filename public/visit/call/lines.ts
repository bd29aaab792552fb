// A call's lines as they are on file.
import { rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'

/** With the moment of the state that they belong to: a head that is read beside them may be a later one. */
export const linesOn = (visit: string) =>
  client.from('rn_visit_lines').select('*, rn_visits (updated_at)').eq('visit_id', visit).order('sort')
export const readLines = (visit: string) => rnFetchAll(() => linesOn(visit))
