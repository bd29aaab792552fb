// Forms that open once what they are filled from was really read. A form `x` has a fieldset, a button `xSave` and a line `xMsg`.
import { isLive, NO_SIGNAL, type Reading } from '../data/index.ts'
import { $ } from '../theme/index.ts'
import { boxOf, tell } from './controls.ts'

/** Forms that wait for their settings. */
const waiting = new Set<string>()

const fieldsOf = (form: string) => $(form).querySelector('fieldset')!

/** A form that is open keeps what it shows until there is something newer: the device's copy may be older than what was saved from here. */
export const mayFill = (form: string, ...readings: Reading[]): boolean => fieldsOf(form).disabled || readings.every(isLive)

/** Filled from nothing, it would write nothing over the settings. `closed` says why this person may not write them at all. */
export function allowSave(form: string, closed: string | false, ...readings: Reading[]): void {
  const fields = fieldsOf(form)
  if (!fields.disabled) return
  const refused = readings.find(({ error }) => error && error.message !== NO_SIGNAL)?.error
  if (readings.every(isLive)) waiting.delete(form)
  else waiting.add(form)
  fields.disabled = boxOf(`${form}Save`).disabled = waiting.has(form) || !!closed
  if (closed) tell(`${form}Msg`, closed, 'busy')
  else if (refused) tell(`${form}Msg`, `Could not read the settings: ${refused.message}`)
  else tell(`${form}Msg`, waiting.has(form) ? 'No connection — these can be changed when you are back in signal.' : '', 'busy')
}

/** Reads them again as soon as something answers. */
export function whenRead(form: string, read: () => Promise<unknown>): void {
  addEventListener('rn-data-online', () => { if (waiting.has(form)) void read() })
}
