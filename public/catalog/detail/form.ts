// The selected product's form. Most of its boxes are in the page's markup, and are filled here; kit contents and prices are drawn.
import { passOverButtons } from '../../page/index.ts'
import { partLayers, resolvePart } from '../../session/index.ts'
import { $, draw, element, html, redraw, type Markup } from '../../theme/index.ts'
import { page, whenChanged, type Component } from '../state.ts'
import { drawPrices, refreshPrices, samePriceBox, useKeypad } from './prices.ts'
import { detailSnapshot, type KitLine, type ProductForm } from './typed.ts'

/** The form's box for a column of the product. */
const boxOf = (column: string) => $<HTMLInputElement>(`d_${column}`)
/** The product's columns that are typed or chosen as text. */
const textColumns = [
  'part_short',
  'description',
  'category',
  'size',
  'size_oz',
  'case_qty',
  'kind',
  'report_as',
] as const

const matchWords = (matches: boolean) => (matches ? 'Matches a catalog product' : 'No matching product in the catalog')

/** A line for one part of the kit. `resolved`: the id of the product that the part number leads to; null if there is none. */
const bomRow = (
  part = '',
  qty: number | string = 1,
  resolved: string | null = null,
  id: string = crypto.randomUUID(),
): Markup => html`<div class="line part" data-id="${id}">
  <input data-part class="mono${!resolved && ' gold'}" value="${part}" title="${matchWords(!!resolved)}" aria-label="Part number"
    autocomplete="off" spellcheck="false">
  <input data-qty class="num" data-number inputmode="decimal" step="0.01" min="0" value="${qty}" aria-label="Quantity">
  ${page.CANEDIT && html`<button type="button" class="btn quiet" data-remove title="Remove" aria-label="Remove">×</button>`}
</div>`

/** The kit contents as they are typed now. */
const kitLines = (): KitLine[] =>
  [...$('kit').querySelectorAll<HTMLElement>('.part')].map(line => ({
    id: line.dataset.id!,
    part: line.querySelector<HTMLInputElement>('[data-part]')!.value,
    qty: line.querySelector<HTMLInputElement>('[data-qty]')!.value,
  }))

/** What the form holds now. The prices are read by `typedPrices`. */
export function readDetail(): ProductForm {
  const typed = Object.fromEntries(textColumns.map(column => [column, boxOf(column).value])) as Record<
    (typeof textColumns)[number],
    string
  >
  return { ...typed, special_order: boxOf('special_order').checked, kit: kitLines() }
}

/** Whether the form holds something that may not be on file. */
export const detailDirty = (): boolean =>
  !!page.DETAIL_SAVED &&
  [page.DETAIL_SAVED, ...page.DETAIL_SENT].some(known => detailSnapshot(known) !== detailSnapshot(readDetail()))

/** Tells screen readers which product the form shows: when Enter opens the next one, nothing else would say so. */
const nameProduct = (): void => {
  if (page.SEL) redraw($('detailHead'), `${page.SEL.part_no} ${page.SEL.description ?? ''}`)
}

/** Fills the form with the selected product, as the page has read it. The kit contents are still being read. */
function drawDetail(): void {
  const { SEL: product, CANEDIT } = page
  $('nothing').hidden = !!product
  $('form').hidden = !product
  $('saveRow').classList.toggle('hide', !product || !CANEDIT)
  if (!product) return
  $<HTMLFieldSetElement>('boxes').disabled = !CANEDIT
  boxOf('part').value = product.part_no
  for (const column of textColumns) boxOf(column).value = String(product[column] ?? '')
  boxOf('special_order').checked = product.special_order
  // The names under which products are reported so far, offered for the box “Reports as”.
  const names = [...new Set(page.PRODUCTS.flatMap(({ report_as }) => report_as || []))].sort((a, b) =>
    a.localeCompare(b),
  )
  draw($('reportNames'), html`${names.map(name => html`<option value="${name}"></option>`)}`)
  draw($('kit'), html`<h3>Kit contents</h3><p class="muted">opening…</p>`)
  // If the cursor is in a price box, it goes to the new product's box for the same price list.
  const samePrice = samePriceBox()
  drawPrices()
  samePrice()?.focus()
  page.DETAIL_SAVED = readDetail()
  page.DETAIL_SENT = []
  // Enter opens the next product with the cursor in the same box (`walk.ts`). Its value is selected, so that typing replaces it.
  const box = document.activeElement
  if (!(box instanceof HTMLInputElement && $('form').contains(box))) return
  if (box.dataset.rnKeypad !== undefined) {
    // The box loses the focus and gets it again, because only then does the keypad take over the box's new value.
    box.blur()
    box.focus()
  }
  box.select()
}

const kitHeadingHtml = (isKit: boolean) => html`Kit contents${!isKit && html`<small> — not a kit</small>`}`

/** Draws the kit contents. `components` is null when they could not be read: then there is nothing to type into, and a save leaves them alone. */
export function drawKit(components: Component[] | null, why = ''): void {
  const { is_kit, contains_raw } = page.SEL!
  draw(
    $('kit'),
    html`<h3>${kitHeadingHtml(is_kit)}</h3>
    ${contains_raw && html`<p class="raw mono" title="Verbatim from the master sheet, never overwritten">${contains_raw}</p>`}
    ${
      components
        ? html`<div class="lines">${components.map(row => bomRow(row.component_part_no, row.qty, row.resolved_id, row.id))}</div>
        ${page.CANEDIT && html`<button type="button" class="btn sm" data-add>+ Add component</button>`}`
        : html`<p class="msg">The kit contents could not be read: ${why}</p>`
    }`,
  )
  useKeypad()
  page.KIT = components
  if (page.DETAIL_SAVED) page.DETAIL_SAVED = { ...page.DETAIL_SAVED, kit: kitLines() }
}

/** After a save the boxes show what is stored. What was typed while it ran stays, and is unsaved. */
export function showSaved(typed: ProductForm): void {
  const product = page.SEL!
  page.DETAIL_SAVED = { ...typed }
  page.DETAIL_SENT = []
  for (const column of textColumns) {
    const stored = (page.DETAIL_SAVED[column] = String(product[column] ?? ''))
    if (boxOf(column).value === typed[column]) boxOf(column).value = stored
  }
  if (page.KIT !== null) draw($('kit').querySelector('h3')!, kitHeadingHtml(product.is_kit))
}

export function wireForm(): void {
  whenChanged(['shown', 'saved'], nameProduct)
  whenChanged(['shown'], drawDetail)
  whenChanged(['products', 'prices'], () => {
    if (page.SEL) refreshPrices()
  })
  wireBom()
}

/** Adds and removes kit rows, and marks part numbers that the catalogue doesn't know. */
function wireBom(): void {
  passOverButtons($('kit'), '.line')
  $('kit').addEventListener('change', event => {
    const box = event.target as HTMLInputElement
    if (!box.matches('[data-part]')) return
    const matches = !!resolvePart(partLayers(page.PRODUCTS), box.value)
    box.classList.toggle('gold', !matches)
    box.title = matchWords(matches)
  })
  $('kit').addEventListener('click', event => {
    const button = (event.target as Element).closest('button')
    if (button?.matches('[data-remove]')) button.closest('.line')!.remove()
    if (button?.matches('[data-add]')) {
      const line = element(bomRow())
      $('kit').querySelector('.lines')!.append(line)
      useKeypad()
      line.querySelector('input')!.focus()
    }
  })
}
