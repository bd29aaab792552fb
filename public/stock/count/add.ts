// Adds a part that the count sheet doesn't list yet.
import { boxOf, enterPresses, tell, typedIn } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { billOf, byBill, isAmbiguous, keyOf, prodOf } from '../parts.ts'
import { page } from '../state.ts'
import { renderCount } from './sheet.ts'

function addCountLine(): void {
  const typed = typedIn('addPart')
  tell('addMsg', '')
  if (!typed) return
  const product = prodOf(typed)
  if (!product) {
    return tell(
      'addMsg',
      isAmbiguous(typed)
        ? `More than one product answers to “${typed}”. Type the full part number.`
        : `No product called “${typed}”. Check the number, or add it in the catalogue first.`,
    )
  }
  const { part_no } = product
  const there = page.ROWS.find(line => keyOf(line.part_no) === keyOf(part_no))
  if (there) return tell('addMsg', `${billOf(there.part_no)} is already on this sheet — change its count instead.`)
  const line = { part_no, expected: 0, counted: '' }
  page.ROWS = [...page.ROWS, line].sort(byBill)
  for (const box of ['addPart', 'q']) boxOf(box).value = ''
  renderCount()
  tell('addMsg', `Added ${billOf(part_no)}.`, 'ok')
  const box = $('countRows').querySelector<HTMLInputElement>(`[data-i="${page.ROWS.indexOf(line)}"] input`)!
  box.scrollIntoView({ block: 'center' })
  box.focus({ preventScroll: true })
}

export function wireAdd(): void {
  $('addLine').addEventListener('click', addCountLine)
  enterPresses('addPart', 'addLine')
}
