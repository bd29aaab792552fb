// The selected product's form: its named boxes stand in the page and are filled, its kit contents and prices are drawn.
import { $, draw, element, html, type Markup } from '../theme/index.ts'
import type { Row } from '../data/index.ts'
import { drawPrices } from './price-section.ts'
import { page } from './state.ts'
import { detailSnapshot, type KitLine, type Typed } from './typed.ts'

export type Component = Row<'rn_product_components'>

const boxOf = (column: string) => $<HTMLInputElement>(`d_${column}`)
const texts = ['part_short', 'description', 'category', 'size', 'size_oz', 'case_qty', 'kind', 'report_as'] as const

export const bomRow = (part = '', qty: number | string = 1, resolved: string | null = null): Markup => html`<div class="line part">
  <input data-part class="mono${!resolved && ' gold'}" value="${part}" title="${resolved ? 'Matches a catalog product' : 'No matching product in the catalog'}" aria-label="Part number" autocomplete="off" spellcheck="false">
  <input data-qty class="num" type="number" inputmode="decimal" step="0.01" min="0" value="${qty}" aria-label="Quantity">
  ${page.CANEDIT && html`<button type="button" class="btn quiet" data-remove title="Remove" aria-label="Remove">×</button>`}
</div>`

const kitLines = (): KitLine[] => [...$('kit').querySelectorAll('.part')].map(line => ({
  part: line.querySelector<HTMLInputElement>('[data-part]')!.value, qty: line.querySelector<HTMLInputElement>('[data-qty]')!.value,
}))

export function readDetail(): Typed {
  const typed = Object.fromEntries(texts.map(column => [column, boxOf(column).value])) as Record<typeof texts[number], string>
  return { ...typed, special_order: boxOf('special_order').checked, kit: kitLines() }
}

export const detailDirty = (): boolean => !!page.DETAIL_SAVED && detailSnapshot(readDetail()) !== detailSnapshot(page.DETAIL_SAVED)

/** Shows what is known at once; the kit contents are on their way. */
export function drawDetail(): void {
  const { SEL: product, CANEDIT } = page
  $('nothing').hidden = !!product
  $('form').hidden = !product
  $('saveRow').classList.toggle('hide', !product || !CANEDIT)
  if (!product) return
  $<HTMLFieldSetElement>('boxes').disabled = !CANEDIT
  boxOf('part').value = product.part_no
  for (const column of texts) boxOf(column).value = String(product[column] ?? '')
  boxOf('special_order').checked = product.special_order
  const names = new Set(page.PRODUCTS.flatMap(({ report_as }) => report_as || []))
  draw($('reportNames'), html`${[...names].sort((a, b) => a.localeCompare(b)).map(name => html`<option value="${name}"></option>`)}`)
  draw($('kit'), html`<h3>Kit contents</h3><p class="muted">opening…</p>`)
  drawPrices()
  page.DETAIL_SAVED = readDetail()
  // The walk leaves the cursor where it is: typing replaces the next product's value.
  const box = document.activeElement
  if (box instanceof HTMLInputElement && $('form').contains(box)) box.select()
}

/** The contents have been read, or could not be: then a save leaves them alone, and there is nothing to type into. */
export function drawKit(components: Component[] | null, why = ''): void {
  const { is_kit, contains_raw } = page.SEL!
  draw($('kit'), html`<h3>Kit contents${!is_kit && html`<small> — not a kit</small>`}</h3>
    ${contains_raw && html`<p class="raw mono" title="Verbatim from the master sheet, never overwritten">${contains_raw}</p>`}
    ${components
      ? html`<div class="lines">${components.map(row => bomRow(row.component_part_no, row.qty, row.resolved_id))}</div>
        ${page.CANEDIT && html`<button type="button" class="btn sm" data-add>+ Add component</button>`}`
      : html`<p class="msg">The kit contents could not be read: ${why}</p>`}`)
  page.KIT = components?.length ?? null
  if (page.DETAIL_SAVED) page.DETAIL_SAVED = { ...page.DETAIL_SAVED, kit: kitLines() }
}

/** Kit rows come and go with their buttons. */
export function wireBom(): void {
  $('kit').addEventListener('click', event => {
    const button = (event.target as Element).closest('button')
    if (button?.matches('[data-remove]')) button.closest('.line')!.remove()
    if (button?.matches('[data-add]')) {
      const line = element(bomRow())
      $('kit').querySelector('.lines')!.append(line)
      line.querySelector('input')!.focus()
    }
  })
}
