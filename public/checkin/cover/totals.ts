// The totals of the expenses, updated while they are being typed.
import { boxOf } from '../../page/index.ts'
import { numberIn, toCents } from '../../session/index.ts'
import { $, element, html } from '../../theme/index.ts'
import { money, sum, totOf } from '../figures.ts'
import { page } from '../state.ts'
import { EXP_IDS } from './boxes.ts'
import { carriedTotal } from './carried.ts'

/** The sum that the sheet claims, with all that is typed now. */
export const totalNow = (): number =>
  toCents(sum([...EXP_IDS.map(box => numberIn(boxOf(box).value)), totOf(page.MISC, 'amount'), carriedTotal()]))

/** Shows the totals of what is typed now. */
export function retotal(): void {
  $('miscTotal').textContent = money(totOf(page.MISC, 'amount'))
  $('f_expTotal').textContent = money(totalNow())
  drawTwins()
}

/** Each box has a twin for printing: plain text, because a box cuts off what it has no room for. The twin of a blank box is blank. */
function drawTwins(): void {
  for (const box of $('cover').querySelectorAll<HTMLInputElement>('.line input, textarea')) {
    if (!box.nextElementSibling?.matches('.twin')) box.after(element(html`<b class="twin" aria-hidden="true"></b>`))
    const amount = numberIn(box.value)
    box.nextElementSibling!.textContent = box.matches('.what, textarea')
      ? box.value
      : amount === null
        ? ''
        : money(amount)
  }
}
