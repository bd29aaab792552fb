// Documents that don't bill what their call orders, found when nobody was looking at the call. They are listed until somebody has seen them.
import { device, parsed } from '../theme/index.ts'
import { rnClashes } from './clashes.ts'
import type { Job } from './outbox.ts'
import type { Followed, FollowedPaper } from './raise.ts'
import type { DocumentsSent, VisitSent } from './replay.ts'

/** A document to look at: it doesn't bill what its call orders, or somebody has cleared its signature. `visit`: the id of its call. */
interface PaperToCheck {
  visit: string
  account_id: string
  doc: FollowedPaper
  /**
   * What is ordered but on no document, and special orders that nobody has requested yet, both in words like “3 × A”. They belong to the call, so
   * only the first of its documents in this list has them.
   */
  missing?: string[]
  unasked?: string[]
}

const key = 'rn.fixedPaper'
const keep = (list: PaperToCheck[]) => device.write(key, JSON.stringify(list))

/** The documents to look at: they don't bill what their call orders, or somebody has cleared their signature. The device keeps this list. */
export const rnPaperToCheck = {
  all: (): PaperToCheck[] => parsed<PaperToCheck[]>(device.read(key)) ?? [],
  /**
   * Notes what the answer to a call's last save says of its documents (`followed`), in place of what was noted for the call before. Without
   * `followed` nothing is noted: the rep has the call open, and reads on the screen what its documents lack.
   */
  note({ id, account_id }: { id: string; account_id: string }, followed?: Followed | null): void {
    const { docs = [], missing = [], unasked = [] } = followed ?? {}
    const toCheck = docs.filter(({ says, isCleared }) => says.length || isCleared)
    /** The documents to list. If parts are missing but all documents are right, the first one stands for the call. */
    const listed = toCheck.length || !(missing.length || unasked.length) ? toCheck : docs.slice(0, 1)
    keep([
      ...rnPaperToCheck.all().filter(({ visit }) => visit !== id),
      ...listed.map((doc, i) => ({ visit: id, account_id, doc, ...(i === 0 && { missing, unasked }) })),
    ])
  },
  /** Notes what the answer to a held job says of the call's documents, and of figures that somebody else has changed, too. */
  sent({ payload }: Job, answer: VisitSent | DocumentsSent): void {
    if ('saved' in answer) {
      rnPaperToCheck.note(answer.saved, answer.followed)
      rnClashes.note(answer.saved, answer.clashes)
    } else if ('visitId' in payload) rnPaperToCheck.note({ ...payload, id: payload.visitId }, answer.followed)
  },
  /** Takes a document off the list of documents to look at, once somebody has seen it. */
  seen: (id: string) => keep(rnPaperToCheck.all().filter(({ doc }) => doc.id !== id)),
}
