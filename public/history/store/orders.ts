// The boxes in which a store types how many repairs its customers paid for themselves (customer-pay repair orders). There is one for each period.
import { SEE_LATER, whyNot } from '../../data/index.ts'
import { client, tell, wireGridKeys } from '../../page/index.ts'
import { numberIn, rnKeypad, withCommas } from '../../session/index.ts'
import { $, counted, html, type Markup } from '../../theme/index.ts'
import { loadSpans } from './read.ts'
import { isSame, overlapOf, type Count, type Days, type Penetration } from './spans.ts'
import { store } from './state.ts'
import { boxClasses, saveBox, shownIn } from './typed.ts'
import { dash, daysWords, spreadWords } from './words.ts'

/** The name of the box for the repair orders of these days. */
const nameOf = ({ from, to }: Days): string => `orders ${from} ${to}`

/** The store's count of repair orders for exactly these days. A count for other days never fills the box, even if it covers these. */
const storedFor = (days: Days): string => String(store.COUNTS.find(count => isSame(count, days))?.orders ?? '')

/** The tooltip of the box for the repair orders of these days: where its figure comes from. */
function titleOf(days: Days, reading: Penetration): string {
  const title = `Customer-pay ROs (CPROs) for ${daysWords(days)}`
  if (storedFor(days) || reading.orders === null) return title
  const part = reading.isPartial
    ? `, which covers ${reading.countedDays} of ${reading.days} days; penetration is measured over those`
    : ''
  return `${title} — ${spreadWords(days, reading)}${part}. Type this period's own count to replace it.`
}

/** The box for the repair orders of these days. */
export function orderBox(days: Days, reading: Penetration): Markup {
  // Nothing can be counted for days that aren't over.
  if (!reading.days) return dash
  const name = nameOf(days)
  return html`<input data-number class="${boxClasses(name)}" name="${name}" value="${shownIn(name, storedFor(days))}" min="0" step="1" placeholder="CPROs"
    inputmode="numeric" autocomplete="off" aria-label="Customer-pay ROs, ${daysWords(days)}" title="${titleOf(days, reading)}">`
}

/** What saving a count of repair orders did to older ones for some of its days: how many it deleted, and those that it shortened, as they were. */
interface Outcome {
  removed: number
  trimmed: { from_date: string; to_date: string; ro_count: number }[]
}

/** Says what was saved for these days, and what became of earlier counts that covered some of them. */
function savedWords(days: Days, orders: number | null, { removed, trimmed }: Outcome): string {
  const clearedWords = removed ? ` (${counted(removed, 'entry', 'entries')} removed)` : ''
  const replacedWords = removed ? `, replacing ${counted(removed, 'earlier entry', 'earlier entries')}` : ''
  const done =
    orders === null
      ? `Cleared the count for ${daysWords(days)}${clearedWords}`
      : `Saved ${withCommas(orders)} customer-pay ROs for ${daysWords(days)}${replacedWords}`
  const keptWords = trimmed.map(
    ({ from_date, to_date, ro_count }) =>
      `the ${daysWords({ from: from_date, to: to_date })} entry (${withCommas(ro_count)}) kept only outside this period`,
  )
  return `${done}${keptWords.length ? ` — ${keptWords.join('; ')}` : ''}.`
}

/** A count as it was typed in its box. */
type Typed = Pick<HTMLInputElement, 'name' | 'value'>
/** All counts that were typed, in this order. */
const typedCounts: Typed[] = []

/** The days of a box. */
function daysOf({ name }: Typed): Days {
  const [, from, to] = name.split(' ') as [string, string, string]
  return { from, to }
}

/** Saves how many repair orders there were in the days of a box. An empty text deletes the count. */
async function save(count: Typed, text: string, noteSaved: () => void): Promise<void> {
  const days = daysOf(count)
  const orders = text === '' ? null : Math.trunc(numberIn(text) ?? NaN)
  if (orders !== null && !(orders >= 0)) return tell('cproMsg', 'How many customer-pay ROs in that period?')
  if (text === storedFor(days)) return noteSaved()
  const { data, error } = await client.rpc('rn_shop_cpro_set', {
    p_from: days.from,
    p_to: days.to,
    p_count: orders as Count['orders'],
  })
  if (error) return tell('cproMsg', whyNot('Not saved', error.message, SEE_LATER))
  noteSaved()
  await loadSpans()
  tell('cproMsg', savedWords(days, orders, data as unknown as Outcome), 'ok')
  // If this count could not be saved at first, it may have replaced counts that were typed later. What was typed last counts, so they are saved again.
  const later = typedCounts.slice(typedCounts.indexOf(count) + 1)
  for (const other of later) if (overlapOf(daysOf(other), days)) saveCount(other)
}

const saveCount = (count: Typed) => saveBox(count, (text, noteSaved) => save(count, text, noteSaved))

/** Whether the rows are being redrawn. A box that loses the focus by that isn't saved. */
let isDrawing = false

/** Redraws the rows. If the columns have changed, the boxes are new ones, and somebody who was typing goes on in the box for the same days. */
export function keepTyping(drawRows: () => void): void {
  const focused = document.activeElement
  const selectedText = String(getSelection())
  isDrawing = true
  drawRows()
  isDrawing = false
  rnKeypad.claim($('rrSums'))
  if (!(focused instanceof HTMLInputElement) || focused.isConnected) return
  const newBox = $('rrSums').querySelector<HTMLInputElement>(`[name="${CSS.escape(focused.name)}"]:enabled`)
  if (!newBox) return
  newBox.focus({ preventScroll: true })
  // The new box has taken the focus with its text selected, so the next key would replace the text. Emptying the box first removes the selection,
  // unless the text was selected before, too.
  if (selectedText !== focused.value) newBox.value = ''
  newBox.value = focused.value
  newBox.dispatchEvent(new Event('input', { bubbles: true }))
}

export function wireOrders(): void {
  wireGridKeys($('rrSums'), {
    across: true,
    // All boxes are in one row, so Enter and Down lead along it. On the page's own keypad, Enter closes the keypad.
    atEnd(box) {
      const boxes = [...$('rrSums').querySelectorAll('input')]
      return box.dataset.rnKeypad === undefined ? boxes[boxes.indexOf(box) + 1] : null
    },
    onBoxDone(box) {
      if (isDrawing) return
      const count = { name: box.name, value: box.value }
      typedCounts.push(count)
      saveCount(count)
    },
  })
}
