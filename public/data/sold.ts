// Goods that left a van with held paper, where the paper was sent after the van's stock was last read. They are noted here because the signal may be
// lost again before that stock is read anew.
import { device, parsed } from '../theme/index.ts'
import type { HeldDocuments, Job } from './outbox.ts'

/** A part that has left a van, and how many of it. */
interface Sold {
  part_no: string
  qty: number
  /** The territory whose van the goods came off: several people may work on one device. */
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

/** The goods by the id of the job that they were sent with. So they count once, even if the job is sent twice. */
const byJob = () => parsed<Record<string, Sold[]>>(device.read(key)) ?? {}

/** Goods that have left vans with held paper, if it was sent since the vans' stock was last read. The device keeps this list. */
export const rnSoldSince = {
  all: (): Sold[] => Object.values(byJob()).flat(),
  /** Adds the goods that were handed over with a job, once the job was sent. */
  sent(job: Job): void {
    if (job.kind === 'invoice') device.write(key, JSON.stringify({ ...byJob(), [job.id]: rnSoldWith(job) }))
  },
  forget: (): void => device.remove(key),
}
