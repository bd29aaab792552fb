// Forms whose controls are named after columns, and which are filled again while somebody may be typing in them.
import { inDoubt } from '../data/index.ts'
import { $ } from '../theme/index.ts'

/** A box for a tick holds a yes or a no, every other control text. */
type Value = string | boolean

/** What each control read when it was last filled. */
const stood = new Map<string, Value>()

/** For radio buttons it is the whole group. */
const control = (form: string, name: string) =>
  $<HTMLFormElement>(form).elements.namedItem(name) as unknown as { type?: string; value: string; checked: boolean }

/** A control that reads otherwise than it was filled holds somebody's work, and keeps it. */
export function fill(form: string, values: Record<string, Value>): void {
  for (const [name, value] of Object.entries(values)) {
    const box = control(form, name)
    const reads = () => (box.type === 'checkbox' ? box.checked : box.value)
    const before = stood.get(`${form} ${name}`)
    if (before !== undefined && reads() !== before) continue
    if (typeof value === 'boolean') box.checked = value
    else box.value = value
    stood.set(`${form} ${name}`, reads())
  }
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
