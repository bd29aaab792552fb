// The dialog for lost sales: parts that the customer wanted and the van didn't have. It also closes a call on which nothing was sold.
import { askChoice, boxOf, tell, typedIn, withDialogLocked } from '../page/index.ts'
import { closeModal, numberIn, openModal, rnCanonRow, tidy } from '../session/index.ts'
import { $, assign, draw, element, html } from '../theme/index.ts'
import { keyOf, unreadWords } from './catalogue.ts'
import { usd } from './figures.ts'
import { offShelfLine } from './lines.ts'
import { backToPick } from './list/list.ts'
import { notNumbers } from './not-numbers.ts'
import { docNamed, isChangeable, owedOf, partsInWords } from './paper/status.ts'
import { loadAccountPricing, unitValueOf } from './pricing.ts'
import { persist } from './save/persist.ts'
import { renderSheet } from './sheet/draw.ts'
import { page, type Line } from './state.ts'
import { renderSummary } from './summary/draw.ts'
import { openSummary } from './summary/open.ts'
import { isShowing } from './views.ts'

/** Makes a row of the dialog, for one part. */
function lostRow(part = '', qty: number | null = null): HTMLElement {
  const row = element(html`<div class="row lost">
    <input data-part list="lostParts" value="${part}" placeholder="part number" aria-label="Part number" autocomplete="off" spellcheck="false">
    <input data-qty data-number min="0" inputmode="decimal" class="num" value="${qty}" placeholder="qty" aria-label="Quantity">
    <button type="button" class="btn quiet" title="Take this line off" aria-label="Take this line off">✕</button></div>`)
  row.querySelector('button')!.addEventListener('click', () => row.remove())
  return row
}

/** `lost` only records lost sales. `nosale` also closes the call, on which nothing was sold. */
type Mode = 'lost' | 'nosale'
/** What the dialog was opened for. */
let LOST_MODE: Mode = 'nosale'

/** What the dialog says, by what it was opened for. */
const modeWords = {
  nosale: {
    title: 'No sale on this stop',
    save: 'Save — no sale',
    sub: 'Your counts are saved and the call is closed. If they wanted something the van did not have, list it below — it is kept as a lost sale.',
  },
  lost: {
    title: 'Lost sales',
    save: 'Save lost sales',
    sub: 'Parts the customer wanted that the van could not supply. They are saved on this call with what they would have sold for.',
  },
}

/** Stops a no-sale on a call with a return: once the call is closed, nobody makes the credit memo for it. */
async function askForCredit(returned: string): Promise<void> {
  const answer = await askChoice(
    'This call has a return on it',
    html`<b>${returned}</b> is coming back. No sale closes the call, so the store would never get credit for it. Raise the credit memo from the
    Summary first, or take the return off.`,
    [{ answer: 'summary', words: 'Open the Summary', cls: 'go' }],
  )
  if (answer) await openSummary()
}

/** Opens the dialog, unless the call has an order or paper that a no-sale would contradict. */
function openLost(mode: Mode): void {
  if (page.READONLY || !page.ACCOUNT) return
  const isNoSale = mode === 'nosale'
  const refused = notNumbers()
  if (refused) return tell(isNoSale ? 'sheetMsg' : 'sumMsg', refused)
  if (isNoSale && page.LINES.some(({ ordered }) => (ordered ?? 0) > 0)) {
    return tell(
      'sheetMsg',
      'This call has an order on it. A no-sale stop sells nothing — take the order off, or invoice it from the Summary.',
    )
  }
  // A document that bills something, and that the rep can't change any more.
  const soldDoc = isNoSale && page.PAPER.find(doc => doc.kind !== 'credit' && !isChangeable(doc) && doc.line_count)
  if (soldDoc) {
    return tell(
      'sheetMsg',
      `This call already has the ${docNamed(soldDoc)}, so it can't be closed as No sale. If that was raised in error, void it first.`,
    )
  }
  tell('sheetMsg', '')
  // The parts that come back, in words.
  const returned = isNoSale && partsInWords(owedOf().filter(({ qty }) => qty < 0))
  if (returned) return void askForCredit(returned)
  LOST_MODE = mode
  $('lostTitle').textContent = modeWords[mode].title
  $('lostSub').textContent = modeWords[mode].sub
  $('saveLost').textContent = modeWords[mode].save
  $('lostReason').hidden = !isNoSale
  boxOf('lostWhy').value = boxOf('lostNote').value = ''
  const lost = page.LINES.filter(({ lost_qty }) => lost_qty)
  $('lostRows').replaceChildren(...(lost.length ? lost.map(line => lostRow(line.part_no, line.lost_qty)) : [lostRow()]))
  draw(
    $('lostParts'),
    html`${page.LINES.map(line => html`<option value="${line.part_no}">${line.service_label}</option>`)}`,
  )
  tell('lostMsg', '')
  openModal('mLost', isNoSale ? $('lostWhy') : $('lostRows').querySelector('input')!)
}

/** Units of a part that could not be sold. `line`: the part's line on the call, or a new one. */
interface LostSale {
  line: Line
  qty: number
}

/**
 * Reads the dialog's rows: each part once, with its line on the call or a new one. `wrong`: the part numbers in rows whose part is unknown or whose
 * quantity is missing.
 */
function readLost(): { lost: LostSale[]; wrong: string[] } {
  // `found`: the lost sales, by the part's key (`keyOf`).
  const [found, wrong]: [Map<string, LostSale>, string[]] = [new Map(), []]
  for (const row of $('lostRows').children) {
    const part = row.querySelector<HTMLInputElement>('[data-part]')!.value.trim()
    const qty = numberIn(row.querySelector<HTMLInputElement>('[data-qty]')!.value) ?? 0
    if (!part && qty <= 0) continue
    const product = rnCanonRow(part)
    const line =
      found.get(keyOf(part))?.line ??
      page.LINES.find(one => keyOf(one.part_no) === keyOf(part)) ??
      (part && product ? { ...offShelfLine(product.part_no, product.id, null, page.LINES.length), edited: true } : null)
    if (!line || qty <= 0) wrong.push(part || '(no part number)')
    else found.set(keyOf(part), { line, qty: qty + (found.get(keyOf(part))?.qty ?? 0) })
  }
  return { lost: [...found.values()], wrong }
}

/** Puts the lost sales on the call, and the reason for a no-sale. Answers a function that takes them off again, for a save that fails. */
function recordLost(lost: LostSale[], reason: string | null): () => void {
  const { VISIT: visit, LINES: lines } = page
  const linesBefore = lines.map(line => ({ line, lost_qty: line.lost_qty, lost_unit_value: line.lost_unit_value }))
  const outcomeBefore = { outcome: visit!.outcome, outcome_reason: visit!.outcome_reason }
  for (const line of lines) assign(line, { lost_qty: null, lost_unit_value: null })
  for (const { line, qty } of lost) {
    assign(line, { lost_qty: qty, lost_unit_value: unitValueOf(line) })
    if (!lines.includes(line)) lines.push({ ...line, sort: lines.length })
  }
  if (reason) assign(visit!, { outcome: 'no_sale', outcome_reason: reason })
  return () => {
    lines.splice(linesBefore.length)
    for (const { line, ...figures } of linesBefore) assign(line, figures)
    assign(visit!, outcomeBefore)
  }
}

/** Saves the call with its lost sales and, for a no-sale, closes it. */
async function saveLost(): Promise<void> {
  const isNoSale = LOST_MODE === 'nosale'
  const why = boxOf('lostWhy').value
  if (isNoSale && !why) {
    boxOf('lostWhy').focus()
    return tell('lostMsg', 'Say why nothing was sold.')
  }
  const { lost, wrong } = readLost()
  if (wrong.length)
    return tell(
      'lostMsg',
      unreadWords() ??
        `Check ${wrong.join(', ')}: each lost line needs a part number the catalogue knows and a quantity.`,
    )
  const [account, visit] = [page.ACCOUNT!, page.VISIT!]
  tell('lostMsg', 'Saving…', 'busy')
  const saved = await withDialogLocked('mLost', async () => {
    await loadAccountPricing(
      account.id,
      lost.map(({ line }) => line),
    )
    const undo = recordLost(lost, isNoSale ? [why, typedIn('lostNote')].filter(Boolean).join(' — ') : null)
    const answer = await persist(isNoSale ? 'complete' : 'open', 'lostMsg', { tells: true })
    if (!answer) undo()
    return answer
  })
  if (!saved) return renderSheet()
  closeModal('mLost')
  const units = lost.reduce((sum, { qty }) => sum + qty, 0)
  const value = lost.reduce((sum, { line, qty }) => sum + (unitValueOf(line) ?? 0) * qty, 0)
  const lostWords = units
    ? ` Lost: ${tidy(units)} ${units === 1 ? 'unit' : 'units'}${value ? `, ${usd(value)}` : ''}.`
    : ''
  if (isNoSale) {
    backToPick()
    if (!visit.outcome) {
      const why =
        visit.status === 'complete'
          ? 'because the customer has signed for something'
          : 'because something is ordered on it or coming back. The call stays open'
      return tell(
        'pickMsg',
        `${account.name}: saved, but not as No sale, ${why}.${saved.paper.note}${lostWords}`,
        'busy',
      )
    }
    if (visit.status !== 'complete') {
      return tell(
        'pickMsg',
        `${account.name}: no sale recorded. The call stays open, because a document on it is not signed yet.${saved.paper.note}${lostWords}`,
        'busy',
      )
    }
    return tell(
      'pickMsg',
      `${account.name}: no sale recorded and the call closed${
        saved.isHeld ? ' on this device — send it from Visits when you have signal' : ''
      }.${saved.paper.note}${lostWords}`,
      saved.paper.failed ? 'bad' : 'ok',
    )
  }
  renderSheet()
  if (isShowing('sum')) renderSummary()
  const { note, failed } = saved.paper
  tell(
    'sumMsg',
    `${saved.isHeld ? 'Saved on this device.' : 'Saved.'}${note}${lostWords || ' No lost sales on this call.'}`,
    failed ? 'bad' : 'ok',
  )
}

export function wireLost(): void {
  $('noSaleBtn').addEventListener('click', () => openLost('nosale'))
  $('sumLost').addEventListener('click', () => openLost('lost'))
  $('lostMore').addEventListener('click', () => {
    const row = lostRow()
    $('lostRows').append(row)
    row.querySelector('input')!.focus()
  })
  $('lostCancel').addEventListener('click', () => closeModal('mLost'))
  $('saveLost').addEventListener('click', () => void saveLost())
}
