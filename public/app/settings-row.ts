// The distributor's one row of settings. Each group of its columns has a form and a Save of its own, which writes no other's.
import { RN_DATA, type Insert } from '../data/index.ts'
import { rnIsAdmin } from '../session/index.ts'
import { $ } from '../theme/index.ts'
import { tell } from './controls.ts'
import { pressed } from './pressed.ts'
import { client, page } from './state.ts'
import { refusal } from '../page/written.ts'

type Columns = Partial<Insert<'rn_distributor_settings'>>

/** What a form is filled from. */
interface Reading { error: { message: string } | null, statusText: string }

/** Forms that wait for their settings to be read. */
const waiting = new Set<string>()

const isLive = ({ error, statusText }: Reading): boolean => !error && statusText !== 'cached'

/** A form that is open keeps what it shows until there is something newer: the device's copy may be older than what was saved from here. */
export const mayFill = (form: string, ...readings: Reading[]): boolean => $(form).querySelector('fieldset')!.disabled || readings.every(isLive)

/** A form that was filled from nothing would write nothing over the distributor's settings: it opens once they were really read. */
export function allowSave(form: string, ...readings: Reading[]): void {
  const fields = $(form).querySelector('fieldset')!
  if (!fields.disabled) return
  const failed = !RN_DATA.wasOffline && readings.find(({ error }) => error)?.error
  if (readings.every(isLive)) waiting.delete(form)
  else waiting.add(form)
  const mayWrite = rnIsAdmin(page.ME?.role)
  fields.disabled = $<HTMLButtonElement>(`${form}Save`).disabled = waiting.has(form) || !mayWrite
  if (!mayWrite) tell(`${form}Msg`, 'A distributor admin sets these.', 'busy')
  else if (failed) tell(`${form}Msg`, `Could not read the settings: ${failed.message}`)
  else tell(`${form}Msg`, waiting.has(form) ? 'No connection — these can be changed when you are back in signal.' : '', 'busy')
}

/** Reads them again as soon as something answers. */
export function whenBack(form: string, read: () => Promise<unknown>): void {
  addEventListener('rn-data-online', () => { if (waiting.has(form)) void read() })
}

/** Answers whether the columns were written; says so itself where they were not. */
export async function saveSettings(form: string, columns: Columns): Promise<boolean> {
  tell(`${form}Msg`, 'Saving…', 'busy')
  const problem = refusal(await pressed(`${form}Save`, null, () => client.from('rn_distributor_settings').upsert({
    ...columns, distributor_id: page.ME!.distributor_id!, updated_at: new Date().toISOString(),
  }, { onConflict: 'distributor_id' }).select('id')))
  if (problem !== null) tell(`${form}Msg`, `Could not save: ${problem}`)
  return problem === null
}
