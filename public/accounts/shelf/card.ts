// The card Products / Pricing: which parts a store carries, how many, and at what price. It is saved with the rest of the record.
import { rnFetchAll } from '../../data/index.ts'
import { clipFarRows, client, wireGridKeys } from '../../page/index.ts'
import { fractionOf, numberIn, rnKeypad } from '../../session/index.ts'
import { $, assign, draw, html, rnSay } from '../../theme/index.ts'
import { distributorRules } from '../load.ts'
import { refill, savedState, type RecordCard } from '../record/cards.ts'
import { confirmRemove } from '../remove.ts'
import { controlOf } from '../settings/form.ts'
import { page, settingsOf, whenChanged, type Account } from '../state.ts'
import { wireArranging } from './arrange.ts'
import {
  INC_KEYS,
  incAsked,
  incTriplet,
  keepPartsOnRows,
  keyOf,
  resolveProduct,
  saysAnything,
  shelf,
  type Line,
  type WaitingChange,
} from './lines.ts'
import { markOf, removeShopMark } from './marks.ts'
import { loadIncentiveOutliers } from './outliers.ts'
import { fillDescription, redrawShelfRows, repriceAll, repriceRow, shelfTr } from './paint.ts'
import { num } from './pricing.ts'
import { shelfTable, wordingOf } from './rows.ts'
import { readPending, readPendingAgain, saveShelf, shelfNow, type LineToSave } from './save.ts'
import { exportSheet, shelfPrintBuild } from './print.ts'
import { shelfSummary } from './summary.ts'

const viewNames = { stock: 'Stock', pricing: 'Pricing' }

/** A box above the shelf for a setting of the account: its labor rate or its markup. */
const accountBox = (id: string, column: string, words: string, step: number) => html`<label class="f">${words}
  <input id="${id}" data-of="${column}" class="num" data-number min="0" step="${step}" inputmode="decimal" value="${controlOf('f_', column).value}"></label>`

/** Every line as it would be saved. Each keystroke asks for the lines many times, so they are kept until the current event is handled. */
let linesToSave: LineToSave[] | null = null

/** The account and the view (Stock or Pricing) that were drawn last. */
let drawnFor = ''

export function renderShelf(): void {
  linesToSave = null
  // When the same view is drawn again, it stays scrolled to the same columns.
  const drawnBefore = drawnFor
  drawnFor = `${shelf.of} ${shelf.SHELF_VIEW}`
  const scrolledBy = drawnBefore === drawnFor ? $('shelfList').querySelector('.scroll')?.scrollLeft : 0
  shelfSummary()
  const isPricing = shelf.SHELF_VIEW === 'pricing'
  document.body.classList.toggle('wideGrid', isPricing)
  draw(
    $('shelfList'),
    html`
    <div class="switch" role="group" aria-label="What the shelf shows">${Object.entries(viewNames).map(
      ([view, words]) =>
        html`<button type="button" data-sview="${view}" aria-pressed="${String(view === shelf.SHELF_VIEW)}">${words}</button>`,
    )}</div>
    ${
      isPricing &&
      html`<div class="pricebar">
      ${accountBox('sh_rate', 'labor_rate', 'Labor $/hr', 0.01)}${accountBox('sh_markup', 'markup', 'Markup %', 0.1)}
      <p class="sub">Rate and markup belong to the account, so they move every line at once. Type over a Labor $ or Retail to decide that line instead;
        empty it to go back to the formula. A bulk fluid's container size is set on the Stock view.</p>
    </div>`
    }
    ${shelfTable()}
    <button type="button" class="btn" data-sadd>+ Add a line</button>`,
  )
  clipFarRows([...$('shelfList').querySelectorAll<HTMLElement>('tbody > tr')])
  rnKeypad.claim($('shelfList'), '[data-number]')
  if (scrolledBy) $('shelfList').querySelector('.scroll')!.scrollLeft = scrolledBy
}

/**
 * Reads what the parts on the shelf cost by the account's price list, because the database doesn't price lines yet that were imported or added since
 * the last save.
 */
export async function refreshCosts(account: Account): Promise<void> {
  const listId = settingsOf(account.id)?.price_list_id
  if (!listId) return
  const { data } = await rnFetchAll(
    () => client.from('rn_current_prices').select('product_id, price').eq('price_list_id', listId),
    ['price_list_id', 'product_id'],
  )
  if (shelf.of !== account.id || settingsOf(account.id)?.price_list_id !== listId) return
  const prices = new Map(data.map(({ product_id, price }) => [product_id ?? '', num(price)]))
  const before = JSON.stringify([...shelf.COSTS])
  for (const { part_no } of shelf.SHELF) {
    const price = prices.get(resolveProduct(part_no)?.id ?? '')
    if (price !== null && price !== undefined) shelf.COSTS.set(keyOf(part_no), price)
  }
  if (JSON.stringify([...shelf.COSTS]) !== before) repriceAll()
}

/** Fills in what a container of each part costs the account, as the page has read it last. */
function fillCosts({ id }: Account): void {
  const known = (page.COSTS.get(id) ?? []).flatMap(({ part_no, container_cost }) =>
    container_cost === null ? [] : [[keyOf(part_no), Number(container_cost)] as const],
  )
  shelf.COSTS = new Map(known)
}

/** Fills the card Products / Pricing with the account's shelf as it is on file. */
function seedShelf(account: Account): void {
  if (shelf.of !== account.id) assign(shelf, { of: account.id, SHELF_SORT: null, OUTLIERS: new Map() })
  const rows = page.SHELVES.get(account.id) ?? []
  shelf.SHELF = structuredClone(rows)
  shelf.SHELF_LIVE = new Map(rows.map(row => [row.id, incTriplet(row)]))
  shelf.SPIFF_SHOWN = new Map(page.SPIFF_HOLD ? shelf.SPIFF_PENDING : null)
  // Where changes need approval, the boxes show the incentives that were requested, and the rep goes on from those.
  for (const line of page.SPIFF_HOLD ? shelf.SHELF : []) {
    const request = shelf.SPIFF_PENDING?.get(line.id ?? '')
    const asked = request && incAsked(request, incTriplet(line))
    if (asked) for (const [i, key] of INC_KEYS.entries()) line[key] = asked[i] ?? null
  }
  fillCosts(account)
  renderShelf()
  void refreshCosts(account)
}

/**
 * What a line holds in the column `key` once `typed` is in its box. A markup is typed as a percent, and held as a fraction. What is no number, such as
 * 12+3, is held as it was typed: the box still shows it when the shelf is drawn anew, and the save names it.
 */
function valueOfTyped(key: string, typed: string): unknown {
  if (key === 'part_no' || key === 'service_label') return typed
  const figure = key === 'markup' ? fractionOf(typed) : numberIn(typed)
  if (figure === null) return typed.trim() || null
  return key === 'par' ? Math.trunc(figure) : figure
}

/** Takes over what somebody has typed or ticked in a line. */
function onEdit(box: HTMLInputElement): void {
  const i = Number(box.dataset.s)
  const key = box.dataset.k!
  const line = shelf.SHELF[i]!
  if (box.type === 'checkbox') {
    assign(line, { [key]: box.checked })
    if (key === 'active') shelfTr(i)!.classList.toggle('off', !box.checked)
    return
  }
  assign(line, { [key]: valueOfTyped(key, box.value) })
  // Later imports leave a "manual" line alone. A stock level doesn't need that: no import changes it.
  if (key !== 'par') line.source = 'manual'
  if (removeShopMark(line, key)) {
    box.classList.remove('shopedit')
    box.removeAttribute('data-shop')
    box.removeAttribute('data-fact')
    box.title = ''
  }
  if (key === 'service_label') line.service_typed = true
  if (key === 'service_label' || key === 'part_no') {
    fillDescription(line)
    redrawShelfRows([i])
  }
  if (key !== 'part_no') repriceRow(i)
}

function removeLine(i: number): void {
  const line = shelf.SHELF[i]!
  const drop = () => {
    // The card may have been filled again while the question was open. The line is another object then, with the same id.
    shelf.SHELF = shelf.SHELF.filter(other => other !== line && !(line.id && other.id === line.id))
    renderShelf()
  }
  if (!saysAnything(line)) return drop()
  confirmRemove(
    line.part_no.trim() || 'This line',
    line.service_label || 'line',
    drop,
    html`Its sales history stays — that lives on the visits, not on this list.
    What goes is this account's setup for it: stock level, incentives, and any price or labor you typed over.</p>
    <p>For something seasonal, untick <b>Active</b> instead — it keeps all of that and just drops the line off the count sheet.`,
    undefined,
    'Remove this product?',
  )
}

function addLine(): void {
  shelf.SHELF.push({ part_no: '', par: null, service_label: '', sort: shelf.SHELF.length, source: 'manual' })
  renderShelf()
  shelfTr(shelf.SHELF.length - 1)!
    .querySelector<HTMLInputElement>('[data-k=part_no]')!
    .focus()
}

async function showView(view: 'stock' | 'pricing'): Promise<void> {
  shelf.SHELF_VIEW = view
  renderShelf()
  if (view === 'stock' || shelf.OUTLIERS.size) return
  await loadIncentiveOutliers().catch(() => {})
  // Marks unusual incentives in the boxes that are there. They are not drawn again, because somebody may be typing in one.
  for (const box of $('shelfList').querySelectorAll<HTMLInputElement>(
    '[data-k=advisor_incentive], [data-k=tech_incentive]',
  )) {
    const mark = markOf(shelf.SHELF[Number(box.dataset.s)]!, box.dataset.k!)
    if (mark?.cls !== 'odd') continue
    box.classList.add('odd')
    box.title = mark.title
    box.dataset.fact = ''
  }
}

function pressInShelf(button: HTMLElement): void {
  const { sview, restore, remove, sadd } = button.dataset
  if (sview) void showView(sview as 'stock' | 'pricing')
  if (sadd !== undefined) addLine()
  if (remove) removeLine(Number(remove))
  if (!restore) return
  const line = shelf.SHELF[Number(restore)]!
  assign(line, { service_label: wordingOf(line), service_typed: false })
  redrawShelfRows([Number(restore)])
}

export function wireShelf(): void {
  const list = $('shelfList')
  list.addEventListener('input', event => {
    const box = event.target as HTMLInputElement
    if (box.dataset.s !== undefined) return onEdit(box)
    if (!box.dataset.of) return
    controlOf('f_', box.dataset.of).value = box.value
    repriceAll()
  })
  // Labor rate and markup are also in the settings form. Typing there changes the prices on the shelf, too.
  for (const column of ['labor_rate', 'markup']) {
    const control = controlOf('f_', column)
    control.addEventListener('input', () => {
      const box = list.querySelector<HTMLInputElement>(`[data-of=${column}]`)
      if (box) box.value = control.value
      repriceAll()
    })
  }
  // After another part number was typed, lines may have to exchange their ids. That waits until the number is complete: half typed, it may be that of
  // another part.
  list.addEventListener('change', ({ target }) => {
    if ((target as HTMLElement).dataset.k === 'part_no') keepPartsOnRows()
  })
  wireGridKeys(list, { boxes: '[data-s]' })
  // `repriceRow` leaves the box in use alone. So the grey figure in a box for markup or labor rate may be out of date until the box is left.
  list.addEventListener('focusout', ({ target }) => {
    const { s, k } = (target as HTMLElement).dataset
    if (k === 'markup' || k === 'labor_rate') repriceRow(Number(s))
  })
  list.addEventListener('click', event => {
    const button = (event.target as Element).closest<HTMLElement>('button')
    if (button) pressInShelf(button)
  })
  wireArranging(renderShelf)
  for (const [id, act] of [
    ['shExport', () => exportSheet().catch(error => rnSay('Could not export', String(error)))],
    [
      'shPrint',
      () => {
        shelfPrintBuild()
        window.print()
      },
    ],
  ] as const) {
    $(id).addEventListener('click', event => {
      event.stopPropagation()
      void act()
    })
  }
  addEventListener('beforeprint', shelfPrintBuild)
  // The catalogue may arrive after the shelf was drawn. Only now can the shelf's parts be found in it, with their descriptions and prices.
  whenChanged(['catalogue'], () => {
    if (!page.CURRENT || shelf.of !== page.CURRENT.id) return
    fillCosts(page.CURRENT)
    // Only a line whose part number was changed here gets the catalogue's description. One that was saved without a description stays without.
    const saved = new Map((savedState(shelfCard) as LineToSave[] | undefined)?.map(line => [line.id, line.part_no]))
    for (const line of shelf.SHELF) if (line.part_no.trim() !== saved.get(line.id ?? '')) fillDescription(line)
    redrawShelfRows(shelf.SHELF.keys())
    repriceAll()
    return refreshCosts(page.CURRENT)
  })
}

function state(): LineToSave[] {
  if (linesToSave === null)
    queueMicrotask(() => {
      linesToSave = null
    })
  return (linesToSave ??= shelfNow())
}

/** The shelf with unsaved changes: its lines, and the requests for other incentives that their boxes show. */
interface TypedShelf {
  lines: Line[]
  shown: [string, WaitingChange][]
}

export const shelfCard: RecordCard<LineToSave[], TypedShelf> = {
  at: 'shelfList',
  async read(account) {
    shelf.SPIFF_PENDING = null
    const [pending] = await Promise.all([readPending(account.id), distributorRules])
    if (page.CURRENT?.id !== account.id) return
    shelf.SPIFF_PENDING = pending
    refill(shelfCard, account)
  },
  readAgain: readPendingAgain,
  seed: seedShelf,
  state,
  typed: () => ({ lines: shelf.SHELF, shown: [...shelf.SPIFF_SHOWN] }),
  retype({ lines, shown }) {
    assign(shelf, { SHELF: lines, SPIFF_SHOWN: new Map(shown) })
    renderShelf()
  },
  save: (account, now, known) => saveShelf(account, now, known, renderShelf),
}
