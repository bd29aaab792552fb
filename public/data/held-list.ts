// A short list of held work, outside the database that has the work itself: if the device deletes that to make room, the list tells what was lost.
import { counted, device, parsed, rnSay } from '../theme/index.ts'
import { rnTx } from './device.ts'
import type { Job } from './outbox.ts'

const key = 'rn.held'
/** The list of held work: by the id of each job, what the job is in words. */
const storedList = () => parsed<Record<string, string>>(device.read(key)) ?? {}
const keep = (list: Record<string, string>) =>
  Object.keys(list).length ? device.write(key, JSON.stringify(list)) : device.remove(key)

/** A job in words: “Smith Motors, 2026-03-06 · 2 documents, 1 signed · $40.00 paid”. */
function summaryOf(job: Job): string {
  const { account, visit_date } = job.label
  const docs = job.kind === 'invoice' ? (job.payload.docs ?? []) : []
  /** How many of the documents are signed, and how many dollars were paid with them. */
  const signed = docs.filter(({ ink }) => ink).length
  const paid = docs.reduce((sum, { payment }) => sum + Number(payment?.amount ?? 0), 0)
  return [
    `${account}, ${visit_date}`,
    docs.length > 0 && `${counted(docs.length, 'document')}${signed ? `, ${signed} signed` : ''}`,
    paid > 0 && `$${paid.toFixed(2)} paid`,
  ]
    .filter(Boolean)
    .join(' · ')
}

/** Puts a job on the list of held work. Called after the device has stored the job. */
export const listHeld = (job: Job): void => void keep({ ...storedList(), [job.id]: summaryOf(job) })

/** Takes a job off the list of held work. Called before the job is deleted, or `tellLost` would report it as lost. */
export function unlistHeld(id: string): void {
  const { [id]: _, ...others } = storedList()
  keep(others)
}

/**
 * Tells the person which held work the device has deleted to make room: what is on the list, but no longer in the device's database. The message
 * stays until they have read it.
 */
export async function tellLost(): Promise<void> {
  const before = storedList()
  const storedIds = await rnTx('outbox', 'readonly', store => store.getAllKeys())
  // Another page may have held or sent something since the list was read.
  const lost = Object.entries(storedList()).filter(([id]) => id in before && storedIds && !storedIds.includes(id))
  if (!lost.length) return
  await rnSay(
    'Unsent work has been deleted from this device',
    `The device ran its own cleanup before this could be sent:\n\n${lost.map(([, what]) => what).join('\n\n')}\n\nEnter it again, and tell the office what was signed and paid.`,
  )
  for (const [id] of lost) unlistHeld(id)
}
