// Paper that says something else than what was held here and has arrived since: told until somebody has looked at it.
import { device, parsed } from '../theme/index.ts'
import { rnClashes } from './clashes.ts'
import type { Job } from './outbox.ts'
import type { Followed, FollowedPaper } from './raise.ts'
import type { DocumentsSent, VisitSent } from './replay.ts'

interface FixedPaper {
  visit: string
  account_id: string
  doc: FollowedPaper
  /** What is ordered and stands on no document, and what is still to be asked for: told with the first one. */
  missing?: string[]
  unasked?: string[]
}

const key = 'rn.fixedPaper'
const keep = (list: FixedPaper[]) => device.write(key, JSON.stringify(list))

export const rnFixedPaper = {
  all: (): FixedPaper[] => parsed<FixedPaper[]>(device.read(key)) ?? [],
  /** What the last save of a call answered counts. Without that, somebody is reading it. */
  note({ id, account_id }: { id: string; account_id: string }, followed?: Followed | null): void {
    const { docs = [], missing = [], unasked = [] } = followed ?? {}
    const fixed = docs.filter(({ says, isCleared }) => says.length || isCleared)
    const told = fixed.length || !(missing.length || unasked.length) ? fixed : docs.slice(0, 1)
    keep([
      ...rnFixedPaper.all().filter(({ visit }) => visit !== id),
      ...told.map((doc, i) => ({ visit: id, account_id, doc, ...(i === 0 && { missing, unasked }) })),
    ])
  },
  /** The same for a job that was held. */
  sent({ payload }: Job, answer: VisitSent | DocumentsSent): void {
    if ('saved' in answer) {
      rnFixedPaper.note(answer.saved, answer.followed)
      rnClashes.note(answer.saved, answer.clashes)
    } else if ('visitId' in payload) rnFixedPaper.note({ ...payload, id: payload.visitId }, answer.followed)
  },
  seen: (id: string) => keep(rnFixedPaper.all().filter(({ doc }) => doc.id !== id)),
}
