// What was typed and never saved stays on the device, and is offered again on the week that it was typed for. It is never saved by itself.
import { device, parsed } from '../../theme/index.ts'
import { faceOf, hasBox, redraw, spiff, textAt } from './state.ts'

interface Draft {
  /** When it was written. */
  at: string
  week: string
  counts: Record<string, string>
  /** What went out of it without an answer. */
  sent?: string[][]
  /** The commission report that counts of it come from: the same one again would pay them twice. */
  report?: typeof spiff.REPORT
}

const slot = (account: string) => `rn.spiffDraft.${account}`

export function readDraft(account: string): Draft | null {
  const draft = parsed<Partial<Draft>>(device.read(slot(account)))
  return draft?.counts && draft.week ? (draft as Draft) : null
}

let writing: number | undefined

/** When a save has landed, or the week on screen is left on purpose. */
export function dropDraft(): void {
  clearTimeout(writing)
  if (spiff.FOR) device.remove(slot(spiff.FOR))
}

/** Boxes that hold something else than the backend has. */
export const unsaved = (): string[] =>
  [...spiff.COUNTS.keys()].filter(key => textAt(key) !== textAt(key, spiff.BASE) && hasBox(key))

export function writeDraft(): void {
  const { FOR, SHOWN_WEEK: week, DIRTY, SENT: sent, REPORT: report } = spiff
  if (!FOR || !week || faceOf() === 'failed') return
  const typed = unsaved()
  if (!DIRTY || !typed.length) return dropDraft()
  const counts = Object.fromEntries(typed.map(key => [key, textAt(key)]))
  device.write(slot(FOR), JSON.stringify({ at: new Date().toISOString(), week, counts, sent, report }))
}

/** What is typed and not saved is wanted no more. */
export function discard(): void {
  dropDraft()
  spiff.DIRTY = false
  spiff.COUNTS = new Map(spiff.BASE)
}

/** A quarter of a second after the last key. */
export function keepDraft(): void {
  clearTimeout(writing)
  writing = window.setTimeout(writeDraft, 250)
}

/** What this device still holds for the week on screen. */
export function draftHere(): Draft | null {
  const draft = readDraft(spiff.FOR ?? '')
  return draft?.week === spiff.SHOWN_WEEK ? draft : null
}

/** Its values are back in their boxes, but for those that were typed in just now. */
export function restored({ at, sent, report }: Draft, typed: [key: string, text: string][]): void {
  const now = new Set(typed.map(([key]) => key))
  const { length: n } = unsaved().filter(key => !now.has(key))
  if (!n) return now.size ? undefined : dropDraft()
  spiff.DIRTY = true
  spiff.RESTORED = { n, at }
  spiff.SENT = sent ?? []
  spiff.REPORT = report ?? null
}

/** From here on the card holds something that the payout list does not. */
export function touched(): void {
  spiff.DIRTY = true
  keepDraft()
}

/** The same for what no key was pressed for: the boxes are brought along. */
export async function changedValues(): Promise<void> {
  touched()
  await redraw('card')
}
