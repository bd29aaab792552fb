// Finds out who may send held work that this login may not: its store may belong to another rep or territory now.
import { asJson, isLive, rnIsOthers, type Job, type VisitJob } from '../../data/index.ts'
import { client, whoMay } from '../../page/index.ts'

/** By the id of a held job or a draft: the names of those who may send it, where this login may not. Null if its store was deleted. */
let SENDERS: Record<string, string[] | null | undefined> = {}
/**
 * The jobs and drafts that the server was last asked about. It is asked again when there are other drafts, or when the jobs were read from the device
 * again, which makes a new array.
 */
let askedFor: { jobs: Job[]; draftIds: string } | null = null

/** What the server has to know of a held job to tell who may send it. */
function askedJob({ id, kind, payload }: Job) {
  const { account_id } = (kind === 'invoice' ? payload.docs?.[0]?.head : payload.head) ?? {}
  return { id, account_id, paper: kind === 'invoice' }
}

/**
 * Asks the server who may send the jobs that this login can't send, and the `drafts`: unsaved counts at stores that are no longer on the Visits list.
 */
export async function readSenders(jobs: Job[], drafts: VisitJob[], redraw: () => void): Promise<void> {
  const draftIds = drafts.map(({ head }) => head.id).join()
  if (jobs === askedFor?.jobs && draftIds === askedFor.draftIds) return
  askedFor = { jobs, draftIds }
  // The jobs that the server has refused, or that another login has saved here.
  const refused = jobs.filter(job => job.lastError !== null || rnIsOthers(job))
  if (!refused.length && !drafts.length) return
  const answer = await client.rpc('rn_who_sends', {
    p_held: asJson([...refused.map(askedJob), ...drafts.map(({ head }) => ({ ...head, paper: false }))]),
  })
  if (!isLive(answer)) {
    askedFor = null
    return
  }
  SENDERS = answer.data as typeof SENDERS
  redraw()
}

const officeHint = 'Show this to the office before you discard it.'
/** Whether the store of held work was deleted. `id`: that of the job or the draft. */
const isGone = (id: string) => SENDERS[id] === null

/** Says that the store of an unsaved count was deleted, or that this login doesn't see it any more. */
export const storeGoneWords = ({ head }: VisitJob): string =>
  `Its store is no longer on ${isGone(head.id) ? 'file' : 'your list'}. ${officeHint}`

/** Names those who can send a held job. Blank if this login can. */
export function sendersOf({ id }: Job): string {
  const names = SENDERS[id]
  if (names === undefined) return ''
  if (!names) return `Its store is no longer on file. ${officeHint}`
  return `${whoMay(names)} can send it, signed in on this device.`
}
