// The dialog for how often a store is called, opened from any of its cards. From a planned call's card, the new frequency begins with that call. People
// who can't drag a card, and have opened the dialog by a key, also put the store on a day here, or take its call off.
import { whyNot } from '../../data/index.ts'
import { boxOf, enterPresses, rememberFocus, tell, withDialogOff } from '../../page/index.ts'
import { closeModal, FREQ_STEPS, numberIn, openModal, rnToday } from '../../session/index.ts'
import { $, counted, draw, html, rnBackLayerLeft } from '../../theme/index.ts'
import { CHANGED_WORDS, inTurn } from '../change.ts'
import { drop, skipCall } from '../drag/drop.ts'
import { routeOf } from '../grid/route.ts'
import { loadAll } from '../load.ts'
import { mayPlan, say } from '../message.ts'
import { isAnchored } from '../series/dates.ts'
import type { Call } from '../series/plan-changes.ts'
import { accountWith, frequencyOf, nameOf, page } from '../state.ts'
import { shownDays } from '../view/days.ts'
import { dated, shortDay } from '../words.ts'
import { writeFrequency } from './write.ts'

/** The id of the store whose frequency the dialog changes, and the planned call on whose card the dialog was opened. */
let FREQ_FOR: { account: string; call?: Call } | null = null
/** Whether a save seems to have failed. It may have worked, with only its answer lost, so the plan is read again when the dialog is closed. */
let mayBeSaved = false

/** Says from which day a new frequency would count. */
function repeatWords(account: string, call?: Call): string {
  if (call) return `A new cadence runs from ${dated(call.planned_on)}; calls you moved by hand stay put.`
  const series = page.SETTINGS.get(account)
  return series && isAnchored(series)
    ? 'A new cadence runs from its day on the calendar.'
    : 'It repeats once the account is on the calendar.'
}

/** Lists the days to which the card could be dragged. */
function listDays(call?: Call): void {
  const now = call?.planned_on ?? rnToday()
  draw(
    $('freqDay'),
    html`${shownDays(page).map(day => html`<option value="${day}"${day === now && html` selected`}>${dated(day)}</option>`)}`,
  )
  $('freqOff').hidden = !call
}

function openFreq(account: string, id?: string, isByKey = false): void {
  if (!mayPlan()) return
  const call = page.CALLS.find(one => one.id === id)
  /** How many weeks apart the store is called; 0 if it has no frequency. */
  const weeks = frequencyOf(account)
  FREQ_FOR = { account, call }
  mayBeSaved = false
  $('freqTitle').textContent = `How often — ${nameOf(account)}`
  $('freqNow').textContent =
    `${weeks ? `Every ${counted(weeks, 'week')} now.` : 'No frequency now.'} ${repeatWords(account, call)}`
  draw(
    $('freqSteps'),
    html`${FREQ_STEPS.map(
      step => html`
    <button type="button" class="btn" data-weeks="${step}" aria-pressed="${step === weeks}">${step === 1 ? 'Weekly' : `${step} wks`}</button>`,
    )}`,
  )
  boxOf('freqWeeks').value = weeks && !FREQ_STEPS.includes(weeks) ? String(weeks) : ''
  $<HTMLButtonElement>('freqNone').disabled = !weeks
  $('freqPlace').hidden = !isByKey
  if (isByKey) listDays(call)
  tell('freqMsg', '')
  openModal(
    'mFreq',
    $('freqSteps').querySelector<HTMLElement>('[aria-pressed=true]') ?? $('freqSteps').querySelector('button')!,
  )
}

function closeFreq(): void {
  FREQ_FOR = null
  closeModal('mFreq')
}

/** Does what dragging the card to the chosen day would do, or back to the list of stores if `day` is null. */
async function place(day: string | null): Promise<void> {
  if (!FREQ_FOR) return
  const { account, call } = FREQ_FOR
  closeFreq()
  const { activeElement: pressed } = document
  const restoreFocus = rememberFocus(pressed, pressed?.closest('.call'))
  // The next question may only open once this dialog's entry in the browser's history is gone.
  await rnBackLayerLeft()
  if (day === null) await skipCall(call!.id)
  else if (day !== call?.planned_on) await drop(call ? { call: call.id } : { account }, day, routeOf(day).length)
  restoreFocus()
}

/** The message after a save. `weeks` is null if the frequency was taken away. */
function savedWords(name: string, weeks: number | null, call?: Call): string {
  const day = call && shortDay(call.planned_on)
  if (weeks) return `${name} is every ${counted(weeks, 'week')}${call ? ` from ${day}` : ''}.`
  return `${name} has no frequency now${call ? ` — ${day} stays as a one-off` : ''}.`
}

/** Saves the frequency that was chosen; null takes it away. */
async function setFrequency(weeks: number | null): Promise<void> {
  if (!FREQ_FOR) return
  const { account: id, call } = FREQ_FOR
  const account = accountWith(id)
  if (!account) return closeFreq()
  tell('freqMsg', '')
  const why = await withDialogOff('mFreq', () => inTurn(() => writeFrequency(id, weeks, call)))
  if (why === CHANGED_WORDS) {
    closeFreq()
    await inTurn(loadAll)
    return say(why, 'bad')
  }
  if (why) {
    mayBeSaved = true
    return tell('freqMsg', whyNot('Not saved', why))
  }
  closeFreq()
  await inTurn(loadAll)
  say(savedWords(account.name, weeks, call))
}

function setTypedWeeks(): void {
  const weeks = Math.trunc(numberIn(boxOf('freqWeeks').value) ?? NaN)
  if (weeks >= 1 && weeks <= 52) void setFrequency(weeks)
  else tell('freqMsg', 'A number of weeks from 1 to 52.')
}

export function wireFrequency(): void {
  $('plan').addEventListener('click', ({ target, detail }) => {
    const chip = (target as Element).closest<HTMLElement>('.freq')
    // A click from the keyboard has a `detail` of 0.
    if (chip) openFreq(chip.dataset.account!, chip.dataset.call, !detail)
  })
  $('freqPut').addEventListener('click', () => void place($<HTMLSelectElement>('freqDay').value))
  $('freqOff').addEventListener('click', () => void place(null))
  $('freqSteps').addEventListener('click', ({ target }) => {
    const step = (target as Element).closest<HTMLElement>('[data-weeks]')
    if (step) void setFrequency(Number(step.dataset.weeks))
  })
  $('freqSet').addEventListener('click', setTypedWeeks)
  enterPresses('freqWeeks', 'freqSet')
  $('freqNone').addEventListener('click', () => void setFrequency(null))
  $('freqCancel').addEventListener('click', () => {
    closeFreq()
    if (mayBeSaved) void inTurn(loadAll)
  })
}
