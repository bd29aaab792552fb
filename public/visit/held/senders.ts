// Who may send what was refused to this login: a store or its territory may have changed hands.
import { asJson, isLive, rnIsOthers, type Job, type VisitJob } from '../../data/index.ts'
import { client, whoMay } from '../../page/index.ts'

/** Names by job, where this login may not send it; null where its store is gone. */
let SENDERS: Record<string, string[] | null | undefined> = {}
/** What was asked about. Once it is read from the device anew, the same may be somebody else's to send. */
let askedFor: { jobs: Job[]; typed: string } | null = null

function asked({ id, kind, payload }: Job) {
  const { account_id } = (kind === 'invoice' ? payload.docs?.[0]?.head : payload.head) ?? {}
  return { id, account_id, paper: kind === 'invoice' }
}

/** `drafts`: of stores that have left the list. */
export async function readSenders(jobs: Job[], drafts: VisitJob[], redraw: () => void): Promise<void> {
  const typed = drafts.map(({ head }) => head.id).join()
  if (jobs === askedFor?.jobs && typed === askedFor.typed) return
  askedFor = { jobs, typed }
  const refused = jobs.filter(job => job.lastError !== null || rnIsOthers(job))
  if (!refused.length && !drafts.length) return
  const answer = await client.rpc('rn_who_sends', {
    p_held: asJson([...refused.map(asked), ...drafts.map(({ head }) => ({ ...head, paper: false }))]),
  })
  if (!isLive(answer)) {
    askedFor = null
    return
  }
  SENDERS = answer.data as typeof SENDERS
  redraw()
}

const office = 'Show this to the office before you discard it.'
const isGone = (id: string) => SENDERS[id] === null

/** What became of the store of a draft. */
export const lostWith = ({ head }: VisitJob): string =>
  `Its store is no longer on ${isGone(head.id) ? 'file' : 'your list'}. ${office}`

export function sendersOf({ id }: Job): string {
  const names = SENDERS[id]
  if (names === undefined) return ''
  if (!names) return `Its store is no longer on file. ${office}`
  return `${whoMay(names)} can send it, signed in on this device.`
}
