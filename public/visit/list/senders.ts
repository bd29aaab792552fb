// Who may send what was refused to this login: a store or its territory may have changed hands.
import { asJson, isLive, rnIsOthers, type Job } from '../../data/index.ts'
import { client } from '../../page/index.ts'

/** Names by job, where this login may not send it; null where its store is gone. */
let SENDERS: Record<string, string[] | null | undefined> = {}
let askedFor = ''

function asked({ id, kind, payload }: Job) {
  const { account_id, territory_id } = (kind === 'invoice' ? payload.docs?.[0]?.head : payload.head) ?? {}
  return { id, account_id, territory_id, paper: kind === 'invoice' }
}

export async function readSenders(jobs: Job[], redraw: () => void): Promise<void> {
  const refused = jobs.filter(job => job.lastError !== null || rnIsOthers(job))
  const which = refused.map(({ id, attempts }) => `${id} ${attempts}`).join()
  if (which === askedFor) return
  askedFor = which
  if (!refused.length) return
  const answer = await client.rpc('rn_who_sends', { p_held: asJson(refused.map(asked)) })
  if (!isLive(answer)) {
    askedFor = ''
    return
  }
  SENDERS = answer.data as typeof SENDERS
  redraw()
}

const either = new Intl.ListFormat('en', { type: 'disjunction' })

export function sendersOf({ id }: Job): string {
  const names = SENDERS[id]
  if (names === undefined) return ''
  if (!names) return 'Its store is no longer on file. Show this to the office before you discard it.'
  return `${either.format(names.slice(0, 3)) || 'An administrator'} can send it, signed in on this device.`
}
