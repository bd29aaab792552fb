// Forms whose controls are named after columns, and which are filled again while somebody may be typing in them.
import { inDoubt, isHeard, possible, saveRows, standsNow, type Insert, type Tables } from '../data/index.ts'
import { $ } from '../theme/index.ts'
import { client } from './client.ts'
import { pressed } from './controls.ts'
import { refusal } from './written.ts'

/** A box for a tick holds a yes or a no, every other control text. */
type Value = string | boolean

/** What each control read when it was last filled. */
const stood = new Map<string, Value>()

/** For radio buttons it is the whole group. */
const control = (form: string, name: string) => $<HTMLFormElement>(form).elements.namedItem(name) as HTMLInputElement

const reads = (box: HTMLInputElement): Value => (box.type === 'checkbox' ? box.checked : box.value)

/** A control that reads otherwise than it was filled holds somebody's work, and keeps it. */
export function fill(form: string, values: Record<string, Value>, whenFilled?: () => void): void {
  for (const [name, value] of Object.entries(values)) fillAsOne(form, { [name]: value }, whenFilled)
}

/** Fills all of these controls or none: together they say one thing. Whoever is in one is about to type there, so it waits until they have left. */
export function fillAsOne(form: string, values: Record<string, Value>, whenFilled = () => {}): void {
  const boxes = Object.entries(values).map(([name, value]) => {
    const place = `${form} ${name}`
    return { box: control(form, name), value, place, before: stood.get(place) }
  })
  const filled = boxes.filter(({ before }) => before !== undefined)
  if (filled.some(({ box, before }) => reads(box) !== before)) return
  const inUse = filled.find(({ box }) => box === document.activeElement)?.box
  if (inUse && boxes.some(({ box, value }) => reads(box) !== value)) {
    // What was read later takes the place of this, and so does what was written meanwhile.
    inUse.onblur = () => {
      inUse.onblur = null
      if (boxes.every(({ place, before }) => stood.get(place) === before)) fillAsOne(form, values, whenFilled)
    }
    return
  }
  for (const { box, value, place } of boxes) {
    if (typeof value === 'boolean') box.checked = value
    else box.value = value
    stood.set(place, reads(box))
  }
  whenFilled()
}

/** Something else takes these controls: whatever they read gives way to what they are filled with next. */
export function forget(form: string, names: string[]): void {
  for (const name of names) stood.delete(`${form} ${name}`)
}

/** This was written, so the next reading may replace it. What was typed meanwhile it may not. */
export function settle(form: string, written: Record<string, Value>): void {
  for (const [name, value] of Object.entries(written)) stood.set(`${form} ${name}`, value)
}

/** This was sent, and nothing says whether it landed: whatever these controls read next counts as changed. */
export function doubt(form: string, sent: Record<string, Value>): void {
  for (const [name, value] of Object.entries(sent)) {
    const place = `${form} ${name}`
    stood.set(place, inDoubt(stood.get(place) ?? '', value))
  }
}

/** What these controls read when they were last filled or written. */
export const filledWith = (form: string, names: string[]): Record<string, Value> =>
  Object.fromEntries(names.map(name => [name, stood.get(`${form} ${name}`) ?? '']))

/** A column as its control is called. */
export function called(form: string, column: string): string {
  const box = $<HTMLFormElement>(form).elements.namedItem(column) as HTMLInputElement | null
  const label = box?.labels?.[0]
  return (
    box?.ariaLabel ||
    label?.firstChild?.textContent?.trim() ||
    label?.textContent?.trim() ||
    column.replaceAll('_', ' ')
  )
}

interface Saved<Name extends keyof Tables> {
  table: Name
  /** What finds its row on file; where there is none, one is made. */
  key: Partial<Insert<Name>>
  typed: Record<string, Value>
  /** The columns for what is typed, and for what the form was filled with. */
  columnsOf: (typed: Record<string, Value>) => Partial<Insert<Name>>
  /** What is on file otherwise than the form was filled, where there is a row; null where nobody knows. */
  known?: Partial<Insert<Name>> | null
  /** Whether a form that reads like this has no row. */
  isBare?: (typed: Record<string, Value>) => boolean
}

/** Writes what was changed on a form, with its button `<form>Save` out of reach. Answers why it did not, or null. */
export async function saveForm<Name extends keyof Tables>(
  form: string,
  { table, key, typed, columnsOf, known, isBare }: Saved<Name>,
): Promise<string | null> {
  const filled = Object.fromEntries(
    Object.entries(filledWith(form, Object.keys(typed))).map(([name, value]) => [name, possible(value)[0] as Value]),
  )
  const row = {
    key,
    now: isBare?.(typed) ? null : columnsOf(typed),
    known: known === null ? {} : !known && isBare?.(filled) ? null : { ...columnsOf(filled), ...known },
    rest: {},
  }
  const answer = await pressed(`${form}Save`, null, () =>
    saveRows(client, table, [row], (column, stands) => standsNow(called(form, column), stands)),
  )
  if (!isHeard(answer)) doubt(form, typed)
  else if (!answer.error) settle(form, typed)
  return refusal(answer, 0)
}

/** Whether any form on the page holds something that is not written. */
export const isAnyTyped = (): boolean =>
  [...stood].some(([place, value]) => {
    const [form, name] = place.split(' ') as [string, string]
    // Who has no access here has no forms either.
    if (!document.getElementById(form)) return false
    const box = control(form, name)
    return value !== (typeof value === 'boolean' ? box.checked : box.value)
  })

export const readForm = (form: string, names: string[]): Record<string, string> =>
  Object.fromEntries(names.map(name => [name, control(form, name).value]))

/** Every tick of a form, by its name. */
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

/** Those of these controls that hold something which is not written. */
export const unsettled = (form: string, names: string[]): string[] =>
  Object.entries(readForm(form, names))
    .filter(([name, value]) => value !== (stood.get(`${form} ${name}`) ?? ''))
    .map(([name]) => name)
