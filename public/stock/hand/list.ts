// Draws the list of what the van or the warehouse has in stock.
import { afterPress, boxOf, drawRows, tellSum } from '../../page/index.ts'
import { rnIsoOf, rnKeypad, sum } from '../../session/index.ts'
import { $, counted, device, draw, html, type Markup } from '../../theme/index.ts'
import { tidy } from '../figures.ts'
import { billOf, containsOf, keyOf, nameOf } from '../parts.ts'
import { canWrite, page, whenChanged, type OnHand } from '../state.ts'
import { handMatches, searchAnswer } from './search.ts'

/** Stock levels that are being saved, as they were typed, by part. The list shows them in place of those on file. */
export const SAVING = new Map<string, string>()

function row({ part_no, on_hand, last_moved }: OnHand): Markup {
  const [bill, contains, key] = [billOf(part_no), containsOf(part_no), keyOf(part_no)]
  const level = SAVING.get(key) ?? tidy(page.PAR.get(key)?.par)
  return html`<tr data-id="${part_no}" data-part="${part_no}">
    <td class="mono">${bill}</td><td>${nameOf(part_no)}</td><td class="contains"><span title="${contains}">${contains}</span></td>
    <td class="n${on_hand < 0 && ' bad'}">${tidy(on_hand)}</td><td class="moved muted">${last_moved && rnIsoOf(new Date(last_moved))}</td>
    ${
      !page.WH &&
      html`<td class="n level"><input data-number min="0" inputmode="decimal" autocomplete="off" class="num" data-level value="${level}"
      placeholder="none" title="Stock level for ${bill}: what a full van carries. Blank means none." aria-label="Stock level for ${bill}"></td>`
    }</tr>`
}

/** Functions that answer notices for the heading “On hand”, which shows even while the list below it is folded away. */
const notices: (() => Markup | string | false)[] = []
/** Has the heading “On hand” show a notice whenever `notice` answers one. */
export const addNotice = (notice: () => Markup | string | false): void => void notices.push(notice)

function countCalledNotice(): Markup | false {
  const day = new Date(page.COUNT_OPEN?.opened_at ?? NaN)
  if (page.WH || !page.COUNT_OPEN) return false
  const called = html`Count called${!Number.isNaN(day.getTime()) && ` ${day.getMonth() + 1}/${day.getDate()}`}`
  return page.COUNTED
    ? html`<span class="pill">${called} — ${counted(page.COUNTED, 'part')} counted since</span>`
    : html`<span class="pill gold">${called} — count the van and post it</span>`
}

export function drawHeading(): void {
  const aboard = page.HAND.filter(({ on_hand }) => on_hand > 0).length
  draw(
    $('handHead'),
    html`On hand${page.HAND.length > 0 && ` · ${counted(aboard, 'part')} on hand`} ${countCalledNotice()} ${notices.map(notice => notice())}`,
  )
}

/** Whether the stock has changed while the list was not redrawn, because somebody was typing in it. */
let isBehind = false

export function renderHand(): void {
  isBehind = false
  const query = boxOf('handQ').value
  // `found`: the parts that match the search; null while nothing is sought.
  const [found, notAtZero] = [handMatches(query), page.HAND.filter(({ on_hand }) => on_hand !== 0)]
  const rows = found ?? (page.HAND_ALL ? page.HAND : notAtZero)
  // How many parts the van has carried before and has none of now.
  const zeros = page.HAND.length - notAtZero.length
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
  drawRows($('handRows'), html`${rows.map(row)}`)
  rnKeypad.claim($('handRows'))
  tellSum('hParts', notAtZero.length, 'part carried', 'parts carried')
  tellSum('hUnits', sum(page.HAND.map(({ on_hand }) => on_hand)), 'unit')
  $('hBelow').textContent = String(page.HAND.filter(({ on_hand }) => on_hand < 0).length)
  $('setLevels').hidden = !!page.WH || !canWrite() || !page.HAND.some(({ on_hand }) => on_hand > 0)
}

/** Whether somebody is typing a stock level. Then the list is not redrawn, because that would lose the figure. */
const isTyping = () => !!document.activeElement?.matches('#handRows input')

/**
 * Redraws the list once nobody types in it any more, if the stock has changed meanwhile. This waits for the end of a press: only then is the stock
 * level saved that was typed in the box before.
 */
export const catchUp = (): void =>
  afterPress($('handRows'), () => {
    if (isBehind && !isTyping()) renderHand()
  })

export function wireHand(): void {
  whenChanged(['hand'], () => {
    isBehind = true
    catchUp()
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
