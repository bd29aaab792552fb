// The list of products: what is searched for, how it is ordered, and the selected row.
import { $, cellValue, draw, html, isNumeric, markSorted, sorted } from '../../theme/index.ts'
import { selectProduct } from '../detail/select.ts'
import { dollars, priceFor } from '../prices.ts'
import { page, whenChanged, type Product } from '../state.ts'
import { filtered } from './filter.ts'
import { edgesOf, redraw, rowWith, showRows, wireRows } from './rows.ts'

/** The most products that the list shows at once. */
const MAX_ROWS = 5000

const valueOf = (id: string) => $<HTMLInputElement | HTMLSelectElement>(id).value
const filters = () => ({ kind: valueOf('kindFilter'), list: valueOf('listFilter'), search: valueOf('search') })
/** A product's price in force on the chosen price list; null if it has none, or no list is chosen. */
const shownPrice = ({ id }: Product) => priceFor(page.MEMBERSHIP.get(id), valueOf('listFilter'), page.TODAY)

function render(): void {
  const found = filtered(page.PRODUCTS, page.MEMBERSHIP, filters())
  sayCount(found)
  $('list').classList.toggle('priced', !!valueOf('listFilter'))
  $('none').hidden = found.length > 0
  $('none').textContent = whyNone()
  showRows(inOrder(found).slice(0, MAX_ROWS), rowOf)
}

function fillListFilter(): void {
  const filter = $<HTMLSelectElement>('listFilter')
  const chosen = filter.value
  const options = page.LISTS.map(({ id, name }) => html`<option value="${id}">${name}</option>`)
  draw(filter, html`<option value="">All price lists</option>${options}`)
  filter.value = page.LISTS.some(({ id }) => id === chosen) ? chosen : ''
}

function whyNone(): string {
  const awaitsPrices = valueOf('listFilter') && page.PRICES !== 'read'
  if (page.PRODUCTS.length) return awaitsPrices ? 'This list shows once the prices are loaded.' : 'No product matches.'
  if (page.UNREAD !== null) return `The catalogue could not be read: ${page.UNREAD}`
  return 'The catalogue is empty. Import the master price sheet, or add products one by one.'
}

/**
 * Called when the prices have changed. The list depends on them only while a price list is chosen. Otherwise only the words above it are written
 * anew.
 */
const redrawForPrices = (): void =>
  valueOf('listFilter') ? render() : sayCount(filtered(page.PRODUCTS, page.MEMBERSHIP, filters()))

function sayCount(found: Product[]): void {
  const kits = found.filter(product => product.is_kit).length
  const prices = page.PRICES === 'loading' ? 'prices loading…' : 'the prices could not be read'
  draw(
    $('count'),
    html`${found.length} of ${page.PRODUCTS.length} — ${kits} kits${
      found.length > MAX_ROWS && html` <b class="gold">· only the first ${MAX_ROWS} are shown — narrow the search</b>`
    }${page.PRICES !== 'read' && html` <span class="dim">· ${prices}</span>`}`,
  )
}

/** Lets a long line of part numbers, with slashes between them, break after each slash. */
const breakable = (contents: string | null) =>
  (contents ?? '').split('/').map((part, i) => html`${i > 0 && html`/<wbr>`}${part}`)

function rowOf(product: Product) {
  const { id, part_no, bill_no, is_kit, special_order, description, category, contains_raw } = product
  const price = shownPrice(product)
  return html`<tr class="click${id === page.SEL?.id && ' on'}" data-id="${id}" tabindex="-1">
    <td><b>${bill_no || part_no}</b>${is_kit && html` <span class="pill">KIT</span>`}${
      special_order && html` <span class="pill gold" title="Special order — never carried on the van">SO</span>`
    }</td>
    <td>${description || html`<span class="pill">no description</span>`}</td>
    <td class="category">${category}</td>
    <td class="contains">${breakable(contains_raw)}</td>
    <td class="n price">${price === null ? html`<span class="pill">no price</span>` : dollars(price)}</td></tr>`
}

/** After a save only the row of the saved product is drawn again. The list keeps its order, even if that row belongs elsewhere now. */
function redrawSelected(): void {
  const found = filtered(page.PRODUCTS, page.MEMBERSHIP, filters())
  sayCount(found)
  redraw(page.SEL!, found.includes(page.SEL!))
}

function markSelected(): void {
  $('rows').querySelector('.on')?.classList.remove('on')
  rowWith(page.SEL?.id)?.classList.add('on')
}

/** Scrolls the list's own box, never the page, until the selected row shows, clear of the number keypad. */
function keepSelInView(): void {
  const row = edgesOf(page.SEL?.id)
  if (!row) return
  const box = $('listBox')
  const { top, bottom } = box.getBoundingClientRect()
  const keypad = parseFloat(getComputedStyle(document.documentElement).getPropertyValue('--rn-keypad-h')) || 0
  const visibleBottom = Math.min(bottom, (visualViewport?.height ?? innerHeight) - keypad)
  const visibleTop = top + $<HTMLTableElement>('list').tHead!.offsetHeight
  const height = row.bottom - row.top
  // If there is room, the row below the selected one is shown, too: it is the product that Enter would open next.
  const roomBelow = visibleBottom - visibleTop > 3 * height ? height : 0
  if (row.bottom + roomBelow > visibleBottom) box.scrollTop += row.bottom + roomBelow - visibleBottom
  else if (row.top < visibleTop) box.scrollTop -= visibleTop - row.top
}

/** What the list is sorted by, for each of its columns: the value that the column shows. */
const sortValues: ((product: Product) => string | number | null)[] = [
  ({ bill_no, part_no }) => bill_no || part_no,
  ({ description }) => description,
  ({ category }) => category,
  ({ contains_raw }) => contains_raw,
  shownPrice,
]
const valueIn = (column: number) => (product: Product) => cellValue(String(sortValues[column]!(product) ?? ''))

/** The column that the list is sorted by, up (1) or down (-1). Null as long as nobody has clicked a heading: the list then goes by part number. */
let sortOrder: { column: number; numeric: boolean; direction: number } | null = null

const inOrder = (found: Product[]): Product[] =>
  sortOrder ? sorted(found, valueIn(sortOrder.column), sortOrder.numeric, sortOrder.direction) : found

/** Sorts the products. Other pages sort the rows of their tables, but this table has only the rows that are in sight. */
function sortBy(heading: HTMLTableCellElement): void {
  const column = heading.cellIndex
  const numeric = isNumeric(filtered(page.PRODUCTS, page.MEMBERSHIP, filters()).map(valueIn(column)))
  sortOrder = { column, numeric, direction: sortOrder?.column === column ? -sortOrder.direction : numeric ? -1 : 1 }
  markSorted(heading, sortOrder.direction)
  render()
}

export function wireList(): void {
  wireRows()
  whenChanged(['lists'], fillListFilter)
  whenChanged(['products'], render)
  whenChanged(['prices'], redrawForPrices)
  whenChanged(['saved'], redrawSelected)
  whenChanged(['shown'], () => {
    markSelected()
    keepSelInView()
  })
  for (const id of ['search', 'kindFilter', 'listFilter']) $(id).addEventListener('input', render)
  $('list').addEventListener('click', event => {
    const target = event.target as Element
    const heading = target.closest<HTMLTableCellElement>('th')
    const row = target.closest<HTMLElement>('tr[data-id]')
    if (heading) sortBy(heading)
    if (row) void selectProduct(row.dataset.id!)
  })
  $('listBox').addEventListener('keydown', event => {
    const row = (event.target as Element).closest<HTMLElement>('tr[data-id]')
    if (event.key === 'Enter' && row) return void selectProduct(row.dataset.id!)
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
    const next = row
      ? row[event.key === 'ArrowDown' ? 'nextElementSibling' : 'previousElementSibling']
      : (rowWith(page.SEL?.id) ?? $('rows').firstElementChild)
    if (!(next instanceof HTMLElement)) return
    event.preventDefault()
    next.focus()
  })
}
