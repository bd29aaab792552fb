// The list of what is on board.
import { boxOf, tellSum } from '../../page/index.ts'
import { rnIsoOf, rnKeypad, sum } from '../../session/index.ts'
import { $, counted, device, draw, html, type Markup } from '../../theme/index.ts'
import { tidy } from '../figures.ts'
import { billOf, containsOf, keyOf, nameOf } from '../parts.ts'
import { canWrite, page, whenChanged, type OnHand } from '../state.ts'
import { handMatches, searchAnswer } from './search.ts'

function row({ part_no, on_hand, last_moved }: OnHand): Markup {
  const [bill, contains, level] = [billOf(part_no), containsOf(part_no), page.PAR.get(keyOf(part_no))?.par]
  return html`<tr data-part="${part_no}">
    <td class="mono">${bill}</td><td>${nameOf(part_no)}</td><td class="contains" title="${contains}">${contains}</td>
    <td class="n${on_hand < 0 && ' bad'}">${tidy(on_hand)}</td><td class="moved muted">${last_moved && rnIsoOf(new Date(last_moved))}</td>
    ${
      !page.WH &&
      html`<td class="n level"><input type="number" min="0" step="any" inputmode="decimal" autocomplete="off" class="num" data-level value="${tidy(level)}"
      placeholder="none" title="Stock level for ${bill}: what a full van carries. Blank means none." aria-label="Stock level for ${bill}"></td>`
    }</tr>`
}

/** Notices in the card's heading, which shows even when the card is folded. */
const notices: (() => Markup | string | false)[] = []
export const addNotice = (notice: () => Markup | string | false): void => void notices.push(notice)

function countCalled(): Markup | false {
  const day = new Date(page.COUNT_OPEN?.opened_at ?? NaN)
  if (page.WH || !page.COUNT_OPEN) return false
  return html`<span class="pill gold">Count called${!Number.isNaN(day.getTime()) && ` ${day.getMonth() + 1}/${day.getDate()}`} — count the van and post it</span>`
}

export function drawHeading(): void {
  const aboard = page.HAND.filter(({ on_hand }) => on_hand > 0).length
  draw(
    $('handHead'),
    html`On hand${page.HAND.length > 0 && ` · ${counted(aboard, 'part')} on hand`} ${countCalled()} ${notices.map(notice => notice())}`,
  )
}

export function renderHand(): void {
  const query = boxOf('handQ').value
  const [found, moved] = [handMatches(query), page.HAND.filter(({ on_hand }) => on_hand !== 0)]
  const rows = found ?? (page.HAND_ALL ? page.HAND : moved)
  const zeros = page.HAND.length - moved.length
  $('handAnswer').hidden = !found
  if (found) draw($('handAnswer'), searchAnswer(query, found))
  $('handAll').hidden = !zeros && !page.HAND_ALL
  $('handAll').textContent = page.HAND_ALL ? 'On hand' : 'Show all'
  $('handAll').title = page.HAND_ALL
    ? 'Only the parts with stock on the van'
    : `Every part this van has carried${zeros ? `, ${zeros} of them at zero` : ''}`
  drawHeading()
  draw(
    $('handSub'),
    page.UNREAD
      ? html`<span class="msg">Could not read the stock: ${page.UNREAD}</span>`
      : html`${page.HAND.length > 0 && 'What the ledger says is on board. Counted, loaded, sold and returned all add up to this.'}`,
  )
  $('handEmpty').hidden = rows.length > 0 || !!found || !!page.UNREAD
  draw(
    $('handEmpty'),
    page.HAND.length
      ? html`Nothing is on the van right now. <b>Show all</b> to see the ${counted(zeros, 'part')} sitting at zero.`
      : page.WH || page.COUNT_OPEN
        ? html`Nothing has moved in this inventory yet. <b>Count it</b> to put the opening numbers in — that is the same document you will use every month.`
        : html`Nothing has moved in this inventory yet. Before the first sale, press <b>Load</b>, or ask a distributor admin to open a count under Home › Inventory.`,
  )
  $('handTable').hidden = !rows.length
  draw($('handRows'), html`${rows.map(row)}`)
  rnKeypad.claim($('handRows'))
  tellSum('hParts', moved.length, 'part carried', 'parts carried')
  tellSum('hUnits', sum(page.HAND.map(({ on_hand }) => on_hand)), 'unit')
  $('hBelow').textContent = String(page.HAND.filter(({ on_hand }) => on_hand < 0).length)
  $('setLevels').hidden = !!page.WH || !canWrite() || !page.HAND.some(({ on_hand }) => on_hand > 0)
}

/** Whether somebody is typing a stock level. Then the list is not redrawn, because that would lose the figure. */
const isTyping = () => !!document.activeElement?.matches('#handRows input')

export function wireHand(): void {
  whenChanged(['hand'], () => {
    if (!isTyping()) renderHand()
  })
  $('handQ').addEventListener('input', renderHand)
  $('handQ').addEventListener('keydown', event => {
    if (event.key !== 'Escape' || !boxOf('handQ').value) return
    boxOf('handQ').value = ''
    renderHand()
  })
  $('handAll').addEventListener('click', () => {
    page.HAND_ALL = !page.HAND_ALL
    device.write('rnHandAll', page.HAND_ALL ? '1' : '0')
    renderHand()
  })
}
