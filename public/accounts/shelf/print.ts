// Prints the shelf as it is on screen, and exports it as a workbook of every line with every figure.
import { rnToday, saveWorkbook, type Cell } from '../../session/index.ts'
import { $, element, html } from '../../theme/index.ts'
import { page } from '../state.ts'
import { isShowing } from '../views.ts'
import { figuresOf, ratesNow, type Figures } from './figures.ts'
import { liveShelf, type Line } from './lines.ts'
import { repriceAll } from './paint.ts'
import { inCents, num } from './pricing.ts'
import { shelfSummary } from './summary.ts'

/** A column of the exported workbook: its heading, and what it holds for a line of the shelf. */
type Column = [heading: string, value: (line: Line, figures: Figures) => Cell | undefined]

/** Says "yes" where somebody has typed a figure that is otherwise calculated. */
const setByHand = (key: keyof Line) => (line: Line) => (num(line[key] as number | null) === null ? '' : 'yes')
/** The figure that a line holds in this column; null without one. */
const figureIn = (key: keyof Line) => (line: Line) => num(line[key] as number | null)

/** The columns of the exported workbook. */
const SHEET_COLS: Column[] = [
  ['Part #', line => line.part_no],
  ['Description', line => line.service_label ?? ''],
  ['Stock level', figureIn('par')],
  ['In revenue', line => (line.in_revenue === false ? 'no' : 'yes')],
  ['Cost', (_, { price }) => price.cost],
  ['Cost + inc', (_, { price }) => price.basis],
  ['Markup %', (_, { price }) => price.markup && Math.round(price.markup * 10_000) / 100],
  ['Markup set by hand', setByHand('markup')],
  ['Retail', (_, { price }) => price.retail],
  ['Retail set by hand', setByHand('retail_price')],
  ["Add'l parts", figureIn('additional_parts')],
  ['Advisor', figureIn('advisor_incentive')],
  ['Tech', figureIn('tech_incentive')],
  ['ALT', figureIn('alt_incentive')],
  ['Inc/unit', (_, { price }) => price.incBilled],
  ['Inc/unit set by hand', setByHand('container_incentive')],
  ['Inc/unit calculated', (_, { price }) => price.incCalc],
  ['Cost/unit', (_, { price }) => price.costAllIn],
  ['Labor/hr', (_, { labor }) => labor.rateInForce],
  ['Rate set by hand', setByHand('labor_rate')],
  ['Time', figureIn('labor_time')],
  ['Labor $', (_, { labor }) => labor.charge],
  ['Labor set by hand', setByHand('labor_price')],
  ['Total service', (_, { total }) => total],
  ['Cost/svc', (_, { price }) => price.costPerService],
  ['Gallons', figureIn('size_gallons')],
  ['Qts/service', figureIn('qts_per_service')],
  ['Source', line => line.source || 'card'],
]

const toFourPlaces = (value: Cell | undefined): Cell =>
  typeof value === 'number' ? Math.round(value * 10_000) / 10_000 : (value ?? null)

function sheetRows(): Cell[][] {
  const rates = ratesNow()
  return [
    SHEET_COLS.map(([heading]) => heading),
    ...liveShelf().map(line => {
      const figures = figuresOf(line, rates)
      return SHEET_COLS.map(([, value]) => toFourPlaces(value(line, figures)))
    }),
  ]
}

export async function exportSheet(): Promise<void> {
  const name = page.CURRENT?.name ?? ''
  const file = (name || 'account').replace(/[^\p{L}\p{N}_]+/gu, '-').toLowerCase()
  const tab = name.replace(/[:\\/?*[\]]/g, '').slice(0, 31) || 'Pricing'
  await saveWorkbook(`${file.replace(/-$/, '')}-pricing-${rnToday()}.xlsx`, [
    { name: tab, rows: sheetRows(), widths: [] },
  ])
}

/** What a box says on paper: the figure that applies, also one that it only shows in grey. */
function textOf(box: HTMLInputElement): string {
  if (box.type === 'checkbox') return box.checked ? '✓' : ''
  const greyText = box.placeholder === 'what it is' || box.dataset.k === 'part_no' ? '' : box.placeholder
  const shown = box.value.trim() || greyText
  return num(shown) !== null && box.closest('.cash') ? `$${inCents(num(shown)!)}` : shown
}

/**
 * Builds the sheet to print, as a copy of the grid. Its head and foot have a blank row each as the margin, because browsers repeat these on every
 * page.
 */
export function shelfPrintBuild(): void {
  const grid = $('shelfList').querySelector('table')
  $('shelfPrint').replaceChildren()
  // Nothing is printed once the record was left, though its grid is still in the page.
  if (!grid || !isShowing('detail')) return
  // Rate and markup, which the printed heading names, may have changed since the prices were drawn.
  shelfSummary()
  repriceAll()
  const copy = grid.cloneNode(true) as HTMLTableElement
  const boxes = [...grid.querySelectorAll('input')]
  for (const [i, box] of [...copy.querySelectorAll('input')].entries()) box.replaceWith(textOf(boxes[i]!))
  for (const heading of copy.querySelectorAll('th button')) heading.replaceWith(heading.textContent.replace(' ▾', ''))
  for (const part of copy.querySelectorAll('td button, .grip')) part.remove()
  for (const part of [copy, ...copy.querySelectorAll('*')]) {
    part.removeAttribute('title')
    part.removeAttribute('style')
  }
  copy.className = ''
  const [headRow] = copy.tHead!.rows
  headRow!.classList.add('cols1')
  for (const cell of [headRow!.cells[0], [...headRow!.cells].at(-1)]) if (!cell?.textContent?.trim()) cell?.remove()
  for (const row of copy.tBodies[0]!.rows)
    if (!row.lastElementChild?.textContent?.trim()) row.lastElementChild?.remove()
  copy.tHead!.prepend(
    element(html`<tr class="pgpad"><th colspan="40"></th></tr>`),
    element(html`<tr><th class="ph" colspan="40"></th></tr>`),
  )
  copy.querySelector('.ph')!.append(...$('printHead').cloneNode(true).childNodes)
  copy.createTFoot().append(element(html`<tr class="pgpad"><td colspan="40"></td></tr>`))
  $('shelfPrint').append(copy)
}
