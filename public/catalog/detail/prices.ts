// The prices in a product's form: a line for each price list that the product is not on, then one for each of its prices, with the day from which it
// counts.
import { rnKeypad } from '../../session/index.ts'
import { draw, element, html, $, type Markup } from '../../theme/index.ts'
import { BASELINE_FROM, currentRow, priceText, rowsFor, type Price } from '../prices.ts'
import { page, type PriceList, type Product } from '../state.ts'

/** The attributes of each box for a price or payout. */
const figureAttributes = html`class="num" data-number inputmode="decimal" min="0"`
const spiffBoxHint = 'spiff — this sheet carries its own'

/** Whether the signed-in person can see the prices on a list. Reps don't see the prices on lists that their territory doesn't carry. */
const maySeePrices = ({ id }: PriceList): boolean =>
  page.CANEDIT || [...page.MEMBERSHIP.values()].some(rows => rows.some(row => row.price_list_id === id))

/** The line for a price list that the product is not on. Only lists with payouts of their own (`oem`) have boxes for these. */
const blankLine = ({ id, name, oem }: PriceList, isVisible: boolean): Markup => html`
<div class="line off" data-list="${id}">
  <span>${name} <small>· ${isVisible ? 'not on this sheet' : 'not known here'}</small></span>
  ${
    oem && [
      html`<input data-adv ${figureAttributes} placeholder="adv" title="Advisor ${spiffBoxHint}" aria-label="Advisor spiff on ${name}">`,
      html`<input data-tech ${figureAttributes} placeholder="tech" title="Technician ${spiffBoxHint}" aria-label="Technician spiff on ${name}">`,
    ]
  }
  <input data-price ${figureAttributes} placeholder="add" aria-label="Price on ${name}">
</div>`

/** The line for one price of the product, which holds from a day on. `rows`: all its prices on this list. */
function datedLine({ id, name }: PriceList, row: Price, rows: Price[]): Markup {
  const { effective_from: from, price_source, advisor_spiff, tech_spiff } = row
  const isFuture = from > page.TODAY
  // Whether to mark the price as the one in force: only if the list has several for this product.
  const inForce = rows.length > 1 && row === currentRow(rows, id, page.TODAY)
  const spiffs = [advisor_spiff !== null && `adv ${advisor_spiff}`, tech_spiff !== null && `tech ${tech_spiff}`]
    .filter(Boolean)
    .join(' · ')
  const since = isFuture ? `· from ${from}` : from > BASELINE_FROM && `· since ${from}`
  return html`<div class="line${isFuture && ' queued'}" data-row="${row.id}" data-list="${id}">
    <span>${name} <small>${since}${price_source && ` · ${price_source}`}${inForce && html` · <b>in force</b>`}</small></span>
    ${spiffs && html`<small class="spiffs">${spiffs}</small>`}
    <input data-price ${figureAttributes} placeholder="no price" value="${priceText(row.price)}" aria-label="Price on ${name}">
  </div>`
}

/** For example "Price on 2 of 5 sheets". */
const pricesHeading = (product: Product) => {
  const listsWithPrice = page.LISTS.filter(list => rowsFor(page.MEMBERSHIP.get(product.id), list.id).length).length
  return `Price on ${listsWithPrice} of ${page.LISTS.length} sheet${page.LISTS.length === 1 ? '' : 's'}`
}

/**
 * On a touch screen, the figures in the form are typed on the page's own keypad, because Enter on the device's keypad wouldn't open the next product.
 */
export const useKeypad = () => rnKeypad.claim($('form'), '[data-number]')

/** Draws the prices. Until they are read there are no boxes: if somebody typed into a blank one, the price on file would not be shown. */
export function drawPrices(): void {
  const { SEL, PRICES, LISTS } = page
  if (!SEL) return
  if (PRICES !== 'read') {
    return draw(
      $('prices'),
      html`<h3>Prices</h3>
      ${
        PRICES === 'loading'
          ? html`<p class="muted">prices loading…</p>`
          : html`<p class="msg">The prices could not be read: ${PRICES.failed}</p>`
      }`,
    )
  }
  const prices = page.MEMBERSHIP.get(SEL.id)
  // Each price list, with the product's prices there.
  const lines = LISTS.map(list => ({ list, rows: rowsFor(prices, list.id) }))
  draw(
    $('prices'),
    html`<h3>${pricesHeading(SEL)}</h3>
    <div class="lines">
      ${lines.filter(({ rows }) => !rows.length).map(({ list }) => blankLine(list, maySeePrices(list)))}
      ${lines.map(({ list, rows }) => rows.map(row => datedLine(list, row, rows)))}
    </div>
    ${
      page.CANEDIT &&
      !!prices?.length &&
      html`<p class="note">Edited prices save as <b>manual</b>, and a master re-import
      will overwrite them. Gold rows are future prices, not yet in force.</p>`
    }`,
  )
  useKeypad()
}

/**
 * Called before another product is drawn. Notes in which price box the cursor is, and answers a function that finds the new product's box for the
 * same list: the one with the price in force.
 */
export function samePriceBox(): () => HTMLInputElement | null {
  const box = document.activeElement as HTMLElement | null
  const list = box?.closest<HTMLElement>('#prices .line')?.dataset.list
  // Which of the line's boxes has the cursor.
  const boxKind = ['price', 'adv', 'tech'].find(one => box?.dataset[one] !== undefined)
  return () => {
    const lines = [...$('prices').querySelectorAll(`[data-list="${list}"]`)]
    const line = lines.findLast(one => !one.matches('.queued')) ?? lines[0]
    return line?.querySelector<HTMLInputElement>(`[data-${boxKind}]`) ?? null
  }
}

const priceBox = (line: Element) => line.querySelector<HTMLInputElement>('[data-price]')!

/** Shows a price that was just saved in its line. The boxes themselves stay, because somebody may be typing into one. */
export function showSavedPrice({ line, list, price }: PriceLine, row: Price): void {
  const newLine = element(datedLine(list, row, rowsFor(page.MEMBERSHIP.get(row.product_id), list.id)))
  const box = priceBox(line)
  const newBox = priceBox(newLine)
  if (box.value === price) box.value = newBox.value
  box.defaultValue = newBox.value
  box.placeholder = newBox.placeholder
  for (const part of line.querySelectorAll(':scope > :not([data-price])')) part.remove()
  box.before(...newLine.querySelectorAll(':scope > :not([data-price])'))
  line.className = newLine.className
  line.dataset.row = row.id
  $('prices').querySelector('h3')!.textContent = pricesHeading(page.SEL!)
}

/** Draws the prices again when lists or prices have changed, unless somebody is typing there. */
export function refreshPrices(): void {
  const boxes = [...$('prices').querySelectorAll('input')]
  if (boxes.every(box => box.value === box.defaultValue && box !== document.activeElement)) drawPrices()
}

/** A line of the price section, with what is typed into its boxes. */
export interface PriceLine {
  line: HTMLElement
  list: PriceList
  /** The id of the price that the line shows; undefined if the product is not on the price list. */
  row: string | undefined
  /** What is typed into the price box. */
  price: string
  /** What is typed as the payout to the advisor, and to the technician. Empty on lines without these boxes. */
  adv: string
  tech: string
}

/** What the price boxes hold, from top to bottom. */
export const typedPrices = (): PriceLine[] =>
  [...$('prices').querySelectorAll<HTMLElement>('.line')].map(line => {
    const typedText = (mark: string) => line.querySelector<HTMLInputElement>(`[data-${mark}]`)?.value ?? ''
    const list = page.LISTS.find(({ id }) => id === line.dataset.list)!
    return {
      line,
      list,
      row: line.dataset.row,
      price: typedText('price'),
      adv: typedText('adv'),
      tech: typedText('tech'),
    }
  })
