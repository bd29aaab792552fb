// The strip of boxes that opens under a price: what the price is made of, to correct it.
import { guardUnsavedWork, refocus, tell, whyUnreadIn, withViewLocked } from '../../../page/index.ts'
import { askDiscard, numberIn, withCommas } from '../../../session/index.ts'
import { $, element, html, isCovered, rnBackLayer, type Markup } from '../../../theme/index.ts'
import { whenChanged } from '../../changed.ts'
import { loadCorrections } from '../../load.ts'
import { correctionKey, onSheets } from '../../rows.ts'
import { page, type Correction, type SalesRow } from '../../state.ts'
import { correctionOf, dollars } from './cell.ts'
import { boxes, otherFigures, type Box, type Figures } from './reckon.ts'
import { clearCorrection, saveCorrection } from './save.ts'

/** The strip of boxes that is open under a price. */
interface Strip {
  /** The table row with the boxes, below the row that has the price. */
  tableRow: HTMLTableRowElement
  /** The dealer's sales of one product in one year, whose price is corrected. */
  row: SalesRow
  /** The correction that the boxes were filled from. If another one is on file by now, a save doesn't overwrite it. */
  seen: Correction | undefined
  /** The id of the corrected price. A new one gets it when the boxes open, so that sending it twice makes one row. */
  id: string
  /** The time of the correction that was sent last. If no answer came, the correction is recognized by its time. */
  sent?: string
  /** The id of the card with the price that is corrected. */
  card: string
  /** The id of the person who opened the boxes: somebody else may sign in on the same page. */
  by: string | undefined
  /** Whether somebody has typed in the boxes that correct the price. */
  isTyped: boolean
}

let openedStrip: Strip | null = null

/** What stands beside each box, and the steps in which its figure goes up and down. */
const labels: Record<Box, [words: string, step: number]> = {
  cost: ['Cost', 0.01],
  markup: ['Markup %', 0.1],
  parts: ['Parts $', 0.01],
  hours: ['Labor hrs', 0.1],
  rate: ['Labor $/hr', 0.01],
  service: ['Service $', 0.01],
}

const figureOf = (value: number | null | undefined): number | null =>
  value === null || value === undefined ? null : Number(value)

/** What the boxes for correcting a price hold when they open. */
function figuresOf({ price, unit_cost: cost }: SalesRow, seen: Correction | undefined): Figures {
  const markup = figureOf(seen?.markup)
  return {
    cost: figureOf(seen?.cost) ?? (cost && cost < price! ? cost : null),
    markup: markup === null ? null : Math.round(markup * 1e4) / 100,
    parts: figureOf(seen?.parts),
    hours: figureOf(seen?.labor_hours),
    rate: figureOf(seen?.labor_rate),
    service: figureOf(seen?.service_price) ?? price,
  }
}

/** The boxes that open under a price, as a row of the table. `columns`: how many columns the table has. */
function stripOf(row: SalesRow, seen: Correction | undefined, columns: number): Markup {
  const figures = figuresOf(row, seen)
  const box = (name: Box) =>
    html`<label class="f"
      >${labels[name][0]}
      <input data-number inputmode="decimal" name="${name}" step="${labels[name][1]}" value="${figures[name]}"
    /></label>`
  return html`<tr class="strip">
    <td colspan="${columns}">
      <form id="priceStrip" novalidate>
        <p>
          ${row.product_name || row.product_code}, ${row.year}: the sheet priced a service at <b>${dollars(row.price)}</b> over
          ${withCommas(row.units ?? 0)} services.
        </p>
        <div class="fields">
          ${boxes.map(box)}
          <label class="f wide">Note <input name="note" value="${seen?.note}" autocomplete="off" /></label>
        </div>
        <div class="row">
          <b id="priceTotal">${dollars(figures.service)}</b>
          <button class="btn go">Save</button>
          ${seen && html`<button type="button" class="btn" data-strip="clear">Clear</button>`}
          <button type="button" class="btn" data-strip="cancel">Cancel</button>
          <span id="priceMsg" class="msg" role="alert"></span>
        </div>
      </form>
    </td>
  </tr>`
}

/** All boxes and buttons of the strip that is open under a price. */
const inputs = (): HTMLFormControlsCollection => $<HTMLFormElement>('priceStrip').elements
const boxNamed = (name: string) => inputs().namedItem(name) as HTMLInputElement
const typedFigures = () => Object.fromEntries(boxes.map(name => [name, numberIn(boxNamed(name).value)])) as Figures

function openStrip(price: HTMLElement): void {
  // Only one price can be corrected at a time. If something is typed in its boxes, they stay open until that is saved or canceled.
  if (isPriceTyped()) {
    tell('priceMsg', 'Save this price first, or cancel it.')
    return boxNamed('service').focus()
  }
  close()
  const row = page.SALES.find(one => correctionKey(one) === price.dataset.price)
  const priceRow = price.closest('tr')
  if (!row || !priceRow) return
  const seenCorrection = correctionOf(row)
  const wrapper = element<HTMLTableElement>(html`<table>${stripOf(row, seenCorrection, priceRow.cells.length)}</table>`)
  const tableRow = wrapper.rows[0]!
  openedStrip = {
    tableRow,
    row,
    seen: seenCorrection,
    id: seenCorrection?.id ?? crypto.randomUUID(),
    card: price.closest('.card')!.id,
    by: page.ME?.id,
    isTyped: false,
  }
  tableRow.addEventListener('input', event => recalculate((event.target as HTMLInputElement).name))
  tableRow.addEventListener('submit', event => {
    event.preventDefault()
    void save()
  })
  tableRow.addEventListener('click', event => {
    const act = (event.target as Element).closest<HTMLElement>('[data-strip]')?.dataset.strip
    if (act === 'cancel') cancel()
    if (act === 'clear') void clear()
  })
  priceRow.after(tableRow)
  boxNamed('service').focus()
}

function close(): void {
  openedStrip?.tableRow.remove()
  openedStrip = null
}

/** Whether somebody has typed a price that isn't saved yet. */
const isPriceTyped = () => !!openedStrip?.isTyped

/** The save that is under way, or the last one. */
let saving: Promise<unknown> = Promise.resolve()

/** Whether the report may show something else. If a typed price would be lost, the person is asked, and its boxes close if they agree. */
export async function mayLeavePrice(): Promise<boolean> {
  await saving
  if (!isPriceTyped()) return true
  const goes = await askDiscard()
  if (goes) close()
  return goes
}

/** The price on the page under which the strip of boxes is open; null if that price doesn't show any more. */
const priceOf = ({ row, card }: Strip) =>
  document.querySelector<HTMLElement>(`#${card} [data-price="${CSS.escape(correctionKey(row))}"]`)

function cancel(): void {
  const price = openedStrip && priceOf(openedStrip)
  close()
  price?.focus()
}

/** After somebody has typed in a box, fills the other boxes whose figures follow from it. `typed`: the name of the box. */
function recalculate(typed: string): void {
  openedStrip!.isTyped = true
  const followUps = typed === 'note' ? {} : otherFigures(typed as Box, typedFigures())
  for (const [name, figure] of Object.entries(followUps)) boxNamed(name).value = String(figure)
  $('priceTotal').textContent = dollars(numberIn(boxNamed('service').value))
}

function typedCorrection({ row, id }: Strip, { cost, markup, parts, hours, rate, service }: Figures): Correction {
  return {
    id,
    distributor_id: page.ME!.distributor_id!,
    ...onSheets(row.dealer),
    product_code: row.product_code,
    year: row.year,
    cost,
    markup: markup === null ? null : Number((markup / 100).toFixed(6)),
    parts,
    labor_hours: hours,
    labor_rate: rate,
    service_price: service!,
    note: boxNamed('note').value.trim() || null,
    adjusted_by: page.ME!.id!,
    adjusted_at: new Date().toISOString(),
  }
}

async function save(): Promise<void> {
  const strip = openedStrip!
  const unread = whyUnreadIn('#priceStrip')
  if (unread) return tell('priceMsg', unread)
  const figures = typedFigures()
  if (!(figures.service! > 0)) return tell('priceMsg', 'A service price is needed.')
  await write('Could not save', async () => {
    const written = typedCorrection(strip, figures)
    if (strip.sent) await findSent(strip)
    strip.sent = written.adjusted_at
    return saveCorrection(written, strip.seen)
  })
}

/** Looks whether the correction that got no answer was saved. If so, the next save may overwrite it, because it is this person's own. */
async function findSent(strip: Strip): Promise<void> {
  await loadCorrections()
  const now = correctionOf(strip.row)
  if (now && Date.parse(now.adjusted_at) === Date.parse(strip.sent!)) strip.seen = now
}

/** Deletes the correction, so that the price of the old runsheet counts again. */
const clear = () => write('Could not clear', () => clearCorrection(openedStrip!.seen!))

/** Saves or deletes a correction, and reads all prices again, so that every figure follows them. `failure`: how the message about an error begins. */
async function write(failure: string, work: () => Promise<string | null>): Promise<void> {
  const strip = openedStrip!
  tell('priceMsg', '')
  const problem = await (saving = withViewLocked('priceStrip', work))
  if (!problem) {
    if (openedStrip === strip) close()
    await loadCorrections()
    // Not if somebody has opened another price by now.
    return refocus(priceOf(strip))
  }
  // The message below tells the person why nothing was written. After that, pressing again may overwrite the correction that is on file now.
  await loadCorrections()
  strip.seen = correctionOf(strip.row)
  if (openedStrip === strip) tell('priceMsg', `${failure}: ${problem}`)
}

/** After the report was redrawn: puts the open strip of boxes back under its price, if that price still shows. */
function keepStrip(): void {
  let focused: Element | null = null
  whenChanged(['report'], () => {
    focused = openedStrip?.tableRow.contains(document.activeElement) ? document.activeElement : null
  })
  whenChanged(['drawn'], () => {
    if (!openedStrip) return
    const price = priceOf(openedStrip)
    if (!price || openedStrip.by !== page.ME?.id) return close()
    price.closest('tr')!.after(openedStrip.tableRow)
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  })
}

/** Call this before `wireDrawing`, which redraws the report: `keepStrip` has to note before that which box has the focus. */
export function wirePrices(): void {
  keepStrip()
  guardUnsavedWork({ isDirty: isPriceTyped, ask: mayLeavePrice })
  // Back closes the boxes before it changes the report, unless a card fills the screen: that closes first.
  rnBackLayer(
    () => isPriceTyped() && !isCovered() && !document.body.matches('.rnScreenOn'),
    () => void mayLeavePrice(),
    false,
  )
  window.rnScreenGuard = async card => !card.contains(openedStrip?.tableRow ?? null) || mayLeavePrice()
  // A press on a price is handled here first. Otherwise its row would get the press, and lead to the product.
  document.addEventListener(
    'click',
    event => {
      const price = (event.target as Element).closest<HTMLElement>('button[data-price]')
      if (!price) return
      event.stopPropagation()
      openStrip(price)
    },
    true,
  )
}
