// Draws the Incentives card: the account's incentive money, notes about the week, and a section for each group of people.
import { clipFarRows, drawAround, isUnread } from '../../page/index.ts'
import { contains, rnKeypad } from '../../session/index.ts'
import { $, assign, draw, element, html, withAnd, type Markup } from '../../theme/index.ts'
import { accountWith } from '../state.ts'
import { GROUP_TITLE, seedPrompt } from './build.ts'
import { gridOf, partsGrid, partsHint, peopleCount } from './grids.ts'
import { headingOf } from './headings.ts'
import { paintSections, paintSums, paintTotals, totalsOnScreen } from './paint.ts'
import { drawPot } from './pot.ts'
import {
  cardContent,
  colMethod,
  COUNTED,
  isCounted,
  payOf,
  REBATE,
  spiff,
  textAt,
  whenRedrawn,
  type CountedGroup,
  type Group,
} from './state.ts'
import { totalsOf } from './totals.ts'
import { weekNotes } from './week.ts'

/** Each function draws something above the grids, such as questions about a commission report, or returns false if there is nothing to show. */
let sectionsAbove: (() => Markup | false)[] = []
export const setSections = (sections: typeof sectionsAbove): void => {
  sectionsAbove = sections
}

/** What is typed into the search box of each section. */
const searchTexts = new Map<Group, string>()

/**
 * The ways to pay a group, by their value in the account's settings. Without one (`''`), some tokens are paid in cash and everything else by card.
 */
export const PAY_METHODS = { '': 'Pay: cash + card', card: 'Pay: card only', cash: 'Pay: cash only' }

const headingHint = 'Click a heading to rename it, change its rate, or remove the column.'
/** The sentence below a section's title: how this group is counted and paid. */
function sectionIntro(group: Group): string {
  if (group === 'parts') return 'One pot, split between the counter staff.'
  if (group === 'advisor') return `Rates were copied from this account’s price list and don’t follow it. ${headingHint}`
  // The headings of the tokens that are paid by card, such as those of a car maker.
  const cardTokens = spiff.COLS[group]
    .filter(column => isCounted(column) && colMethod(column, group) === 'card')
    .map(headingOf)
  const payWords = {
    card: 'Everything here, tokens too, goes on the Wisely card.',
    cash: 'Everything here is paid in cash at the shelf.',
    none: `Tokens are cash at the shelf${cardTokens.length > 0 ? `, except ${withAnd(cardTokens)}: those go on the card` : ''}.`,
  }
  return `${payWords[payOf(group) ?? 'none']} ${headingHint}`
}

/** The controls above a group's grid: a list of the ways to pay the group, and buttons that change its columns. */
function groupControls(group: CountedGroup): Markup {
  const payMethod = payOf(group) ?? ''
  const groupWords = GROUP_TITLE[group].toLowerCase()
  return html`<select data-pay="${group}" aria-label="How ${groupWords} are paid"
      title="How this account pays its ${groupWords}: some tokens in cash and the rest on the card, everything on the Wisely card, or everything in cash">${Object.entries(
        PAY_METHODS,
      ).map(
        ([value, words]) => html`<option value="${value}"${value === payMethod && html` selected`}>${words}</option>`,
      )}</select>
    <button type="button" class="btn" data-act="addColumn">+ Column</button>
    ${
      group === 'advisor' &&
      html`<button type="button" class="btn" id="spRebuild" data-act="rebuild" title="Choose again between counting by service and by spiff amount">Rebuild…</button>`
    }`
}

/** A box for the dollars that the parts people have to share. */
const potBox = (id: string, words: string, amount: number) =>
  html`<label class="f">${words}<input data-number inputmode="decimal" autocomplete="off" class="num" id="${id}" value="${amount.toFixed(2)}"></label>`

const partsControls =
  () => html`<button type="button" class="btn" id="spEven" data-act="splitEvenly">Split evenly</button>
  ${potBox('spPotIn', 'Spiff pot', spiff.DMS_POT.spiff)}${potBox('spPotOem', 'OEM pot', spiff.DMS_POT.oem)}`

/** The two sums beside a section's title, for ordinary incentives and for car makers' money. They are hidden until `paintPots` fills them in. */
const potPills = (group: Group) =>
  html`<span id="spPot_${group}"><span class="pill" hidden> </span> <span class="pill" hidden> </span></span>`

/** The section of one group. While it is shut its boxes are not drawn: a store may have hundreds. */
function groupSection(group: Group): Markup {
  const isOpen = spiff.SECT_OPEN.has(group)
  const headcount = peopleCount(group)
  // The parts people have no counts to add up.
  const totals = group === 'parts' ? null : totalsOf(group)
  if (totals) totalsOnScreen.set(group as CountedGroup, totals)
  const grid = isOpen && (totals ? gridOf(group as CountedGroup, totals) : partsGrid())
  return html`<section data-group="${group}" class="${!isOpen && 'shut'}">
    <div class="sect" data-act="fold"><h3><button type="button" aria-expanded="${String(isOpen)}">${GROUP_TITLE[group]}</button></h3>
      <span class="muted">${headcount > 0 && (headcount === 1 ? '1 person' : `${headcount} people`)}</span>
      ${potPills(group)}</div>
    ${
      isOpen &&
      html`<p class="sub">${sectionIntro(group)}</p>
      <div class="row"><input type="search" id="spFind_${group}" data-find="${group}" placeholder="Find a person" aria-label="Find a person among ${GROUP_TITLE[group].toLowerCase()}"
        value="${searchTexts.get(group)}">${group === 'parts' ? partsControls() : groupControls(group)}</div>
      <p id="spNote_${group}" class="msg gold" role="status"></p>
      <div id="spGrid_${group}" class="grid" tabindex="-1">${grid}</div>
      ${group === 'parts' && html`<p id="spPartHint" class="sub">${partsHint()}</p>`}`
    }</section>`
}

const rebateBox = (): Markup => html`<h3>Rebate to the account</h3>
  <p class="sub">One payment to ${accountWith(spiff.FOR)?.name ?? 'this account'}, which splits it internally. No individual payees.</p>
  <label class="f">Amount<input type="text" inputmode="decimal" autocomplete="off" class="num" id="sp_rebate" data-key="${REBATE}" value="${textAt(REBATE)}"></label>`

function cardBody(): Markup {
  switch (cardContent()) {
    case 'failed':
      return html`${spiff.FAILED && html`<p class="msg">Could not read the incentives: ${spiff.FAILED}</p>`}`
    case 'rebate':
      return rebateBox()
    case 'build':
      return seedPrompt(spiff.SEED!)
    case 'grids':
      return html`${sectionsAbove.map(draws => draws())}${COUNTED.map(groupSection)}${peopleCount('parts') > 0 && groupSection('parts')}`
  }
}

/** The week that the card showed when it was drawn last. */
let drawnWeek: string | null = null

/** Redraws the card's body, but keeps the box in use, what is selected in it, and how far each grid is scrolled. */
function drawInPlace(host: HTMLElement): void {
  // Dollars that are no number, such as 12+3, are in their boxes only. They stay there while the card shows the same week.
  const unread = [...host.querySelectorAll<HTMLInputElement>('[data-number]')].filter(
    box => drawnWeek === spiff.SHOWN_WEEK && isUnread(box),
  )
  drawnWeek = spiff.SHOWN_WEEK
  const focused = document.activeElement as HTMLElement | null
  // Finds the element with the focus again after the redraw; blank if somebody is elsewhere on the page.
  const key = host.contains(focused) ? (focused!.dataset.key ?? focused!.id) : ''
  const boxSelector = `[data-key="${key}"], [id="${key}"]`
  const scrollPlaces = [...host.querySelectorAll('.grid')].map(({ id, scrollLeft, scrollTop }) => ({
    id,
    scrollLeft,
    scrollTop,
  }))
  // A press beside the boxes gives the focus to the whole grid, in Safari also a press on a button in it. The grid itself is drawn anew.
  const isBoxKept = !!key && !focused!.matches('.grid') && drawAround(host, cardBody(), boxSelector)
  if (!isBoxKept) draw(host, cardBody())
  for (const { id, value } of unread) assign(document.getElementById(id) ?? {}, { value })
  prepareGrids(host)
  for (const { id, ...place } of scrollPlaces) Object.assign(document.getElementById(id) ?? {}, place)
  if (key && !isBoxKept) host.querySelector<HTMLElement>(boxSelector)?.focus({ preventScroll: true })
}

/** Shows only the people whose name contains what is typed in the section's search box. The totals still count everybody. */
function applyFind(group: Group): void {
  const sought = searchTexts.get(group)?.trim() ?? ''
  const rows = [...document.querySelectorAll<HTMLElement>(`#spGrid_${group} tbody tr`)]
  for (const row of rows) row.hidden = !!sought && !contains(row.querySelector('.who')!.textContent, sought)
  const hidden = rows.filter(row => row.hidden).length
  const note = document.getElementById(`spNote_${group}`)
  if (note)
    note.textContent = sought
      ? `${rows.length - hidden} shown, ${hidden} hidden — the totals below still count everybody.`
      : ''
}

export function searchSection(group: Group, text: string): void {
  searchTexts.set(group, text)
  applyFind(group)
}

/**
 * Prepares grids that were just drawn. On a touch screen their boxes use our keypad, except the dollars of the parts people: those use the device's
 * own.
 */
function prepareGrids(host: HTMLElement): void {
  for (const grid of host.querySelectorAll('.grid')) {
    if (grid.id !== 'spGrid_parts') rnKeypad.claim(grid)
    const rows = [...grid.querySelectorAll<HTMLElement>('tbody tr')]
    // Until it is known which rows show, only the first are painted: sixty take a tablet a second.
    for (const row of rows.slice(24)) row.classList.add('far')
    clipFarRows(rows)
  }
}

/** Opens or shuts a section, and redraws only that: the others may hold hundreds of boxes. */
export function foldSection(group: Group): void {
  if (!spiff.SECT_OPEN.delete(group)) spiff.SECT_OPEN.add(group)
  const next = element(groupSection(group))
  $('spiffBody').querySelector(`section[data-group=${group}]`)!.replaceWith(next)
  prepareGrids(next)
  applyFind(group)
  paintSections()
  next.querySelector('button')!.focus({ preventScroll: true })
}

/** Draws the card's body, whatever it shows now, and the notes above it. */
function drawGrids(): void {
  const host = $('spiffBody')
  drawInPlace(host)
  for (const group of [...COUNTED, 'parts'] as const) if (searchTexts.get(group)) applyFind(group)
  draw($('spiffWeekNote'), html`${weekNotes().map(note => html`<p>${note}</p>`)}`)
  paintSums()
  window.rnPaintSaves?.()
}

function drawCard(): void {
  // Clears the search boxes, unless somebody is typing in one: the card is also redrawn when a save has ended, for instance.
  if (!document.activeElement?.matches('[data-find]')) searchTexts.clear()
  drawPot()
  drawGrids()
}

export function wireDrawing(): void {
  whenRedrawn(['card'], drawCard)
  whenRedrawn(['grids'], drawGrids)
  whenRedrawn(['totals'], paintTotals)
}
