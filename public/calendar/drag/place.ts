// What is written when a single call is moved, taken off or put back.
import { client } from '../../page/index.ts'
import type { Call } from '../series/plan-changes.ts'

/** A planned call, and the day on which this page shows it. */
type ShownCall = Pick<Call, 'id' | 'planned_on'>

/** Changes a planned call only while it is still planned for the day on which this page shows it. */
const updateCall = ({ id, planned_on }: ShownCall, values: Partial<Call>) =>
  // oxlint-disable-next-line fieldhand/one-way -- moves a call that is still where it was seen
  client
    .from('rn_planned_calls')
    .update({ ...values, updated_at: new Date().toISOString() })
    .eq('id', id)
    .eq('planned_on', planned_on)
    .eq('status', 'planned')
    .select('id')

/** Moves a single call. It keeps its `rule_date`, the day that its series wants, so the series puts no other call there. */
export const moveOne = (call: ShownCall, day: string) => updateCall(call, { planned_on: day, pinned: true })

/** Takes a call off its day. Its row stays, marked as skipped. */
export const takeOff = (call: ShownCall) => updateCall(call, { status: 'skipped' })

/** Undoes a move. `pinned`: whether the call had been placed by hand before the move. */
export const putBack = (call: ShownCall, planned_on: string, pinned: boolean) =>
  updateCall(call, { planned_on, pinned })
