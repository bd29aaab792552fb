// Forms whose controls are named after columns, and which are filled again while somebody may be typing in them.
import {
  inDoubt,
  possibleValues,
  saveRows,
  sayValueNow,
  tellsOutcome,
  type Insert,
  type Tables,
} from '../data/index.ts'
import { numberIn } from '../session/index.ts'
import { $ } from '../theme/index.ts'
import { client } from './client.ts'
import { boxName, isNumberBox, withButtonOff } from './controls.ts'
import { refusal } from './write-outcome.ts'

/** A checkbox holds true or false, every other control text. */
type Value = string | boolean

/** What each control held when it was last filled or saved, by form and name. */
const lastValues = new Map<string, Value>()

/** The control of this name; for radio buttons the whole group. */
const control = (form: string, name: string) => $<HTMLFormElement>(form).elements.namedItem(name) as HTMLInputElement

const valueOf = (box: HTMLInputElement): Value => (box.type === 'checkbox' ? box.checked : box.value)
function setValue(box: HTMLInputElement, value: Value): void {
  if (typeof value === 'boolean') box.checked = value
  else box.value = value
}

/** Fills these controls, except for those that somebody has changed since they were last filled. */
export function fill(form: string, values: Record<string, Value>, whenFilled?: () => void): void {
  for (const [name, value] of Object.entries(values)) fillTogether(form, { [name]: value }, whenFilled)
}

/**
 * Fills all of these controls or none, because they only make sense together. While one of them has the focus, somebody is about to type there, so
 * filling waits until they leave it.
 */
export function fillTogether(form: string, values: Record<string, Value>, whenFilled = () => {}): void {
  // `place`: the key of the control in `lastValues`. `before`: what it held when it was last filled or saved.
  const boxes = Object.entries(values).map(([name, value]) => {
    const place = `${form} ${name}`
    return { box: control(form, name), value, place, before: lastValues.get(place) }
  })
  const filledBefore = boxes.filter(({ before }) => before !== undefined)
  if (filledBefore.some(({ box, before }) => valueOf(box) !== before)) return
  const boxInUse = filledBefore.find(({ box }) => box === document.activeElement)?.box
  if (boxInUse && boxes.some(({ box, value }) => valueOf(box) !== value)) {
    // If the form was filled again or saved before the person leaves the box, these values are outdated.
    boxInUse.onblur = () => {
      boxInUse.onblur = null
      if (boxes.every(({ place, before }) => lastValues.get(place) === before)) fillTogether(form, values, whenFilled)
    }
    return
  }
  for (const { box, value, place } of boxes) {
    setValue(box, value)
    lastValues.set(place, valueOf(box))
  }
  whenFilled()
}

/** Gives up what was typed in these controls: they are about to show something else, and the next filling replaces whatever they hold. */
export function forgetTyped(form: string, names: string[]): void {
  for (const name of names) lastValues.delete(`${form} ${name}`)
}

/** Notes that these values were saved, so the next filling may replace them. What was typed after the save stays. */
export function noteSaved(form: string, written: Record<string, Value>): void {
  for (const [name, value] of Object.entries(written)) lastValues.set(`${form} ${name}`, value)
}

/** Notes that these values were sent and had no answer: whatever the controls hold now counts as changed, so the next save sends it again. */
export function noteUnanswered(form: string, sent: Record<string, Value>): void {
  for (const [name, value] of Object.entries(sent)) {
    const place = `${form} ${name}`
    lastValues.set(place, inDoubt(lastValues.get(place) ?? '', value))
  }
}

/** What these controls held when they were last filled or saved. */
export const filledWith = (form: string, names: string[]): Record<string, Value> =>
  Object.fromEntries(names.map(name => [name, lastValues.get(`${form} ${name}`) ?? '']))

/** What people call a column: the label of its control. */
export function labelOf(form: string, column: string): string {
  const box = $<HTMLFormElement>(form).elements.namedItem(column) as HTMLInputElement | null
  return (box && boxName(box)) || column.replaceAll('_', ' ')
}

interface FormSave<Name extends keyof Tables> {
  table: Name
  /** Finds the row in the table. If there is none, one is made. */
  key: Partial<Insert<Name>>
  /** What the controls hold now, by their names. */
  typed: Record<string, Value>
  /** Turns what the controls hold into columns. It is called for what is typed now, and for what the form was filled with. */
  columnsOf: (typed: Record<string, Value>) => Partial<Insert<Name>>
  /** The columns whose value on file differs from what the form was filled with. Null: nobody knows. Undefined: none differs, or there is no row. */
  known?: Partial<Insert<Name>> | null
  /** Whether the table needs no row for what is typed, such as an empty text. If there is a row, it is deleted. */
  needsNoRow?: (typed: Record<string, Value>) => boolean
}

/** Saves what was changed on a form, with its button `<form>Save` disabled meanwhile. Answers why that failed, or null. */
export async function saveForm<Name extends keyof Tables>(
  form: string,
  { table, key, typed, columnsOf, known, needsNoRow }: FormSave<Name>,
): Promise<string | null> {
  // What the controls held when the form was last filled or saved.
  const filled = Object.fromEntries(
    Object.entries(filledWith(form, Object.keys(typed))).map(([name, value]) => [
      name,
      possibleValues(value)[0] as Value,
    ]),
  )
  const row = {
    key,
    now: needsNoRow?.(typed) ? null : columnsOf(typed),
    known: known === null ? {} : !known && needsNoRow?.(filled) ? null : { ...columnsOf(filled), ...known },
    rest: {},
  }
  const answer = await withButtonOff(`${form}Save`, null, () =>
    saveRows(client, table, [row], (column, stands) => sayValueNow(labelOf(form, column), stands)),
  )
  if (!tellsOutcome(answer)) noteUnanswered(form, typed)
  else if (!answer.error) noteSaved(form, typed)
  return refusal(answer, 0)
}

/** Whether any form on the page holds something unsaved. */
export const isAnyTyped = (): boolean =>
  [...lastValues].some(([place, value]) => {
    const [form, name] = place.split(' ') as [string, string]
    // The card that refuses access (`noAccess`) has replaced the page's content, and the form with it.
    if (!document.getElementById(form)) return false
    const box = control(form, name)
    return value !== (typeof value === 'boolean' ? box.checked : box.value)
  })

/** The texts in these controls, by their names. */
export const readForm = (form: string, names: string[]): Record<string, string> =>
  Object.fromEntries(names.map(name => [name, control(form, name).value]))

/** Every checkbox of a form, by its name. */
export function ticksOf(form: string): Record<string, boolean> {
  const boxes = [...$(form).querySelectorAll<HTMLInputElement>('[type=checkbox][name]')]
  return Object.fromEntries(boxes.map(box => [box.name, box.checked]))
}

export function onSubmit(form: string, act: () => Promise<unknown>): void {
  $(form).addEventListener('submit', event => {
    event.preventDefault()
    void act()
  })
}

/** Which of the controls with these names hold something unsaved. */
export const changedNames = (form: string, names: string[]): string[] =>
  names.filter(name => valueOf(control(form, name)) !== (lastValues.get(`${form} ${name}`) ?? ''))

/** What is typed in a control and not saved. */
export interface UnsavedBox {
  name: string
  /** What the control was filled with. */
  before: Value
  now: Value
}

/** What is typed in the controls with these names and not saved. */
export const unsavedBoxes = (form: string, names: string[]): UnsavedBox[] =>
  changedNames(form, names).map(name => ({
    name,
    before: lastValues.get(`${form} ${name}`) ?? '',
    now: valueOf(control(form, name)),
  }))

/** What a save makes of a control's value: “12.50” is the number 12.5, and blanks around a text are left out. */
const savedAs = (box: HTMLInputElement, value: Value) =>
  typeof value === 'boolean' ? value : ((isNumberBox(box) ? numberIn(value) : null) ?? value.trim())

/**
 * Puts back what was typed in a form before its page was loaded again. The form has to be filled with what is on file. If that has changed since, the
 * next save says so, as if the page had never been away. Answers the labels of controls that are locked now: these stay as they are.
 */
export function typeAgain(form: string, boxes: UnsavedBox[]): string[] {
  const typedSince = changedNames(
    form,
    boxes.map(({ name }) => name),
  )
  // What is on file by now isn't put back: the page may have gone before it heard that it was saved.
  const isOnFile = (box: HTMLInputElement, now: Value) => savedAs(box, valueOf(box)) === savedAs(box, now)
  const missing = boxes.filter(({ name, now }) => !typedSince.includes(name) && !isOnFile(control(form, name), now))
  // A group of radio buttons is no element, and has no `closest`.
  const isLocked = ({ name }: UnsavedBox) =>
    'closest' in control(form, name) && !!control(form, name).closest('[inert]')
  for (const { name, before, now } of missing.filter(box => !isLocked(box))) {
    const place = `${form} ${name}`
    const known = possibleValues(before) as Value[]
    if (!known.includes(lastValues.get(place)!)) lastValues.set(place, known[0]!)
    setValue(control(form, name), now)
  }
  return missing.filter(isLocked).map(({ name }) => labelOf(form, name))
}
