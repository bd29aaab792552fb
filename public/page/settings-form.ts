// Settings forms, in which nobody can type before their settings were really read. A form `x` has a fieldset, a button `xSave` and a message line
// `xMsg`.
import { isLive, NO_SIGNAL, type ReadResult } from '../data/index.ts'
import { $ } from '../theme/index.ts'
import { boxOf, tell } from './controls.ts'

/** Forms that wait for their settings. */
const waiting = new Set<string>()

const fieldsOf = (form: string) => $(form).querySelector('fieldset')!

/**
 * Whether a form may be filled from these readings. Once people can type in the form, it takes no copies from the device, which may be older than the
 * last save.
 */
export const mayFill = (form: string, ...readings: ReadResult[]): boolean =>
  fieldsOf(form).disabled || readings.every(isLive)

/**
 * Lets people type in a form once the backend itself has answered all readings: before that, saving its empty boxes would clear the settings.
 * `whyClosed`: why this person may never change them. Answers whether the form has been opened by this call.
 */
export function unlockForm(form: string, whyClosed: string | false, ...readings: ReadResult[]): boolean {
  const fieldset = fieldsOf(form)
  if (!fieldset.disabled) return false
  const refused = readings.find(({ error }) => error && error.message !== NO_SIGNAL)?.error
  if (readings.every(isLive)) waiting.delete(form)
  else waiting.add(form)
  fieldset.disabled = boxOf(`${form}Save`).disabled = waiting.has(form) || !!whyClosed
  const waitingWords = 'No connection — these can be changed when you are back in signal.'
  if (whyClosed) tell(`${form}Msg`, whyClosed, 'busy')
  else if (refused) tell(`${form}Msg`, `Could not read the settings: ${refused.message}`)
  else tell(`${form}Msg`, waiting.has(form) ? waitingWords : '', 'busy')
  return !fieldset.disabled
}

/** Reads the settings of a form that still waits for them, when the signal is back or some time after a refusal. */
export function readAgainLater(form: string, read: () => Promise<unknown>): void {
  addEventListener('rn-data-again', () => {
    if (waiting.has(form)) void read()
  })
}
