// The page of one store: the Revenue Report, then charts of what the store bought and sold, then its products and prices.
import { SEE_LATER, whyNot } from '../../data/index.ts'
import { client, tell, whyNoNumber } from '../../page/index.ts'
import { money, numberIn } from '../../session/index.ts'
import { $, afterPrint, assign, draw, html, rnMakeCollapsible } from '../../theme/index.ts'
import { whenChanged } from '../changed.ts'
import { productsTable } from '../charts/products/table.ts'
import { markChosen } from '../rungs/frame.ts'
import { chosen, isStorePage, page } from '../state.ts'
import { storeName } from '../view.ts'
import { wireOrders } from './orders.ts'
import { drawPricing, wirePricing } from './pricing.ts'
import { closeProduct, drawProduct, openProduct, partInAddress, wireProduct } from './product.ts'
import { loadLines, loadSpans, whenStoreChanged } from './read.ts'
import { drawReport } from './report.ts'
import { store, usualLaborCost, type Figure } from './state.ts'
import { leaveBox, saveBox, wireTyping } from './typed.ts'

/** Disables a card's boxes, and says why, for everybody but the store's own login. `message`: the id of the element that says it. */
function lockAway(card: string, message: string): void {
  const boxes = $(card).querySelectorAll('input')
  if (page.HOME) {
    for (const box of boxes) box.disabled = false
    return
  }
  const name = storeName() || 'this store'
  const why =
    page.VIEW === 'rep'
      ? `Read-only here: set pricing on ${name}'s Products / Pricing card; the customer-pay RO count is the store's to type on its own dashboard.`
      : `Only ${name}'s own login can change this.`
  for (const box of boxes) assign(box, { disabled: true, title: why })
  // On a touch screen nobody can read the `title` of a disabled box, so the card shows the same sentence.
  tell(message, why, 'busy')
}

/** Draws the Revenue Report, or the product that was opened from it. */
function drawProgram(): void {
  $<HTMLButtonElement>('rrPrint').disabled = !store.SPANS
  if (!store.SPANS) return
  markChosen('rrSeg', store.by)
  $('rrReport').hidden = !!store.part
  $('rrProduct').hidden = !store.part
  if (store.part) drawProduct(store.part)
  else drawReport()
  lockAway('cproBody', 'cproMsg')
}

/** Draws the table of what the store says it sold. If there is nothing to list, only the sentence above the table shows. */
function drawProducts(): void {
  /** Whether it is known what the store bought and sold. */
  const isKnown = !!page.MINE && !!page.YEARS.length
  const found = isKnown ? productsTable() : null
  $('shopSub').textContent =
    found?.sub ??
    (isKnown
      ? `Nothing reported sold by product for ${chosen.year}.`
      : 'What you reported selling by product, and what each service is priced at.')
  draw($('shopProducts'), found?.table ?? html``)
}

/** Draws the card below the charts: what the store says it sold, or its price list. */
function drawShop(): void {
  if (!isStorePage()) return
  markChosen('shopSeg', store.face)
  const isPricing = store.face === 'pricing'
  $('shopProducts').hidden = isPricing
  $('shopPricing').hidden = !isPricing
  if (!isPricing) return drawProducts()
  $('shopSub').textContent = drawPricing()
  lockAway('shopBody', 'shopMsg')
}

/** Begins the page of one store anew, and reads what sold there and its prices. */
function openStore(): void {
  assign(store, { SPANS: null, COUNTS: [], LINES: null, unread: null, part: partInAddress() })
  store.face = page.VIEW === 'rep' ? 'pricing' : 'products'
  rnMakeCollapsible($('shopCard'))
  drawShop()
  void loadSpans()
  void loadLines()
}

async function saveLaborCost(text: string, noteSaved: () => void): Promise<void> {
  const unread = whyNoNumber('Labor cost', text, 0)
  if (unread) return tell('cproMsg', unread)
  const cost = numberIn(text)
  const { error } = await client.rpc('rn_my_account_shop_set', { p_labor_cost: cost as number })
  if (error) return tell('cproMsg', whyNot('Not saved', error.message, SEE_LATER))
  noteSaved()
  for (const line of store.LINES ?? []) line.shop_labor_cost = cost
  await loadLines()
  tell(
    'cproMsg',
    cost === null
      ? `Labor cost back to the ${money(usualLaborCost)} default.`
      : `Labor cost saved: ${money(cost)} an hour.`,
    'ok',
  )
}

/** Prints the report without the other cards. */
function printReport(): void {
  const { classList } = document.body
  classList.add('reportAlone')
  afterPrint(() => classList.remove('reportAlone'))
  window.print()
}

const valueOf = ({ target }: Event): string | undefined => (target as Element).closest('button')?.value

export function wireStore(): void {
  wireTyping()
  wireOrders()
  wirePricing()
  wireProduct()
  whenChanged(['store'], openStore)
  whenChanged(['drawn'], drawShop)
  whenStoreChanged(['spans', 'lines'], drawProgram)
  whenStoreChanged(['lines'], drawShop)

  $('rrSeg').addEventListener('click', event => {
    const by = valueOf(event) as typeof store.by | undefined
    if (!by) return
    assign(store, { by, part: null })
    drawProgram()
  })
  $('rrFigure').addEventListener('click', event => {
    const figure = valueOf(event)
    if (!figure) return
    store.figure = figure as Figure
    drawProgram()
  })
  $('shopSeg').addEventListener('click', event => {
    const face = valueOf(event)
    if (!face) return
    store.face = face as typeof store.face
    drawShop()
  })
  $('rrRows').addEventListener('click', ({ target }) => {
    const part = (target as Element).closest<HTMLElement>('[data-part]')?.dataset.part
    if (part) openProduct(part, drawProgram)
  })
  $('rrBack').addEventListener('click', () => closeProduct(drawProgram))
  $('rrPrint').addEventListener('click', printReport)
  $('laborCost').addEventListener('change', ({ target }) => saveBox(target as HTMLInputElement, saveLaborCost))
  addEventListener('popstate', () => {
    leaveBox()
    if (!store.SPANS || store.part === partInAddress()) return
    /** The product that showed until now. */
    const left = store.part
    store.part = partInAddress()
    drawProgram()
    if (!left || store.part) return
    const row = $('rrRows').querySelector(`[data-part="${CSS.escape(left)}"]`)
    row?.querySelector('button')?.focus({ preventScroll: true })
  })
}
