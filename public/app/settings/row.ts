// Saves the distributor's settings. They are one row with several forms, and each form writes only its own columns.
import { whyNot } from '../../data/index.ts'
import type { Insert } from '../../data/index.ts'
import { saveForm, tell } from '../../page/index.ts'
import { rnIsAdmin } from '../../session/index.ts'
import { page } from '../state.ts'

/** Some columns of the distributor's settings, with their values. */
type Columns = Partial<Insert<'rn_distributor_settings'>>

/** Why this login can't change the settings; false if it can. */
export const whyClosed = (): string | false => !rnIsAdmin(page.ME?.role) && 'A distributor admin sets these.'

/** Saves a form. Answers whether that worked, and shows why not. `known`: the stored values of columns whose boxes were filled with other values. */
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
  if (problem !== null) tell(`${form}Msg`, whyNot('Could not save', problem))
  return problem === null
}
