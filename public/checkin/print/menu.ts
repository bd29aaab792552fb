// One button prints the whole sheet, a card of it, or every document that it lists.
import { moreMenu } from '../../page/index.ts'
import { rnViewUrl } from '../../session/index.ts'
import { $, afterPrint, counted, device, draw, html } from '../../theme/index.ts'
import { usDate } from '../figures.ts'
import { page } from '../state.ts'

/** The id of the hidden link to the page that prints all documents. */
const allDocumentsId = 'packPrint'

/** Fills the menu with what can be printed now. */
function drawMenu(): void {
  // Cards that can be printed on their own have an element with `data-print1`, which holds the words for the menu.
  const alone = [...$('sheet').querySelectorAll<HTMLElement>('.card:not([hidden]) [data-print1]')]
  const entry = (what: string, words: string) =>
    html`<button type="button" class="btn" data-print="${what}">${words}</button>`
  draw(
    $('printMenu'),
    html`${entry('', 'The whole check-in')}
    ${alone.map(mark => entry(mark.closest('.card')!.id, mark.dataset.print1!))}
    ${!!document.getElementById(allDocumentsId) && entry(allDocumentsId, `All invoices (${page.PACK.length})`)}`,
  )
}

/** Prints one card. It stays marked until printing is over, because a tablet lays out the page again when other paper is chosen. */
function printOne(card: HTMLElement): void {
  const mark = (on: boolean) => {
    document.body.classList.toggle('rnPrintOne', on)
    card.classList.toggle('printOne', on)
  }
  mark(true)
  afterPrint(() => mark(false))
  window.print()
}

/** Stores the list of documents on the device. The tab that prints them all reads it there, and keeps its order. */
function leaveListForTab(): void {
  const { PACK, WEEK, TERR } = page
  const label = `Week ending ${usDate(WEEK)} · ${TERR?.name} · ${counted(PACK.length, 'document')}`
  const from = rnViewUrl({ t: TERR?.id, week: WEEK }, 'checkin.html')
  device.write('rn.printPack', JSON.stringify({ ids: PACK, from, label }))
}

export function wirePrintMenu(): void {
  $('print').addEventListener('click', drawMenu)
  moreMenu('printWrap')
  $('printMenu').addEventListener('click', ({ target }) => {
    const what = (target as Element).closest<HTMLElement>('[data-print]')?.dataset.print
    if (what === undefined) return
    // All documents are printed by the page behind their link, in a new tab. The link is clicked here within the person's own press, so no pop-up
    // blocker stops the tab.
    if (what === allDocumentsId) $(allDocumentsId).click()
    else if (what) printOne($(what))
    else window.print()
  })
  $('sheet').addEventListener('click', ({ target }) => {
    if ((target as Element).closest(`#${allDocumentsId}`)) leaveListForTab()
  })
}
