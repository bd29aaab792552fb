// What is written when a single call is moved, taken off or put back.
import { client } from '../../page/index.ts'
import type { Call } from '../series/work.ts'

type Seen = Pick<Call, 'id' | 'planned_on'>

/** Changes a planned call only while it is still planned for the day on which this page shows it. */
const changing = ({ id, planned_on }: Seen, values: Partial<Call>) =>
  // oxlint-disable-next-line fieldhand/one-way -- moves a call that is still where it was seen
  client
    .from('rn_planned_calls')
    .update({ ...values, updated_at: new Date().toISOString() })
    .eq('id', id)
    .eq('planned_on', planned_on)
    .eq('status', 'planned')
    .select('id')

/** The call keeps its `rule_date`, the day that its series wants, so the series puts no other call there. */
export const moveOne = (call: Seen, day: string) => changing(call, { planned_on: day, pinned: true })

export const takeOff = (call: Seen) => changing(call, { status: 'skipped' })

export const putBack = (call: Seen, planned_on: string, pinned: boolean) => changing(call, { planned_on, pinned })
