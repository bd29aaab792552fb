// Paper that was signed or pulled before a held count arrived, and says something else: told until somebody has looked at it.
import { device, parsed } from '../theme/index.ts'
import type { Followed, FollowedPaper } from './raise.ts'

interface FixedPaper {
  visit: string
  account_id: string
  doc: FollowedPaper
}

const key = 'rn.fixedPaper'
const keep = (list: FixedPaper[]) => device.write(key, JSON.stringify(list))

export const rnFixedPaper = {
  all: (): FixedPaper[] => parsed<FixedPaper[]>(device.read(key)) ?? [],
  /** What the last save of a call answered counts. Without that, somebody is reading it. */
  note({ id, account_id }: { id: string; account_id: string }, followed?: Followed | null): void {
    const docs = followed?.docs.filter(({ says }) => says.length) ?? []
    keep([
      ...rnFixedPaper.all().filter(({ visit }) => visit !== id),
      ...docs.map(doc => ({ visit: id, account_id, doc })),
    ])
  },
  seen: (id: string) => keep(rnFixedPaper.all().filter(({ doc }) => doc.id !== id)),
}
