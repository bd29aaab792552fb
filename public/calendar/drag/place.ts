// What is written when a call is placed, moved or taken off by hand.
import { client } from '../../page/index.ts'
import type { Call } from '../series/work.ts'

type Seen = Pick<Call, 'id' | 'planned_on'>

/** Only where it still stands as it was seen. */
const changing = ({ id, planned_on }: Seen, values: Partial<Call>) =>
  client
    .from('rn_planned_calls')
    .update({ ...values, updated_at: new Date().toISOString() })
    .eq('id', id)
    .eq('planned_on', planned_on)
    .eq('status', 'planned')
    .select('id')

/** The occurrence that it stands for stays spoken for. */
export const moveOne = (call: Seen, day: string) => changing(call, { planned_on: day, pinned: true })

export const takeOff = (call: Seen) => changing(call, { status: 'skipped' })

export const putBack = (call: Seen, planned_on: string, pinned: boolean) => changing(call, { planned_on, pinned })
