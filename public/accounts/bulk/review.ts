// The list of runsheets that somebody imports: a row for each store's card, with what can be chosen there before anything is written.
import { boxOf, tell } from '../../page/index.ts'
import { $, assign, counted, draw, html, type Markup } from '../../theme/index.ts'
import { page } from '../state.ts'
import {
  cardsToImport,
  isImportable,
  mayImportMore,
  otherWithNumber,
  toggleTwin,
  type ReviewedCard,
  type ReviewRow,
} from './cards.ts'
import { proposeMissingAccounts, renderEquipment, wireEquipment } from './equipment/review.ts'
import { becomesCell, cells, effectsOf, isFillable, lacksNumber, listNote, listOptions, numberNote } from './line.ts'
import { drawUnknownParts, wireUnknownParts } from './parts-block.ts'
import { bulk, onFile, whileBusy } from './state.ts'
import { runImport } from './write.ts'

/** The cards that can be imported, ticked or not: all that are not skipped. */
const reviewedCards = () => bulk.CARDS.filter(isImportable)
/** Cards that have no price list yet, and can be given one. */
const cardsWithoutList = () => reviewedCards().filter(row => !row.list && isFillable(row))

const cardRow = (row: ReviewRow, i: number): Markup =>
  html`<tr data-row="${i}" class="${!isImportable(row) && 'off'}">${cells(row)}</tr>`

function summary(): Markup {
  const ready = reviewedCards().length
  const skipped = bulk.CARDS.length - ready
  return html`<p><b>${counted(ready, 'card')} ready${skipped > 0 && ` · ${skipped} skipped`}.</b>
    Fill in what you can — anything left blank stays blank, and you can come back to it.</p>`
}

const giveListsHtml = (): Markup => html`
  <span>${counted(cardsWithoutList().length, 'card')} without a price list · give them</span>
  <select id="listForAll" aria-label="Price list for all of them"><option value="">choose a list</option>${listOptions()}</select>
  <button type="button" class="btn" id="applyList">Apply</button>`

/** Cards of earlier years for which somebody may still choose to import more than their calls. */
const cardsOfEarlierYears = () => reviewedCards().filter(row => mayImportMore(row, bulk.CARDS))

const takeAllTick = (): Markup => html`<label class="tick"><input type="checkbox" id="allWhole">
  <span>${cardsOfEarlierYears().length} cards are from earlier years · take their prices, shelves and people, too</span></label>`

const managersNote = html`<p class="sub"><b>Check the managers afterwards.</b> The card labels both contacts just “Manager” and never says which is
  service and which is parts. The first goes into Service, the second into Parts — that is the usual order, not something the card records.</p>`

const cardReview = (): Markup => html`<section id="cardReview" class="card">
  ${summary()}
  <div id="noLists" class="row"></div>
  <div id="olderCards" class="row"></div>
  <table class="review" data-nosort>
    <thead><tr><th><span class="only-heard">Import</span></th><th>Account</th><th>What happens</th><th>Account #</th><th>Price list</th><th>Managers</th><th>Spiff tab</th></tr></thead>
    <tbody id="cardRows">${bulk.CARDS.map(cardRow)}</tbody>
  </table>
  <div id="unknownParts" hidden></div>
  ${reviewedCards().some(({ card }) => card.service_manager || card.parts_manager) && managersNote}
  <div id="bulkLog" class="log" role="log" hidden></div>
  <div id="bulkBanner" class="card" hidden></div>
  <div class="saves">
    <div class="row">
      <button type="button" id="bulkImport" class="btn go"></button>
      <button type="button" id="bulkAgain" class="btn">Choose different files</button>
      <span id="bulkMsg" class="msg" role="status"></span>
    </div>
    <progress id="importBar" hidden aria-label="How far the import is"></progress>
  </div>
</section>`

/** Shows on the button how many accounts would be imported. */
function drawImportButton(): void {
  const button = $<HTMLButtonElement>('bulkImport')
  const cards = cardsToImport(bulk.CARDS).length
  button.textContent = `Import ${counted(cards, 'account')}`
  button.disabled = !cards
}

function drawListForAll(): void {
  const host = $('noLists')
  host.hidden = !cardsWithoutList().length || !page.LISTS.length
  draw(host, host.hidden ? html`` : giveListsHtml())
}

/** Draws one tick box that sets the ticks of all cards of earlier years at once. */
function drawTickForOlder(): void {
  const [host, cards] = [$('olderCards'), cardsOfEarlierYears()]
  const isFocused = host.contains(document.activeElement)
  host.hidden = cards.length < 2
  draw(host, host.hidden ? html`` : takeAllTick())
  if (host.hidden) return
  // `wanted`: how many cards of earlier years are ticked to be imported whole.
  const [box, wanted] = [boxOf('allWhole'), cards.filter(({ isWhole }) => isWhole).length]
  assign(box, { checked: wanted === cards.length, indeterminate: wanted > 0 && wanted < cards.length })
  if (isFocused) box.focus({ preventScroll: true })
}

/** Redraws what each card would change. That depends on the answers about part numbers, and on which cards are ticked. */
function drawEffects(): void {
  for (const host of $('cardRows').querySelectorAll('.effects')) {
    const { at, row } = rowAt(host)
    if (at.querySelector<HTMLInputElement>('[data-no]')!.disabled === isFillable(row)) draw(at, cells(row))
    draw(at.querySelector('.effects')!, html`${effectsOf(row)}`)
  }
}

/** Redraws those parts of the page that depend on more than one card. */
function drawShared(): void {
  drawUnknownParts()
  drawEffects()
  drawListForAll()
  drawTickForOlder()
  drawImportButton()
}

function drawRows(): void {
  draw($('cardRows'), html`${bulk.CARDS.map(cardRow)}`)
  drawShared()
}

/** Draws all that was read from the dropped files. `clear`: what the button “Choose different files” does. */
export function renderCards(clear: () => void): void {
  draw($('bulkOut'), html`${bulk.CARDS.length > 0 && cardReview()}${renderEquipment()}`)
  wireEquipment()
  if (!bulk.CARDS.length) return
  $('cardReview').addEventListener('input', () => {
    bulk.isTyped = true
  })
  wireUnknownParts()
  $('unknownParts').addEventListener('input', drawEffects)
  wireRows()
  drawShared()
  $('noLists').addEventListener('click', ({ target }) => {
    const list = $<HTMLSelectElement>('listForAll').value
    if ((target as Element).id !== 'applyList') return
    if (!list) return $('listForAll').focus()
    for (const row of cardsWithoutList()) row.list = list
    drawRows()
  })
  $('olderCards').addEventListener('change', () => {
    const { checked } = boxOf('allWhole')
    for (const row of cardsOfEarlierYears()) row.isWhole = checked
    drawRows()
  })
  $('bulkAgain').addEventListener('click', clear)
  $('bulkImport').addEventListener('click', () => void pressImport())
}

/** Imports the ticked cards. Their rows are locked meanwhile, so that they show what is written. */
async function pressImport(): Promise<void> {
  if (bulk.isBusy) return tell('bulkMsg', 'Wait until the machines are imported.', 'busy')
  const lockedParts = ['cardRows', 'unknownParts', 'noLists', 'olderCards'].map(id => $(id))
  const buttons = ['bulkImport', 'bulkAgain'].map(id => $<HTMLButtonElement>(id))
  const lockParts = (on: boolean) => {
    for (const part of lockedParts) part.inert = on
    for (const button of buttons) button.disabled = on
  }
  lockParts(true)
  try {
    await whileBusy(runImport)
  } finally {
    lockParts(false)
    drawRows()
    proposeMissingAccounts()
  }
}

/** The card in whose row something was pressed or changed, and the element of that row. */
function rowAt(target: EventTarget | null): { at: HTMLElement; row: ReviewedCard } {
  const at = (target as Element).closest<HTMLElement>('[data-row]')!
  return { at, row: bulk.CARDS[Number(at.dataset.row)] as ReviewedCard }
}

function wireRows(): void {
  const host = $('cardRows')
  const drawNote = (at: HTMLElement, cell: string, words: Markup) => draw(at.querySelector(`.${cell} .note`)!, words)

  host.addEventListener('input', ({ target }) => {
    // `at`: the element of the card's row.
    const { at, row } = rowAt(target)
    const box = target as HTMLInputElement
    if (box.matches('[data-no]')) {
      row.card.account_no = box.value.trim()
      row.noTyped = true
      box.classList.toggle('wanted', lacksNumber(row))
      drawNote(at, 'number', numberNote(row))
      draw(at.querySelector('.becomes')!, becomesCell(row))
      draw(at.querySelector('.effects')!, html`${effectsOf(row)}`)
    } else if (box.matches('[data-list]')) {
      row.list = box.value || null
      box.classList.toggle('wanted', !row.list)
      drawNote(at, 'list', listNote(row))
      drawListForAll()
    } else if (box.matches('[data-whole]')) {
      row.isWhole = box.checked
      draw(at, cells(row))
      drawShared()
      at.querySelector<HTMLElement>('[data-whole]')!.focus({ preventScroll: true })
    } else if (box.matches('[data-payouts]')) {
      row.replacesPayoutAccounts = box.checked
    } else if (box.matches('[data-leavers]')) {
      row.removesLeavers = box.checked
    } else {
      row.use = box.checked
      drawShared()
    }
  })
  host.addEventListener('click', ({ target }) => {
    const act = (target as Element).closest<HTMLElement>('[data-act]')?.dataset.act
    if (!act) return
    bulk.isTyped = true
    const { at, row } = rowAt(target)
    if (act === 'same') row.twin = otherWithNumber(row, bulk.CARDS, onFile())?.account ?? null
    if (act !== 'replace') toggleTwin(row, onFile())
    else row.replace = !row.replace
    draw(at, cells(row))
    drawShared()
    at.querySelector<HTMLElement>(`[data-act=${act === 'same' ? 'twin' : act}]`)?.focus({ preventScroll: true })
  })
}
