// The settings form. The page has two: for a new account, where the box for the phone number has the id `m_phone`, and in an account's record, where
// it is `f_phone`.
import { isUnread } from '../../page/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import { isWithheld, page, type Settings } from '../state.ts'
import { boxText, CHECKS, FIELDS, rnPct, TERMS, valueToStore, type TypedSettings } from './fields.ts'

/** Which of the two forms: `m_` for a new account, `f_` in an account's record. */
export type Prefix = 'm_' | 'f_'
type Field = (typeof FIELDS)[number]
type Control = HTMLInputElement | HTMLSelectElement

/** The control for a column of the settings. It may also be a `select`, though the type says input. */
export const controlOf = (prefix: Prefix, column: string): HTMLInputElement => $<HTMLInputElement>(prefix + column)

function controlHtml(prefix: Prefix, { column, kind, min, max, step, length }: Field): Markup {
  const id = prefix + column
  if (kind === 'list') return html`<select id="${id}"></select>`
  if (kind === 'terms')
    return html`<select id="${id}"><option value=""></option>${TERMS.map(term => html`<option value="${term}">${term}</option>`)}</select>`
  if (kind === 'notes') return html`<textarea id="${id}" rows="2"></textarea>`
  if (kind === 'text') return html`<input id="${id}" autocomplete="off"${length && html` maxlength="${length}"`}>`
  return html`<input id="${id}" data-number inputmode="${step ? 'decimal' : 'numeric'}" autocomplete="off" min="${min}"${
    max && html` max="${max}"`
  }${step && html` step="${step}"`}>`
}

const fieldHtml = (prefix: Prefix, one: Field): Markup =>
  html`<label class="f${one.wide && ' wide'}">${one.label} ${controlHtml(prefix, one)}${
    (one.hint || one.counts) && html`<small id="${prefix}${one.column}_hint">${one.hint}</small>`
  }</label>`

const groupHtml = (prefix: Prefix, wanted: Field['group']) =>
  FIELDS.filter(one => one.group === wanted).map(one => fieldHtml(prefix, one))

/** Draws the settings form without any values: its boxes into `grid`, its tick boxes into `checks`. */
export function renderForm(prefix: Prefix, grid: Element, checks: Element): void {
  draw(
    grid,
    html`
    <div class="fields">
      ${prefix === 'f_' && html`<label class="f wide">Name <input id="f_acct_name" autocomplete="off"></label>`}
      ${groupHtml(prefix, 'acct')}
    </div>
    <div id="${prefix}billOff" class="row">
      <button type="button" class="btn sm" data-bill="on">+ Bills to a different address</button>
      <small class="muted">Only if the invoice goes somewhere other than the address above.</small>
    </div>
    <div id="${prefix}billOn" hidden>
      <div class="row"><h3>Bill to</h3>
        <button type="button" class="btn quiet sm" data-bill="off" title="Bill to the account's own address instead">use the address above</button></div>
      <div class="fields">${groupHtml(prefix, 'bill')}</div>
    </div>
    <h3>Headcount</h3>
    <div class="fields">${groupHtml(prefix, 'ppl')}</div>`,
  )
  draw(
    checks,
    html`${CHECKS.map(
      ({ column, label, hint, by }) => html`<label class="tick">
    <input type="checkbox" id="${prefix}${column}"${by && html` checked`}> <span>${label}${hint && html` <small class="muted">· ${hint}</small>`}</span></label>`,
    )}`,
  )
  grid.addEventListener('click', event => {
    const bill = (event.target as Element).closest<HTMLElement>('[data-bill]')?.dataset.bill
    if (bill) showBill(prefix, bill === 'on', true)
  })
}

/** The columns of the billing address. */
const billColumns = FIELDS.filter(one => one.group === 'bill').map(({ column }) => column)

/** Shows or hides the boxes of the billing address. A press that hides them also empties them: while all are blank, the store itself is billed. */
function showBill(prefix: Prefix, on: boolean, pressed = false): void {
  $(`${prefix}billOn`).hidden = !on
  $(`${prefix}billOff`).hidden = on
  if (pressed && on) controlOf(prefix, 'bill_to_name').focus()
  for (const column of pressed && !on ? billColumns : []) controlOf(prefix, column).value = ''
}

const unlistedWords = '(the one on file — the list could not be read just now)'

/** Adds a value that the list lacks, so that it can be chosen. */
export function addOption(select: Control, value: string, words = unlistedWords): void {
  if (!value || [...(select as HTMLSelectElement).options].some(option => option.value === value)) return
  const option = new Option(words, value)
  option.dataset.marked = ''
  select.append(option)
}

/** Chooses a value, also one that is not offered: a save must not write blank over what a list cannot show. */
export function chooseOption(select: Control, value: string, words?: string): void {
  for (const option of select.querySelectorAll('[data-marked]')) option.remove()
  addOption(select, value, words)
  select.value = value
}

/** Fills the lists of price lists and of account types. What was chosen stays. */
export function fillLists(): void {
  const offered = {
    price_list_id: { none: '— none —', rows: page.LISTS },
    account_type_id: { none: '— not said yet —', rows: page.ATYPES },
  }
  // Both forms have the lists: the one for a new account, and the one in an account's record.
  for (const prefix of ['m_', 'f_'] as const) {
    for (const [column, { none: blankWords, rows }] of Object.entries(offered)) {
      const select = controlOf(prefix, column)
      const { value } = select
      draw(
        select,
        html`<option value="">${blankWords}</option>${rows.map(
          ({ id, name }) =>
            html`<option value="${id}"${column === 'price_list_id' && isWithheld(id) && html` disabled`}>${name}</option>`,
        )}`,
      )
      chooseOption(select, value)
    }
  }
}

/** Fills the form with an account's settings, or empties it where there is no `row`. */
export function setForm(prefix: Prefix, row?: Partial<Settings>): void {
  for (const one of FIELDS) {
    const box = controlOf(prefix, one.column)
    const value = boxText(one, row)
    if (one.kind === 'list') chooseOption(box, value)
    else if (one.kind === 'terms') chooseOption(box, value, `${value} (as imported)`)
    else box.value = value
    if (one.percent) box.dataset.whole = String(row?.[one.column] ?? '')
    if (prefix === 'f_' && one.counts) box.dataset.counts = value ? 'no' : 'yes'
  }
  for (const { column, by } of CHECKS) controlOf(prefix, column).checked = row?.[column] ?? by
  showBill(
    prefix,
    billColumns.some(column => row?.[column]),
  )
}

/** What a box holds. A percent is shown rounded: the exact one is kept until somebody types another. */
function valueOf(one: Field, box: HTMLInputElement): string | number | null {
  const { value, dataset } = box
  if (dataset.counts === 'yes') return null
  // Such a text differs from what is on file. So the form counts as changed, and a save names the box.
  if (isUnread(box)) return value || null
  return dataset.whole && value === rnPct(dataset.whole) ? Number(dataset.whole) : valueToStore(one, value)
}

export function readForm(prefix: Prefix): TypedSettings {
  const typed = FIELDS.map(one => [one.column, valueOf(one, controlOf(prefix, one.column))])
  return Object.fromEntries([
    ...typed,
    ...CHECKS.map(({ column }) => [column, controlOf(prefix, column).checked]),
  ]) as TypedSettings
}
