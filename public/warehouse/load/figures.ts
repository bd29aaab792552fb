// The totals below the sheet, over all lines of the load. They are updated at every key.
import { tellSum } from '../../page/index.ts'
import { sum } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import { page } from '../state.ts'
import { pulledQty } from './lines.ts'
import { loadValue } from './value.ts'

/** Draws the totals below the load's sheet anew. */
export function totals(): void {
  const pulled = page.LINES.map(pulledQty)
  tellSum('sheetLines', pulled.filter(qty => qty > 0).length, 'line')
  tellSum('sheetUnits', sum(pulled), 'unit pulled', 'units pulled')
  $('sheetShort').textContent = String(pulled.filter((qty, i) => qty < page.LINES[i]!.qty_requested).length)
  loadValue(pulled)
}
