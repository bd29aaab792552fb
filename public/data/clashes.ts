// Figures that a held save and somebody else's save have both changed. They are listed until somebody has looked at them.
import { device, parsed } from '../theme/index.ts'
import type { Clash } from './merge.ts'

/** A call of which two people have changed the same figures. */
export interface ClashingCall {
  id: string
  account_id: string
  visit_date: string
  clashes: Clash[]
}

const key = 'rn.clashes'
const keep = (list: ClashingCall[]) => device.write(key, JSON.stringify(list))

/** The calls of which two people have changed the same figures. The device keeps this list. */
export const rnClashes = {
  all: (): ClashingCall[] => parsed<ClashingCall[]>(device.read(key)) ?? [],
  note({ id, account_id, visit_date }: Omit<ClashingCall, 'clashes'>, clashes: Clash[] = []): void {
    if (clashes.length) keep([...rnClashes.all(), { id, account_id, visit_date, clashes }])
  },
  /** Takes a call off the list, once somebody has looked at the figures that two people have changed. */
  seen: (id: string) => keep(rnClashes.all().filter(call => call.id !== id)),
}
