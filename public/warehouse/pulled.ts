import type { DeliveryLine } from './state.ts'

type Seen = Pick<DeliveryLine, 'id' | 'part_no' | 'qty'>

/** Whoever pulls a delivery does so for the lines that show: where they are others by now, the database records no pull. */
export const pullOf = (lines: Seen[], pulled_by: string) => ({
  pulled_by,
  pulled_lines: lines.map(({ id, part_no, qty }) => ({ id, part_no, qty })),
})
