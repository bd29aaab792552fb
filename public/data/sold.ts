// What has left the van with paper that was sent since its stock was read last: the signal may be gone again before anybody could read it anew.
import { device, parsed } from '../theme/index.ts'
import type { HeldDocuments, Job } from './outbox.ts'

interface Sold {
  part_no: string
  qty: number
  /** The territory whose van it was on: several people may work on a device. */
  from?: string | null
  /** The store that has it. */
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

/** By the job that it went with: that may be sent twice. */
const byJob = () => parsed<Record<string, Sold[]>>(device.read(key)) ?? {}

export const rnSoldSince = {
  all: (): Sold[] => Object.values(byJob()).flat(),
  sent(job: Job): void {
    if (job.kind === 'invoice') device.write(key, JSON.stringify({ ...byJob(), [job.id]: rnSoldWith(job) }))
  },
  forget: (): void => device.remove(key),
}
