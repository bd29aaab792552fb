// Who may send what was refused to this login: a store or its territory may have changed hands.
import { isLive, rnIsOthers, type Job } from '../../data/index.ts'
import { client } from '../../page/index.ts'

/** Names by store, where this login may not; null for a store that is gone. */
let SENDERS: Record<string, string[] | null | undefined> = {}
let askedFor = ''

const storeOf = ({ kind, payload }: Job) => (kind === 'invoice' ? payload.account_id : payload.head.account_id)
const isRefused = (job: Job) => job.lastError !== null || rnIsOthers(job)

export async function readSenders(jobs: Job[], redraw: () => void): Promise<void> {
  const refused = jobs.filter(isRefused)
  const which = refused.map(({ id, attempts }) => `${id} ${attempts}`).join()
  if (which === askedFor) return
  askedFor = which
  if (!refused.length) return
  const paper = refused.filter(({ kind }) => kind === 'invoice')
  const answer = await client.rpc(
    'rn_who_sends',
    { p_stores: [...new Set(refused.map(storeOf))], p_paper: paper.map(storeOf) },
    { get: true },
  )
  if (!isLive(answer)) {
    askedFor = ''
    return
  }
  SENDERS = answer.data as typeof SENDERS
  redraw()
}

const either = new Intl.ListFormat('en', { type: 'disjunction' })

export function sendersOf(job: Job): string {
  const names = isRefused(job) ? SENDERS[storeOf(job)] : undefined
  if (names === undefined) return ''
  if (!names) return 'Its store is no longer on file. Show this to the office before you discard it.'
  return `${either.format(names.slice(0, 3)) || 'An administrator'} can send it, signed in on this device.`
}
