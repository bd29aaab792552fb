// Draws the sheet on which the warehouse notes what it has pulled for a load.
import { drawRows, linesNoted } from '../../page/index.ts'
import { rnIsAdmin, rnKeypad, tidy } from '../../session/index.ts'
import { $, counted, draw, html, type Markup } from '../../theme/index.ts'
import { page, type Load } from '../state.ts'
import { totals } from './figures.ts'
import { dropTyped, isShort, isSigned, isUnpulledAddition, pulledQty, type PullLine } from './lines.ts'
import { hasRidersLeft, renderLoadRiders } from './riders.ts'

/** Whether this person can change the quantities: only somebody who may pull loads can, and only until a second person has signed. */
export const isEditable = (): boolean => page.CAN.pull && !isSigned(page.DOC!)
/** Whether a line that was added after the ticket was written is still to be fetched. Once a second person has signed the load, nothing is. */
const isToFetch = (line: PullLine): boolean => isUnpulledAddition(line) && !isSigned(page.DOC!)

/** Who asks to discard the load; null if nobody does, or if the load is on the van already. */
export function whoAsksDiscard({ id, status }: Load): string | null {
  const ask = status === 'posted' ? undefined : page.DISCARD_ASKS.get(id)
  return ask ? ask.discard_requested_by_name || 'The rep' : null
}

function stateOf({ status, verified_at, pulled_at, pulled_by, notes }: Load): Markup {
  if (status === 'posted') return html`Posted — this load is on the van.`
  const noted = linesNoted(notes)
  if (!page.LINES.length && noted > 0) {
    return html`<span class="gold">${
      `This ticket was saved as ${counted(noted, 'line')} and holds NONE — its lines were never written. There is nothing to pull; ` +
      'the rep has to open it on the Inventory tab, add the parts again and save (or discard it and build the load again).'
    }</span>`
  }
  if (verified_at) {
    return page.POST_ON_VERIFY === false
      ? html`Verified. The rep receives it onto the van from Inventory.`
      : html`Verified. Nothing left to do here.`
  }
  if (!pulled_at) return html`Enter what you actually pulled — short is fine, it is recorded either way.`
  // In a small house, the admin who has pulled the load may be the only one who can verify loads.
  const mayBeAlone = pulled_by === page.ME!.id && rnIsAdmin(page.ME!.role)
  return html`Pulled. It needs a second pair of eyes before it goes on the van.${
    mayBeAlone && ' If nobody else can verify it, the rep has to press Receive on Inventory.'
  }`
}

/** The line below the title: the state of the load, and whether somebody asks to discard it. */
function headLine(load: Load): Markup {
  // Who asks to discard the load; null if nobody does.
  const name = whoAsksDiscard(load)
  const at = name && page.DISCARD_ASKS.get(load.id)!.discard_requested_at
  const when =
    at && new Date(at).toLocaleString('en-US', { month: 'numeric', day: 'numeric', hour: 'numeric', minute: '2-digit' })
  return html`${stateOf(load)}${name && html` <b class="gold">${name} asked to discard this load${when && ` on ${when}`}.</b>`}`
}

/** The total of each part that is on several lines. These stay apart, because lines added after the ticket was written are fetched separately. */
function totalsByPart(): Map<string, number> {
  const quantities = new Map<string, number[]>()
  for (const { part_no, qty_requested } of page.LINES) {
    const key = (part_no ?? '').toUpperCase()
    quantities.set(key, [...(quantities.get(key) ?? []), qty_requested])
  }
  return new Map(
    [...quantities]
      .filter(([, asked]) => asked.length > 1)
      .map(([key, asked]) => [key, asked.reduce((sum, qty) => sum + qty)]),
  )
}

/** What a line says below the part's name. `sum`: the part's total, if several lines request it. */
function remarksOn(line: PullLine, sum: number | undefined): string {
  const { note, added_at, pulled_at, pulled_by_name, bill_no } = line
  const added = pulled_at
    ? `added later, pulled${pulled_by_name ? ` by ${pulled_by_name}` : ''}`
    : `added after this ${page.DOC!.pulled_at ? 'load was pulled' : 'ticket was written'}`
  return [note, added_at && added, sum !== undefined && `${bill_no} totals ${tidy(sum)} on this load`]
    .filter(Boolean)
    .join(' · ')
}

/** For instance “2.5 of 12/case”. */
const casesOf = (line: PullLine): string =>
  line.case_qty ? `${tidy((pulledQty(line) / line.case_qty).toFixed(2))} of ${line.case_qty}/case` : '—'

function row(line: PullLine, sum: number | undefined): Markup {
  const { id, bill_no, description, qty_requested, pulled } = line
  const remarks = remarksOn(line, sum)
  const box = html`<input data-number min="0" inputmode="decimal" autocomplete="off" class="num" value="${pulled}" aria-label="Pulled: ${bill_no}">`
  return html`<tr data-id="${id}">
    <td class="mono">${bill_no}</td><td>${description}${remarks && html`<small class="gold">${remarks}</small>`}</td><td class="n muted">${tidy(qty_requested)}</td>
    <td class="n noprint${isShort(line) && ' short'}">${isEditable() ? box : pulled}</td><td class="n cases">${casesOf(line)}</td></tr>`
}

/** Redraws what depends on a line's box, while somebody is typing in it. */
export function paintLine(line: PullLine, box: HTMLElement): void {
  box.closest('td')!.classList.toggle('short', isShort(line))
  box.closest('tr')!.querySelector('.cases')!.textContent = casesOf(line)
  totals()
}

/** Whether this person may verify the load, and what the button says about that. */
function verifyHint({ pulled_at, pulled_by }: Load): { may: boolean; title: string } {
  if (!page.CAN.verify) return { may: false, title: 'Your role cannot verify a pull.' }
  if (!pulled_at) return { may: false, title: 'It has to be pulled before anyone can verify it.' }
  if (pulled_by === page.ME!.id) return { may: false, title: 'You pulled this load, so somebody else verifies it.' }
  return {
    may: true,
    title:
      page.POST_ON_VERIFY === false
        ? 'Verify it — the rep then receives it onto the van from Inventory.'
        : 'Verify it — this puts the stock on the rep’s van.',
  }
}

export function drawControls(): void {
  const load = page.DOC!
  const { may: mayVerify, title } = verifyHint(load)
  const isToPull = !load.pulled_at || hasRidersLeft(load.id)
  $('sheetPull').hidden = !isEditable() || !isToPull
  for (const id of ['sheetSave', 'extraRow', 'addedPull']) $(id).hidden = !isEditable()
  $('sheetDiscard').hidden = !page.CAN.pull || !whoAsksDiscard(load)
  const verify = $<HTMLButtonElement>('sheetVerify')
  verify.hidden = isSigned(load)
  verify.disabled = !mayVerify
  verify.title = title
  // Of the buttons for pulling and verifying, only one is filled with color: the one for the next step.
  verify.classList.toggle('go', mayVerify && !!$('sheetPull').hidden)
}

/** Draws the head of the card with lines that were added after the ticket was written. `n`: how many of them are still to be fetched. */
function drawAdditions(n: number): void {
  $('addedCard').hidden = !n
  $('addedTitle').textContent = `Added since this ${page.DOC!.pulled_at ? 'load was pulled' : 'ticket was written'}`
  $('addedSub').textContent = `${counted(n, 'line')} to fetch. Marking them pulled moves them up into the sheet above.`
}

/** Called when the list of loads (`QUEUE`) was read again: redraws the load on the screen as the list has it now. */
export function takeFromQueue(): void {
  page.DOC = page.QUEUE.find(({ id }) => id === page.DOC!.id) ?? page.DOC
  render()
}

export function render(): void {
  if (!isEditable()) page.LINES.forEach(dropTyped)
  // The totals of the parts that are on several lines, by part number.
  const partTotals = totalsByPart()
  const rows = (lines: PullLine[]) =>
    html`${lines.map(line => row(line, partTotals.get((line.part_no ?? '').toUpperCase())))}`
  const added = page.LINES.filter(isToFetch)
  draw($('sheetSub'), headLine(page.DOC!))
  drawRows($('sheetRows'), rows(page.LINES.filter(line => !isToFetch(line))))
  drawRows($('addedRows'), rows(added))
  rnKeypad.claim($('v-sheet'))
  drawAdditions(added.length)
  drawControls()
  renderLoadRiders()
  totals()
}
