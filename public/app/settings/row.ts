// The distributor's one row of settings. Each group of its columns has a form and a Save that writes no other's.
import type { Insert } from '../../data/index.ts'
import { client, pressed, refusal, tell } from '../../page/index.ts'
import { rnIsAdmin } from '../../session/index.ts'
import { page } from '../state.ts'

type Columns = Partial<Insert<'rn_distributor_settings'>>

/** Why the forms stay closed to this login, if they do. */
export const closed = (): string | false => !rnIsAdmin(page.ME?.role) && 'A distributor admin sets these.'

/** Answers what went wrong, or null. */
export async function writeSettings(button: string, columns: Columns): Promise<string | null> {
  const row = { ...columns, distributor_id: page.ME!.distributor_id!, updated_at: new Date().toISOString() }
  return refusal(
    await pressed(button, null, () =>
      client.from('rn_distributor_settings').upsert(row, { onConflict: 'distributor_id' }).select('id'),
    ),
  )
}

/** Answers whether the columns were written; says so itself where they were not. */
export async function saveSettings(form: string, columns: Columns): Promise<boolean> {
  tell(`${form}Msg`, 'Saving…', 'busy')
  const problem = await writeSettings(`${form}Save`, columns)
  if (problem !== null) tell(`${form}Msg`, `Could not save: ${problem}`)
  return problem === null
}
