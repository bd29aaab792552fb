// What was typed and never saved stays on the device, and is in its boxes again when the same week is opened. Only a press of "Save counts" saves it.
import { toCents } from '../../session/index.ts'
import { assign, device, parsed } from '../../theme/index.ts'
import { cardContent, hasBox, idsOfSum, keyOfLine, redraw, spiff, textAt, type Line } from './state.ts'
import { unallocated } from './totals.ts'
import { typeIn } from './week.ts'

interface Draft {
  /** When the draft was written. */
  at: string
  /** The last day of the week that the counts are for. */
  week: string
  /** The texts of boxes that were not saved, by the keys of the boxes. */
  counts: Record<string, string>
  /** For each save that got no answer, the ids of the lines that it sent. */
  sent?: string[][]
  /**
   * The commission reports that some counts come from. If one is dropped on the card again, the card warns that people would be paid twice. A draft of
   * version 1.3.4 or older has a single one, without a list.
   */
  report?: typeof spiff.REPORTS | (typeof spiff.REPORTS)[number] | null
  /** What the commission reports have brought besides counts. */
  brought?: ReportValues
}

/** What a commission report has put on the card besides counts, with lists in place of maps, so that it can be kept as JSON. */
const reportValues = () => {
  const { DMS_ENTRY, DMS_SAID, DMS_POT, DMS_LOOSE, DMS_UNPLACED } = spiff
  return { DMS_ENTRY: [...DMS_ENTRY], DMS_SAID: [...DMS_SAID], DMS_POT, DMS_LOOSE, DMS_UNPLACED }
}
type ReportValues = ReturnType<typeof reportValues>

/** Money that a commission report has brought for the store's parts people, and that nobody has been given yet. */
export function unsharedPartsMoney(): number {
  const { spiff: ours, oem } = unallocated()
  return spiff.REPORTS.length ? Math.max(ours, 0) + Math.max(oem, 0) : 0
}

/** Whether the Incentives card holds money or questions from a commission report that no box of the grid shows. */
export const hasReportLeftovers = (): boolean =>
  spiff.DMS_ENTRY.size + spiff.DMS_LOOSE.length + spiff.DMS_UNPLACED.length + unsharedPartsMoney() > 0

/** The name under which the device keeps an account's unsaved counts. */
const draftKey = (account: string) => `rn.spiffDraft.${account}`

/** The unsaved counts that this device keeps for an account, by the account's id; null if there are none. */
export function readDraft(account: string): Draft | null {
  const draft = parsed<Partial<Draft>>(device.read(draftKey(account)))
  return draft?.counts && draft.week ? (draft as Draft) : null
}

/** The timer that writes the draft a moment after the last keystroke. */
let writeTimer: number | undefined

/** Deletes the draft on the device: its counts were saved, or somebody has discarded them. */
export function dropDraft(): void {
  clearTimeout(writeTimer)
  if (spiff.FOR) device.remove(draftKey(spiff.FOR))
}

/** The keys of the boxes that hold something else than what is saved. */
export const unsavedKeys = (): string[] =>
  [...spiff.COUNTS.keys()].filter(
    key => (textAt(key) !== textAt(key, spiff.BASE) || spiff.RETYPED.has(key)) && hasBox(key),
  )

/** Whether the card holds anything that is not saved. `spiff.DIRTY` can't tell, because what was typed may have been changed back since. */
export const hasUnsaved = (): boolean => unsavedKeys().length > 0 || hasReportLeftovers()

/** Keeps unsaved input on the device, as a draft for the week on screen. If there is none, the old draft is deleted. */
export function writeDraft(): void {
  // `FOR`: the id of the account. `DIRTY`: whether anything isn't saved. `sentLineIds`: the ids of lines whose save had no answer.
  const { FOR, SHOWN_WEEK: week, DIRTY, SENT: sentLineIds, REPORTS: report } = spiff
  // Without a grid nothing can be typed, and an earlier draft waits until there is one.
  if (!FOR || !week || cardContent() === 'failed' || cardContent() === 'build') return
  // The keys of the boxes that hold unsaved text.
  const typed = unsavedKeys()
  if (!DIRTY || (!typed.length && !hasReportLeftovers())) return dropDraft()
  const counts = Object.fromEntries(typed.map(key => [key, textAt(key)]))
  device.write(
    draftKey(FOR),
    JSON.stringify({
      at: new Date().toISOString(),
      week,
      counts,
      sent: sentLineIds,
      report,
      brought: report.length ? reportValues() : undefined,
    } satisfies Draft),
  )
}

/** Drops what was typed and not saved. */
export function discard(): void {
  dropDraft()
  assign(spiff, { DIRTY: false, ANEW: false, COUNTS: new Map(spiff.BASE) })
  spiff.RETYPED.clear()
}

/** Writes the draft a quarter of a second after the last keystroke. */
function writeDraftSoon(): void {
  clearTimeout(writeTimer)
  writeTimer = window.setTimeout(writeDraft, 250)
}

/** The draft on this device, if it is of the week on screen. */
function draftOfWeek(): Draft | null {
  const draft = readDraft(spiff.FOR ?? '')
  return draft?.week === spiff.SHOWN_WEEK ? draft : null
}

/**
 * After a save whose answer was lost, or that another tab has made, some of a commission report's money may be paid already. Lowers what the report
 * still has to pay by that. `lines`: what the payout list holds now.
 */
export function subtractPaidFromReport(lines: Line[]): void {
  // The ids of lines that were sent by saves without an answer.
  const sent = new Set(spiff.SENT.flat())
  const potOf = ({ funded_by }: Line) => (funded_by === 'oem' ? 'oem' : 'spiff')
  for (const pay of spiff.DMS_ENTRY.values()) {
    // What this person is paid as a sum. Lines that pay what is in a box of the grid have a key.
    const sums = lines.filter(line => line.employee_id === pay.person.id && keyOfLine(line) === null)
    /** Whether the line pays money of the commission report that isn't subtracted yet. */
    const isToSubtract = (line: Line) =>
      !pay.paid?.includes(line.id) &&
      (sent.has(line.id) || idsOfSum(pay, potOf(line), Number(line.paid)).includes(line.id))
    for (let line = sums.find(isToSubtract); line; line = sums.find(isToSubtract)) {
      const pot = potOf(line)
      const left = toCents(pay[pot] - Number(line.paid))
      // Another tab may have paid more than this one knows of. That isn't taken back.
      pay[pot] = sent.has(line.id) ? left : Math.max(0, left)
      pay.paid = [...(pay.paid ?? []), line.id]
    }
    if (!pay.spiff && !pay.oem) spiff.DMS_ENTRY.delete(pay.person.id)
    // A saved payout lowers what the report still has to pay only once, however often the payout list is read.
    spiff.SENT = spiff.SENT.map(ids => ids.filter(id => !pay.paid?.includes(id)))
  }
}

/** Puts the draft's counts back into their boxes, and then what was `typed` just now. */
export function restoreCounts(typed: ReadonlyMap<string, string>): void {
  for (const [key, text] of [...Object.entries(draftOfWeek()?.counts ?? {}), ...typed]) typeIn(key, text)
}

/** Brings back what the draft holds of a commission report, and of saves that got no answer. */
function restoreReport({ sent, report, brought: held }: Draft): void {
  assign(spiff, { SENT: sent ?? [], REPORTS: [report ?? []].flat() })
  if (!held) return
  const { DMS_ENTRY, DMS_SAID, ...rest } = held
  assign(spiff, rest, { DMS_ENTRY: new Map(DMS_ENTRY), DMS_SAID: new Map(DMS_SAID) })
  subtractPaidFromReport(spiff.LINES)
}

/**
 * Brings back what the draft on this device holds besides counts: what a commission report has brought, and the saves that got no answer. The counts
 * are in their boxes already. The card says how many were restored, without those that were `typed` just now. Answers whether nothing of the draft is
 * unsaved any more.
 */
export function restoreDraft(typed: ReadonlyMap<string, string>): boolean {
  const draft = draftOfWeek()
  // Without a grid there are no boxes for the draft, so it waits until there is one.
  if (!draft || cardContent() === 'build') return false
  restoreReport(draft)
  // How many boxes hold values of the draft.
  const n = unsavedKeys().filter(key => !typed.has(key)).length
  if (n || hasReportLeftovers()) assign(spiff, { DIRTY: true, RESTORED: { n, at: draft.at } })
  else if (!typed.size) {
    // The save that got no answer has worked after all.
    assign(spiff, { SENT: [], REPORTS: [] })
    dropDraft()
    return true
  }
  return false
}

/** Notes that the Incentives card holds something that isn't saved. */
export function noteUnsaved(): void {
  spiff.DIRTY = true
  writeDraftSoon()
}

/** Notes that the Incentives card holds values that nobody has typed, from a commission report for instance, and redraws it to show them. */
export async function noteNewValues(): Promise<void> {
  noteUnsaved()
  await redraw('card')
}
