// The distributor as its paper shows it, with the rules that this page keeps.
import { client, newest } from '../page/index.ts'
import { rnSetWeekEnd } from '../session/index.ts'
import { changed, page } from './state.ts'

/** What could not be read keeps its last state, and is read again when something answers. */
export const readLetterhead = newest(async (distributor: string) => Promise.all([
  client.from('distributors').select('name').eq('id', distributor).maybeSingle(),
  client.from('rn_distributor_settings').select('*').eq('distributor_id', distributor).maybeSingle(),
]), async ([name, settings]) => {
  page.DIST = { ...page.DIST, ...name.data, ...settings.data }
  rnSetWeekEnd(page.DIST.week_ends_on)
  await changed('paper')
  return !name.error && !settings.error
})
