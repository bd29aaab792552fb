// The sections that somebody has ticked as done, in any guide. They are kept on the device, for each person.
import { device, parsed } from '../theme/index.ts'
import { page } from './state.ts'

const storageKey = () => `rn.help.done.${page.ME?.id}`
const tickKey = (section: string) => `${page.ROLE}|${section}`

/** The ticked sections of all guides, by `tickKey`. */
function doneSet(): Set<string> {
  const stored: unknown = parsed(device.read(storageKey()))
  return new Set(Array.isArray(stored) ? stored.filter(item => typeof item === 'string') : [])
}

export const isDone = (section: string): boolean => doneSet().has(tickKey(section))

/** Keeps a tick, or takes it off. All ticks are read again first, because another tab may have changed some. */
export function tick(section: string, done: boolean): void {
  const all = doneSet()
  if (done) all.add(tickKey(section))
  else all.delete(tickKey(section))
  device.write(storageKey(), JSON.stringify([...all]))
}
