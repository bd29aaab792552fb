// The figures under the sheet, over every line of the load. They follow each key.
import { tidy } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import { page } from '../state.ts'
import { countOf } from './lines.ts'
import { loadValue } from './value.ts'

export function totals(): void {
  const pulled = page.LINES.map(countOf)
  $('sheetLines').textContent = String(pulled.filter(qty => qty > 0).length)
  $('sheetUnits').textContent = tidy(pulled.reduce((sum, qty) => sum + qty, 0))
  $('sheetShort').textContent = String(pulled.filter((qty, i) => qty < page.LINES[i]!.qty_requested).length)
  loadValue(pulled)
}
