// Handles what is typed and pressed in the picker, the list of parts to add: a quantity typed there goes onto the load ticket at once.
import { boxOf, isUnread, onDateChosen, tell } from '../../../page/index.ts'
import { $, assign } from '../../../theme/index.ts'
import { billOf, canonOf, caseOf, keyOf, oemCaseSnap, oemOf, prodOf } from '../../parts.ts'
import { page } from '../../state.ts'
import { paintCaseCell, paintLine, renderLoad, rowOf, workRow } from '../table.ts'
import { figure, isReceiving, newLine, type LoadLine } from '../ticket.ts'
import { wireLineKeys } from '../typed.ts'
import { findInPicker } from './find.ts'
import { catchUp, isComingChosen, renderPicker, setPickMode } from './list.ts'
import type { Pool } from './pools.ts'

/** The ticket's line whose quantity the part picker shows for a part. While a ticket is built, that is never the line of a special order. */
const lineFor = (part: string): LoadLine | undefined =>
  page.LROWS.find(({ part_no, special }) => keyOf(part_no) === keyOf(part) && (isReceiving() || !special))

/** Puts a part on the ticket, if it isn't there yet. Answers its line. */
function addPartToLoad(part: string): LoadLine {
  const there = lineFor(part)
  if (there) return there
  boxOf('lq').value = ''
  const line = newLine(canonOf(part), {
    demand: 0,
    forecast: 0,
    need: 0,
    have: page.VANQTY.get(keyOf(part)) ?? 0,
    cq: caseOf(part),
    why: isReceiving() ? 'Added when receiving — it was not on the ticket.' : 'Added by hand.',
  })
  page.LROWS.push(line)
  renderLoad()
  tell('loadMsg', prodOf(part) ? '' : `${billOf(part)} is not in the catalogue — check the number.`)
  return line
}

/** Takes a part off the ticket. `cell`: the cell in the part picker that shows its cases. */
function takeOffTicket(part: string, cell: Element): void {
  const line = lineFor(part)
  if (line) {
    page.LROWS = page.LROWS.filter(other => other !== line)
    renderLoad()
  }
  paintCaseCell(cell, { cq: caseOf(part) }, '')
}

/**
 * Puts the quantity that is typed in the part picker onto the ticket. `isDone`: the box was left, or an arrow pressed. Until then more digits may
 * follow, so nothing is rounded or taken off the ticket.
 */
function pickRequest(part: string, box: HTMLInputElement, isDone: boolean): void {
  if (!page.LOAD || isReceiving()) return
  const [typed, cell] = [box.value, box.closest('tr')!.querySelector('.case')!]
  if (figure(typed) <= 0 && !isUnread(box)) return isDone ? takeOffTicket(part, cell) : undefined
  const line = addPartToLoad(part)
  // The manufacturer that bills the part, if one does, and the units in a case.
  const [oem, size] = [oemOf(part), line.cq ?? 0]
  // The quantity to request. That of an OEM part is rounded up to whole cases once the box was left.
  const qty = isDone && oem && size > 1 ? oemCaseSnap(figure(typed), size) : figure(typed)
  const value = qty === figure(typed) ? typed : String(qty)
  if (value !== typed)
    tell('loadMsg', `${billOf(part)} is ${oem} — whole cases of ${size}, so ${typed} became ${qty}.`, 'busy')
  // The box gets the number only if it holds another one. Otherwise, the “0.” of a number that is being typed would vanish.
  if (box.value !== value) box.value = value
  assign(line, { request: value, from: 'manual' })
  const ticketBox = rowOf(line)?.querySelector<HTMLInputElement>('[data-box]')
  if (ticketBox) ticketBox.value = value
  paintLine(line)
  paintCaseCell(cell, line, box.value)
}

/** The part in whose row something was typed or pressed. */
const partAt = (target: EventTarget | null) => (target as Element).closest<HTMLElement>('[data-part]')!.dataset.part!

function onPress({ target }: Event): void {
  const button = (target as Element).closest('button')
  if (!button) return
  const row = button.closest('tr')!
  workRow(row)
  if (button.dataset.unasked !== undefined)
    return rowOf(addPartToLoad(partAt(row)))
      ?.querySelector<HTMLInputElement>('[data-box]')
      ?.focus()
  const box = row.querySelector<HTMLInputElement>('[data-box]')!
  box.value = button.dataset.to!
  pickRequest(partAt(row), box, true)
}

function wireSearch(): void {
  $('lpFind').addEventListener('input', () => findInPicker(0))
  $('lpFind').addEventListener('keydown', event => {
    if (event.key === 'Enter') findInPicker(event.shiftKey ? -1 : 1)
    else if (event.key === 'ArrowDown') $('lpBody').querySelector<HTMLInputElement>('.found [data-box]')?.focus()
    else return
    event.preventDefault()
  })
}

export function wirePicker(): void {
  const rows = $('lpBody')
  rows.addEventListener('focusin', ({ target }) => workRow((target as Element).closest('tr')!))
  rows.addEventListener('input', ({ target }) => pickRequest(partAt(target), target as HTMLInputElement, false))
  wireLineKeys(rows, box => pickRequest(partAt(box), box, true))
  rows.addEventListener('focusout', ({ relatedTarget }) => {
    if (!rows.contains(relatedTarget as Node | null)) catchUp()
  })
  rows.addEventListener('click', onPress)
  $('lps').addEventListener('input', renderPicker)
  $('lPools').addEventListener('click', ({ target }) => {
    const { pool } = (target as Element).closest<HTMLElement>('[data-pool]')?.dataset ?? {}
    if (pool) void setPickMode(pool as Pool)
  })
  $('lPick').addEventListener('click', () => {
    $('lPicker').hidden = !$('lPicker').hidden
    if ($('lPicker').hidden) return
    $('lps').focus()
    void setPickMode()
  })
  onDateChosen('loadThru', () => {
    if (isComingChosen()) void setPickMode()
  })
  wireSearch()
}
