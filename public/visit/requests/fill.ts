// What has arrived for the store goes out with this call, unless somebody says otherwise.
import { rnCanonRow } from '../../session/index.ts'
import { assign } from '../../theme/index.ts'
import { keyOf } from '../catalogue.ts'
import { looseLine } from '../lines.ts'
import { isLocked } from '../paper/standing.ts'
import { page } from '../state.ts'
import { arrivals } from './known.ts'

/** Orders arrived parts where nothing is ordered yet; a 0 that was saved is an answer. Runs before the sheet counts as unchanged. */
export function arrivedFill(): void {
  if (page.READONLY || isLocked()) return
  for (const [key, { part_no, description, qty, turndown }] of arrivals()) {
    const line = page.LINES.find(one => keyOf(one.part_no) === key)
    if (turndown || (line && line.ordered !== null)) continue
    const filled = { ordered: Number(qty), arrivedFill: true }
    if (line) {
      assign(line, filled)
      continue
    }
    const product = rnCanonRow(part_no)
    const label = description ?? product?.description ?? null
    page.LINES.push({
      ...looseLine(product?.part_no ?? part_no, product?.id ?? null, label, page.LINES.length),
      ...filled,
      edited: true,
    })
  }
}
