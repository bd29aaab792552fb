// The form on which a rep claims back the cash paid for tokens (rings). It is printed twice: for the check-in, and for the box of rings.
import { money, ownName, sum, tidy, usDate } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import { sumPaid } from '../bank/rows.ts'
import { page, whenChanged } from '../state.ts'
import { pairsOf, type Pair } from './pairs.ts'

/** One of the two prints of the form on which a rep claims back cash. `copy`: what this print is for. */
const claimHtml = (copy: string, pairs: Pair[], week: string) => html`<div class="claim">
  <h3>Rings claim · ${copy}</h3>
  <p><span>Salesman: ${ownName(page.ME!)}</span><span>Date: ${usDate(week)}</span></p>
  <p class="ruled"><span>Checked By ${'_'.repeat(22)}</span><span>Territory: ${page.TERR!.name}</span></p>
  ${pairs.map(
    ({ label, count, value }) =>
      html`<p class="pair"><span>${label}:</span><b>${tidy(count)}</b><span>Total:</span><b>${money(value)}</b></p>`,
  )}
  <p class="pair all"><span>Total:</span><b>${money(sum(pairs.map(({ value }) => value)))}</b></p>
</div>`

export function wireRings(): void {
  whenChanged(['week'], () => {
    const pairs = page.ORG ? [] : pairsOf(page.CASH)
    const copies = ['copy for the check-in', 'copy for the box of rings']
    /** Cash that the check-in claims as well, for instance for services. */
    const otherCash = sum([sumPaid(page.CASH), ...pairs.map(({ value }) => -value)])
    $('cRings').hidden = !pairs.length
    $('otherCash').textContent = otherCash
      ? `Rings also claims ${money(otherCash)} of other cash, which isn't on this slip.`
      : ''
    draw($('claims'), html`${pairs.length > 0 && copies.map(copy => claimHtml(copy, pairs, page.WEEK))}`)
  })
  $('ringsPrint').addEventListener('click', () => window.print())
}
