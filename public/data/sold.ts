// Goods that have left the van with paper that was sent since its stock was last read: the signal may be lost again before the stock can be read.
import { device, parsed } from '../theme/index.ts'
import type { HeldDocuments, Job } from './outbox.ts'

interface Sold {
  part_no: string
  qty: number
  /** The territory whose van it was on: several people may work on a device. */
  from?: string | null
  /** The store that got the goods. */
  to?: string
}

const key = 'rn.soldSince'

/** The goods that were handed over with a call's paper. */
export const rnSoldWith = ({ payload: { docs = [] } }: HeldDocuments): Sold[] =>
  docs
    .filter(({ submit }) => submit)
    .flatMap(({ head, lines }) =>
      lines.map(({ part_no, qty }) => ({
        part_no,
        qty: Number(qty),
        from: head.territory_id,
        to: head.account_id,
      })),
    )

/** The goods by the id of their job, because a job may be sent twice. */
const byJob = () => parsed<Record<string, Sold[]>>(device.read(key)) ?? {}

export const rnSoldSince = {
  all: (): Sold[] => Object.values(byJob()).flat(),
  sent(job: Job): void {
    if (job.kind === 'invoice') device.write(key, JSON.stringify({ ...byJob(), [job.id]: rnSoldWith(job) }))
  },
  forget: (): void => device.remove(key),
}
