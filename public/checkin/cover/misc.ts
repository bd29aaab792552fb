// The lines under “Misc” on the check-in sheet, one for each receipt. A line that is being typed in is not redrawn when others are added or removed.
import { passOverButtons } from '../../page/index.ts'
import { numberIn, rnKeypad } from '../../session/index.ts'
import { $, assign, element, html } from '../../theme/index.ts'
import { page, type Misc } from '../state.ts'
import { inBox } from './boxes.ts'
import { fieldsOf, hasTyped, isBlank, knownNow, mergedReceipts, wordsOf } from './receipts.ts'
import { retotal } from './totals.ts'

/** What each receipt said when it was last read or saved, by its id. */
const knownReceipts = new Map<string, string>()

/** Whether receipts were typed or removed, and not saved. */
export const miscTyped = (): boolean => hasTyped(page.MISC, knownReceipts)

/** The ids of receipts that this page has read or saved, and that were removed since. */
const removedIds = (kept: Misc[]): string[] =>
  [...knownReceipts.keys()].filter(id => !kept.some(line => line.id === id))

/** A receipt as the database's columns hold it. */
const columnsOf = ({ description, amount }: Omit<Misc, 'id'>) => ({ description: description.trim() || null, amount })

/** The receipts as `saveRows` takes them, with those that were removed. */
export const receiptRows = (lines: Misc[]) => {
  const knownOf = (id: string) => {
    const fields = fieldsOf(knownReceipts.get(id))
    return fields && columnsOf(fields)
  }
  return [
    ...removedIds(lines).map(id => ({ key: { id }, now: null, known: knownOf(id) ?? {} })),
    ...lines.map(line => ({ key: { id: line.id }, now: columnsOf(line), known: knownOf(line.id) })),
  ]
}

/** Called after a save. `kept`: the receipts that are on file now. `blank`: lines without text or amount, which are dropped. */
export function noteSavedReceipts(kept: Misc[], blank: Misc[]): void {
  knownReceipts.clear()
  for (const line of kept) knownReceipts.set(line.id, wordsOf(line))
  page.MISC = page.MISC.filter(line => !isBlank(line) || !blank.some(({ id }) => id === line.id))
}

/** Empties the list of receipts. Called before another week is shown. */
export function forgetMisc(): void {
  knownReceipts.clear()
  page.MISC = []
}

/** Shows the receipts that were read. What was typed stays. */
export function fillMisc(): void {
  const stored = page.ITEMS.map(({ id, description, amount }) => ({
    id,
    description: description ?? '',
    amount: amount === null ? null : Number(amount),
  }))
  // What each receipt is compared with from now on, to tell whether somebody has changed it on the screen.
  const known = knownNow(stored, page.MISC, knownReceipts)
  page.MISC = mergedReceipts(stored, page.MISC, knownReceipts)
  knownReceipts.clear()
  for (const [id, words] of known) knownReceipts.set(id, words)
  drawMisc()
}

/** The receipts on the screen, and what they are compared with. */
export const typedReceipts = () => ({ lines: page.MISC, known: [...knownReceipts] })

/** Puts back receipts that were typed, changed or removed before the page was loaded again. They are merged with those on file. */
export function typeReceiptsAgain({ lines, known }: ReturnType<typeof typedReceipts>): void {
  if (miscTyped()) return
  page.MISC = lines
  knownReceipts.clear()
  for (const [id, words] of known) knownReceipts.set(id, words)
  fillMisc()
}

const lineHtml = ({ id }: Misc) => html`<div class="line" data-receipt="${id}">
  <input class="what" placeholder="what it was for" aria-label="What it was for">
  <input data-number inputmode="decimal" aria-label="Amount">
  <button type="button" class="btn quiet sm noprint" title="Remove this receipt" aria-label="Remove this receipt">×</button>
</div>`

const boxesOf = (row: Element) => [...row.querySelectorAll('input')] as [HTMLInputElement, HTMLInputElement]

function drawMisc(): void {
  const host = $('miscRows')
  const rows = new Map([...host.querySelectorAll<HTMLElement>('[data-receipt]')].map(row => [row.dataset.receipt, row]))
  for (const [id, row] of rows) if (!page.MISC.some(line => line.id === id)) row.remove()
  page.MISC.forEach((line, i) => {
    const row = rows.get(line.id) ?? element(lineHtml(line))
    if (host.children[i] !== row) host.insertBefore(row, host.children[i] ?? null)
    const [what, amount] = boxesOf(row)
    if (what.value !== line.description) what.value = line.description
    if (numberIn(amount.value) !== line.amount) amount.value = inBox(line.amount)
  })
  rnKeypad.claim(host, '[data-number]')
  retotal()
}

export function wireMisc(): void {
  const lineAt = (target: EventTarget | null) => (target as Element).closest<HTMLElement>('[data-receipt]')
  passOverButtons($('miscRows'), '.line')
  $('miscRows').addEventListener('input', ({ target }) => {
    const row = lineAt(target)!
    const [what, amount] = boxesOf(row)
    assign(
      page.MISC.find(({ id }) => id === row.dataset.receipt)!,
      { description: what.value, amount: numberIn(amount.value) },
    )
    retotal()
  })
  $('miscRows').addEventListener('click', ({ target }) => {
    if (!(target as Element).closest('button')) return
    page.MISC = page.MISC.filter(({ id }) => id !== lineAt(target)!.dataset.receipt)
    drawMisc()
    $('miscAdd').focus()
  })
  $('miscAdd').addEventListener('click', () => {
    page.MISC.push({ id: crypto.randomUUID(), description: '', amount: null })
    drawMisc()
    boxesOf($('miscRows').lastElementChild!)[0].focus()
  })
}
