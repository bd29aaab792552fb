// The distributor's one row of settings. Each group of its columns has a form and a Save that writes no other's.
import type { Insert } from '../../data/index.ts'
import { saveForm, tell } from '../../page/index.ts'
import { rnIsAdmin } from '../../session/index.ts'
import { page } from '../state.ts'

type Columns = Partial<Insert<'rn_distributor_settings'>>

/** Why the forms stay closed to this login, if they do. */
export const closed = (): string | false => !rnIsAdmin(page.ME?.role) && 'A distributor admin sets these.'

/** Answers whether what is typed stands on file; says so itself where it doesn't. `known`: what does otherwise than the form was filled. */
export async function saveSettings<Typed extends Record<string, string | boolean>>(
  form: string,
  typed: Typed,
  columnsOf: (typed: Typed) => Columns,
  known?: Columns,
): Promise<boolean> {
  tell(`${form}Msg`, 'Saving…', 'busy')
  const problem = await saveForm(form, {
    table: 'rn_distributor_settings',
    key: { distributor_id: page.ME!.distributor_id! },
    typed,
    columnsOf: given => columnsOf(given as Typed),
    known,
  })
  if (problem !== null) tell(`${form}Msg`, `Could not save: ${problem}`)
  return problem === null
}
