// Lost sales: the parts that the van did not have, one row each, the most expensive loss first.
import { grouped } from '../../theme/index.ts'
import { sum, totOf } from '../figures.ts'
import type { LostLine } from '../period/reading.ts'

export interface LostPart {
  part_no: string
  units: number
  /** What the stores would have been billed for the lost units. */
  value: number
  /** Whether one of the stores that asked for the part had no price for it. */
  isUnpriced: boolean
}

export const lostParts = (lost: LostLine[]): LostPart[] =>
  [...grouped(lost, ({ part_no }) => part_no)]
    .map(([part_no, lines]) => ({
      part_no,
      units: totOf(lines, 'lost_qty'),
      value: sum(lines.map(({ lost_qty, lost_unit_value }) => Number(lost_qty) * Number(lost_unit_value))),
      isUnpriced: lines.some(({ lost_unit_value }) => lost_unit_value === null),
    }))
    .sort((a, b) => b.value - a.value || b.units - a.units)
