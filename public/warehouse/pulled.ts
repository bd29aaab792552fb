import type { DeliveryLine } from './state.ts'

/** A line of a delivery, as it is on the screen. */
type ShownLine = Pick<DeliveryLine, 'id' | 'part_no' | 'qty'>

/** The columns that mark a delivery as pulled. They name the lines on the screen: if these have changed since, the database records no pull. */
export const pulledColumns = (lines: ShownLine[], pulled_by: string) => ({
  pulled_by,
  pulled_lines: lines.map(({ id, part_no, qty }) => ({ id, part_no, qty })),
})
