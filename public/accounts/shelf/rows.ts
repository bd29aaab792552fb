// The shelf as a grid, in two views: the parts with their stock levels, and what each service costs and earns.
import { html, type Markup } from '../../theme/index.ts'
import { page } from '../state.ts'
import { calculatedText, markupState, rateState, sizeOf, type BoxState, type OVERRIDES } from './boxes.ts'
import { figuresOf, type Figures } from './figures.ts'
import { catalogueLabel, keyOf, resolveProduct, shelf, shelfDupes, type Line } from './lines.ts'
import { markOf } from './marks.ts'
import { fmtSvc, gapWords, num, pmoney, zed } from './pricing.ts'

/** A column of a line of the shelf. */
type Key = keyof Line

/** What a box shows, and how. */
interface BoxOptions {
  value?: unknown
  placeholder?: string
  title?: string
  /** The step of a box for figures: 1 if it takes whole numbers only. */
  step?: number
  /** The CSS class of the box. */
  cls?: string
  readOnly?: boolean
  /** Whether the box takes text, not a figure. */
  text?: boolean
}

/** The box for a figure or text of line `i`. */
function box(
  i: number,
  key: Key,
  { value, placeholder, title, step = 0.01, cls = '', readOnly, text }: BoxOptions,
): Markup {
  const line = shelf.SHELF[i]!
  const mark = markOf(line, key)
  // The attributes of a box for text, or of one for a figure.
  const kind = text
    ? html`autocomplete="off" spellcheck="false"`
    : html`data-number min="0" step="${step}" inputmode="${step === 1 ? 'numeric' : 'decimal'}" autocomplete="off"`
  const classes = [!text && 'num', cls, mark?.cls].filter(Boolean).join(' ')
  return html`<input data-s="${i}" data-k="${key}" ${kind} class="${classes}" value="${value}" placeholder="${placeholder}"
    title="${mark?.title ?? title}"${readOnly && html` readonly`}${
      mark && html` data-fact`
    }${mark?.cls === 'shopedit' && html` data-shop`} aria-label="${headings[key] ?? key} of ${line.part_no || 'the new line'}">`
}

/** What the columns of a line are called, for screen readers and in messages. */
export const headings: Partial<Record<Key, string>> = {
  part_no: 'Part #',
  service_label: 'Description',
  par: 'Stock level',
  size_gallons: 'Gallons',
  qts_per_service: 'Quarts a service',
  markup: 'Markup',
  retail_price: 'Retail',
  additional_parts: 'Additional parts',
  advisor_incentive: 'Advisor incentive',
  tech_incentive: 'Technician incentive',
  alt_incentive: 'ALT incentive',
  container_incentive: 'Incentive a unit',
  labor_rate: 'Labor rate',
  labor_time: 'Time',
  labor_price: 'Labor',
  active: 'Active',
  in_revenue: 'Rev',
}

/** Whether the line's part is on another line, too. `twice`: the parts that are on several lines, as `shelfDupes` lists them. */
export const isDupe = ({ part_no }: Line, twice: ReturnType<typeof shelfDupes>): boolean =>
  twice.size > 0 && twice.has(keyOf(part_no))

/**
 * The CSS class and the tooltip of a part number's box: they mark duplicates, and parts that the catalogue lacks. Notes on the line whether it was
 * drawn as a duplicate (`_wasDupe`).
 */
export function partFlag(line: Line, twice: ReturnType<typeof shelfDupes>): { cls: string; title: string } {
  line._wasDupe = isDupe(line, twice)
  if (line._wasDupe) return { cls: 'want dupe', title: 'Listed more than once on this shelf' }
  // Until the catalogue is read, nobody can say that a part is missing there.
  const isKnown = page.PRODUCTS_READ || page.PRODUCTS.length > 0
  return isKnown && line.part_no.trim() && !resolveProduct(line.part_no)
    ? { cls: 'want', title: 'Not in the catalogue' }
    : { cls: '', title: '' }
}

/** What the catalogue calls the line's part. */
export const wordingOf = (line: Line): string => catalogueLabel(resolveProduct(line.part_no))

export const restoreTitle = (wording: string): string => `Use the catalogue's wording: ${wording}`
export const restoreButton = (i: number, wording: string): Markup =>
  html`<button type="button" class="btn sm" data-restore="${i}" title="${restoreTitle(wording)}">↻<span class="only-heard"> catalog</span></button>`

/** Whether the line's description differs from the catalogue's. */
export const isReworded = (line: Line): boolean =>
  !!line.service_label?.trim() && !!wordingOf(line) && wordingOf(line) !== line.service_label.trim()

/** The cell by which a line is dragged to another place. */
const grip = (i: number) => html`<td class="grip" data-grip="${i}" title="Drag to reorder">⋮⋮</td>`
const removeButton = (i: number) =>
  html`<button type="button" class="btn quiet sm" data-remove="${i}" title="Remove" aria-label="Remove">×</button>`

function nameCells(line: Line, i: number, twice: ReturnType<typeof shelfDupes>): Markup {
  const flag = partFlag(line, twice)
  return html`<td class="part">${box(i, 'part_no', { value: line.part_no, text: true, ...flag })}</td>
    <td class="label">${box(i, 'service_label', { value: line.service_label, text: true, placeholder: wordingOf(line) || 'what it is' })}</td>`
}

const activeTip =
  'Stocked here. Untick for something seasonal — it keeps its stock level, spiffs and\nprices but drops off the count sheet. ' +
  'Deleting removes it for good; history is kept either way.'

function stockCells(line: Line, i: number): Markup {
  const [gallons, quarts] = [num(line.size_gallons) ?? 0, num(line.qts_per_service) ?? 0]
  const servicesTip =
    gallons > 0 && quarts > 0
      ? `${Math.floor((gallons * 4) / quarts)} services a container`
      : 'How many quarts one service uses'
  const tickCell = (key: 'active' | 'in_revenue', title: string) =>
    html`<td class="tickCell"><input type="checkbox" data-s="${i}" data-k="${key}"${line[key] !== false && html` checked`} title="${title}" aria-label="${title}"></td>`
  return html`
    <td class="n">${box(i, 'par', { value: line.par, step: 1 })}</td>
    <td class="n">${box(i, 'size_gallons', { value: line.size_gallons, title: 'Blank for anything sold as a unit' })}</td>
    <td class="n">${box(i, 'qts_per_service', { value: line.qts_per_service, step: 0.1, title: servicesTip })}</td>
    ${tickCell('active', activeTip)}${tickCell('in_revenue', 'Counted in revenue reporting. Shop supplies usually are not.')}
    <td class="last">${isReworded(line) && restoreButton(i, wordingOf(line))}${removeButton(i)}</td>`
}

function costCell(line: Line, { price }: Figures): Markup {
  const size = sizeOf(line)
  const quarts = num(line.qts_per_service) ?? 0
  const title = size
    ? `The ${size} container — what the price list charges for one. Cost + inc beside it is per SERVICE${
        quarts > 0 ? ` (${quarts} qt)` : ''
      }, which is why they differ.`
    : 'What the price list charges for the container'
  return html`<span title="${title}">${pmoney(price.cost)}${size && html`<small>${size}</small>`}</span>`
}

/** A mark if somebody has typed an incentive to bill that differs from what is paid out. */
const gapMark = ({ price }: Figures): Markup | '' =>
  gapWords(price) && html`<span class="gold" title="${gapWords(price)}">● </span>`

/** The computed cells, by their class: repainted in place while somebody types. */
export const computedCells = (line: Line, figures: Figures): Record<string, Markup | string> => ({
  'c-cost': costCell(line, figures),
  'c-basis': pmoney(figures.price.basis),
  'c-allin': pmoney(figures.price.costAllIn),
  'c-total': pmoney(figures.total),
  'c-svc': pmoney(figures.price.costPerService),
  'c-gap': gapMark(figures),
})

function pricingCells(line: Line, i: number): Markup {
  const figures = figuresOf(line)
  // The part's cost, incentives, markup and retail price.
  const { price: priceFigures } = figures
  const cells = computedCells(line, figures)
  const cell = (cls: string, title = '') => html`<td class="n ${cls}" title="${title}">${cells[cls]}</td>`
  const cashCell = (key: Key, more: BoxOptions, cls = '') => html`<td class="n cash ${cls}">${box(i, key, more)}</td>`
  const overrideCell = (key: (typeof OVERRIDES)[number]) =>
    cashCell(key, {
      value: line[key],
      placeholder: calculatedText(key, figures),
      cls: num(line[key]) === null ? '' : 'edited',
    })
  const stateCell = (key: 'markup' | 'labor_rate', state: BoxState, step: number) =>
    html`<td class="n${key === 'labor_rate' && ' cash'}">${box(i, key, { ...state, step, cls: state.readOnly || state.value ? 'edited' : '' })}</td>`
  const shareCell = (key: Key) => cashCell(key, { value: zed(line[key] as number | null) }, 'inc')
  // Whether the incentives for a service are higher than the cost of what it uses.
  const isSteep =
    priceFigures.costPerService !== null && priceFigures.inc !== null && priceFigures.inc > priceFigures.costPerService
  const unitTip =
    priceFigures.svcPerCont === null
      ? 'What one unit costs the account, spiff included'
      : `One container, spiff included — ${fmtSvc(priceFigures.svcPerCont)} services' worth`
  return html`
    ${cell('c-cost')}
    ${cell('c-basis', 'Cost per service plus the incentives — what markup is applied to')}
    ${stateCell('markup', markupState(line, figures), 0.1)}
    ${overrideCell('retail_price')}
    ${cashCell('additional_parts', { value: zed(line.additional_parts) })}
    ${shareCell('advisor_incentive')}${shareCell('tech_incentive')}${shareCell('alt_incentive')}
    ${overrideCell('container_incentive')}
    ${cell('c-allin', unitTip)}
    ${stateCell('labor_rate', rateState(line, figures), 0.01)}
    <td class="n">${box(i, 'labor_time', { value: line.labor_time, step: 0.1 })}</td>
    ${overrideCell('labor_price')}
    ${cell('c-total', 'Retail + additional parts + labor — what the service costs the customer')}
    ${cell('c-svc', 'Cost per quart times quarts, before incentives')}
    <td class="last">${isSteep && html`<span class="gold" title="The incentive is larger than what the service costs — worth checking">⚠</span>`}<span
      class="c-gap">${cells['c-gap']}</span>${removeButton(i)}</td>`
}

const shelfRowHtml = (line: Line, i: number, twice: ReturnType<typeof shelfDupes>): Markup =>
  html`<tr data-srow="${i}" class="${shelf.SHELF_VIEW === 'stock' && line.active === false && 'off'}">${grip(i)}${nameCells(line, i, twice)}${
    shelf.SHELF_VIEW === 'stock' ? stockCells(line, i) : pricingCells(line, i)
  }</tr>`

/** A column's heading, which sorts the shelf when pressed. */
const sortable = (key: NonNullable<typeof shelf.SHELF_SORT>, words: string, rows = 1) =>
  html`<th class="sortable${key === 'par' && ' n'}" data-ssort="${key}" title="Sort the shelf by this"${rows > 1 && html` rowspan="${rows}"`}>
    <button type="button">${words}${shelf.SHELF_SORT === key && ' ▾'}</button></th>`

const activeHeadTip =
  'Stocked here. Untick for something seasonal -- it keeps its stock level, spiffs and prices but drops off the count sheet.'

const stockHead = (): Markup => html`<tr>
  <td></td>${sortable('part_no', 'Part #')}${sortable('service_label', 'Description')}${sortable('par', 'Stock level')}
  <th class="n" title="Container size, for a bulk fluid">Gallons</th><th class="n" title="How many quarts one service uses">Qts/svc</th>
  <th title="${activeHeadTip}">Active</th><th title="Counted in revenue reporting">Rev</th><td></td></tr>`

function pricingHead(): Markup {
  const head = (words: string, title = '') => html`<th class="n" rowspan="2" title="${title}">${words}</th>`
  return html`<tr>
      <td rowspan="2"></td>${sortable('part_no', 'Part #', 2)}${sortable('service_label', 'Description', 2)}
      ${head('Cost')}${head('Cost + inc')}${head('Markup %')}${head('Retail $')}${head("Add'l parts $")}
      <th class="grouphd inc" colspan="3" title="Per account per part — these three are one pot split three ways">Incentive $</th>
      ${head('Inc/unit $', 'The spiff on one container — what the invoice bills. Blank follows the per-service figures; type one to decide it.')}
      ${head('Cost/unit', 'What one container costs the account, spiff included')}${head('Labor $/hr')}${head('Time')}${head('Labor $')}
      ${head('Total svc')}${head('Cost/svc')}<td rowspan="2"></td>
    </tr><tr>${['Advisor', 'Tech', 'ALT'].map(words => html`<th class="n inc">${words}</th>`)}</tr>`
}

/** The minimum width of each column, in pixels. On a wide page the description gets most of the rest. The last column has room for two buttons. */
const widths = {
  stock: [22, 100, 180, 92, 66, 66, 56, 44, 88],
  pricing: [22, 124, 300, 86, 86, 82, 86, 90, 86, 86, 86, 86, 86, 86, 62, 86, 86, 86, 60],
}

export function shelfTable(): Markup {
  const isPricing = shelf.SHELF_VIEW === 'pricing'
  // The parts that are listed on several lines.
  const twice = shelfDupes()
  const growth = (width: number, i: number) => (i === 2 && !isPricing ? 6 * width : width)
  const columns = widths[shelf.SHELF_VIEW].map((width, i) => `minmax(${width}px, ${growth(width, i)}fr)`).join(' ')
  return html`<div class="scroll boxed"><table class="emptbl shelftbl${isPricing && ' pricing'}" style="--columns: ${columns}" data-nosort>
    <thead>${isPricing ? pricingHead() : stockHead()}</thead>
    <tbody>${shelf.SHELF.map((line, i) => shelfRowHtml(line, i, twice))}</tbody>
  </table></div>`
}
