// Draws the card "Which account is each dealership?".
import { listedName } from '../../session/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import { chooseAccount } from '../build.ts'
import { page, whenChanged } from '../state.ts'
import { accountOf, hasSameWords, type Dealer } from './match.ts'

function line(dealer: Dealer): Markup {
  const { key, label, paidPeopleCount } = dealer
  const chosenId = accountOf(dealer, page.MAP, page.ACCTS)
  // The store that was found by a part of its name, and not chosen by the rep: it may be another store than the bank means.
  const likelyStore = page.ACCTS.find(
    ({ id, name }) => id === chosenId && id !== page.MAP[key] && !hasSameWords(label, name),
  )
  const option = (value: string, words: string) =>
    html`<option value="${value}"${value === (chosenId ?? '') && html` selected`}>${words}</option>`
  return html`<tr>
    <td>${label || html`<span class="muted">(no dealership on the sheet)</span>`}</td>
    <td class="n">${paidPeopleCount}</td>
    <td><select data-dealer="${key}" aria-label="Account of ${label || 'those without a dealership'}" autocomplete="off">
      ${option('', '— choose —')}${page.ACCTS.map(({ id, name, archived_at }) => option(id, listedName(name, archived_at)))}${option('skip', 'Leave these people out')}
    </select>${!chosenId && html` <span class="gold">choose one</span>`}${likelyStore && html` <span class="gold">another name: right store?</span>`}</td>
  </tr>`
}

const boxes = () => [...$('dealerRows').querySelectorAll('select')]

function drawDealers(): void {
  const focusedDealer = boxes().find(box => box === document.activeElement)?.dataset.dealer
  draw($('dealerRows'), html`${page.DEALERS.map(line)}`)
  boxes()
    .find(({ dataset }) => dataset.dealer === focusedDealer)
    ?.focus({ preventScroll: true })
  $('dealers').hidden = !page.DEALERS.length
}

export function wireDealers(): void {
  whenChanged(['paid'], drawDealers)
  $('dealerRows').addEventListener('change', event => {
    const { dataset, value } = event.target as HTMLSelectElement
    chooseAccount(dataset.dealer!, value)
  })
}
