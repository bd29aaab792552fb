// What the expenses come to while they are being typed.
import { boxOf, numberIn } from '../../page/index.ts'
import { toCents } from '../../session/index.ts'
import { $, element, html } from '../../theme/index.ts'
import { money, sum, totOf } from '../figures.ts'
import { page } from '../state.ts'
import { EXP_IDS } from './boxes.ts'
import { carriedTotal } from './carried.ts'

/** What the sheet claims as it shows. */
export const totalNow = (): number =>
  toCents(sum([...EXP_IDS.map(box => numberIn(boxOf(box).value)), totOf(page.MISC, 'amount'), carriedTotal()]))

export function retotal(): void {
  $('miscTotal').textContent = money(totOf(page.MISC, 'amount'))
  $('f_expTotal').textContent = money(totalNow())
  moneyTwins()
}

/** Whether a box for a figure holds something else. One that the keypad took is a text box, and lets anything in. */
export const hasNoFigure = (): boolean =>
  [...$('cover').querySelectorAll<HTMLInputElement>('[step]:not(#roaAmount)')].some(
    ({ value, validity }) => validity.badInput || (value.trim() !== '' && numberIn(value) === null),
  )

/** A box would cut off what it has no room for: on paper its twin stands there. Figures are money then, and a claim that nobody made is blank. */
function moneyTwins(): void {
  for (const box of $('cover').querySelectorAll<HTMLInputElement>('.line input')) {
    if (!box.nextElementSibling?.matches('.twin')) box.after(element(html`<b class="twin" aria-hidden="true"></b>`))
    const amount = numberIn(box.value)
    box.nextElementSibling!.textContent = box.matches('.what') ? box.value : amount === null ? '' : money(amount)
  }
}
