// Forms whose controls are named after columns, and which are filled again while somebody may be typing in them.
import { $ } from '../theme/index.ts'

/** What each control read when it was last filled. */
const stood = new Map<string, string>()

/** For radio buttons it is the whole group. */
const control = (form: string, name: string) => $<HTMLFormElement>(form).elements.namedItem(name) as unknown as { value: string }

/** A control that reads otherwise than it was filled holds somebody's work, and keeps it. */
export function fill(form: string, values: Record<string, string>): void {
  for (const [name, value] of Object.entries(values)) {
    const box = control(form, name)
    const before = stood.get(`${form} ${name}`)
    if (before !== undefined && box.value !== before) continue
    box.value = value
    stood.set(`${form} ${name}`, box.value)
  }
}

/** This was written, so the next reading may replace it. What was typed meanwhile it may not. */
export function settle(form: string, written: Record<string, string>): void {
  for (const [name, value] of Object.entries(written)) stood.set(`${form} ${name}`, value)
}

export const readForm = (form: string, names: string[]): Record<string, string> =>
  Object.fromEntries(names.map(name => [name, control(form, name).value]))

export function onSubmit(form: string, act: () => Promise<unknown>): void {
  $(form).addEventListener('submit', event => {
    event.preventDefault()
    void act()
  })
}
