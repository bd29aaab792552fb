// The buttons under a special order that has arrived, on the sheet and the summary: the rep orders it after all, or the customer doesn't want it.
import { tell, turnDown } from '../../page/index.ts'
import { tidy, toThousandth } from '../../session/index.ts'
import { $, assign } from '../../theme/index.ts'
import { isSpecial, keyOf } from '../catalogue.ts'
import { draftSave, markSheetSaved } from '../draft.ts'
import { noteTurnedDown } from '../list/load.ts'
import { notNumbers } from '../not-numbers.ts'
import { takeOffOrder } from '../requests/fill.ts'
import { arrivedFor, awayFor } from '../requests/arrivals.ts'
import { loadRequests } from '../requests/load.ts'
import { redrawRow, redrawRows, totals } from '../sheet/draw.ts'
import { distributorOf, page, type Line } from '../state.ts'
import { isShowing } from '../views.ts'
import { redrawSum, renderSummary } from './draw.ts'
import { sortOrder } from './order.ts'
import { setSumOrder } from './typed.ts'

/** Sets how much of a line is ordered, on the sheet or the summary. */
function setOrder(line: Line, qty: number): void {
  const i = page.LINES.indexOf(line)
  if (isShowing('sum')) return setSumOrder(i, qty)
  assign(line, { ordered: qty, edited: true })
  delete line.notNumbers.order
  draftSave()
  redrawRow(i)
  totals()
}

/** What the rep was told when the last special order was turned down. */
let lastMessage = ''

/** Turns down the special order that has arrived for a line. */
async function turnDownLine(line: Line): Promise<void> {
  const [arrival, account] = [arrivedFor(line) ?? awayFor(line), page.ACCOUNT!]
  if (!arrival || arrival.turndown) return
  // Nobody knows what is left of an order that is no number.
  const refused = notNumbers()
  if (refused) return tell(isShowing('sum') ? 'sumMsg' : 'sheetMsg', refused)
  const turndown = await turnDown(
    {
      ids: arrival.all.map(({ id }) => id),
      part_no: line.part_no,
      qty: Number(arrival.qty),
      account_id: account.id,
      distributor_id: distributorOf(account),
    },
    page.ME!.id!,
    {
      first: 'It comes off this invoice now. ',
      offline: 'Set it to 0 for now and turn it down when you are back in signal.',
    },
  )
  if (!turndown) return
  for (const one of arrival.all) one.turndown = turndown
  noteTurnedDown(arrival.all, turndown)
  if (!page.LINES.includes(line)) return
  // Other special orders of the store may have been turned down on another device since the sheet was opened.
  await loadRequests()
  if (!page.LINES.includes(line)) return
  if (isShowing('sum')) {
    sortOrder()
    renderSummary()
  } else redrawRows()
  const itsLines = page.LINES.filter(({ part_no }) => keyOf(part_no) === keyOf(line.part_no))
  // How many units of the part are ordered at the moment.
  const units = () => toThousandth(itsLines.reduce((sum, { ordered }) => sum + Math.max(0, ordered ?? 0), 0))
  const before = units()
  takeOffOrder(arrival.all, setOrder)
  // From here on the sheet counts as changed: if the rep types the old quantity again, it has to be saved as a new order.
  markSheetSaved('turned down')
  // The order of a part that vans carry follows the count again. A special order stays at 0.
  for (const one of itsLines) if (!one.ordered) one.edited = isSpecial(one)
  const left = units()
  if (left === before) (isShowing('sum') ? redrawSum : redrawRow)(page.LINES.indexOf(line))
  const offWords = left ? `${line.part_no} stays ordered, ${tidy(left)} of it` : `${line.part_no} is off this invoice`
  lastMessage =
    turndown.status === 'approved'
      ? `Turned down — ${offWords} and the special order is closed.`
      : `Turn-down asked — ${offWords}; the special order closes when it is approved in Requests.`
  // When no line is left on the summary, the sheet shows instead.
  tell(isShowing('sum') ? 'sumMsg' : 'sheetMsg', lastMessage, 'ok')
}

/** Clears the message on a turn-down when the rep types again: the part may be ordered after all. */
function clearOldMessage(): void {
  for (const line of ['sheetMsg', 'sumMsg']) if (lastMessage && $(line).textContent === lastMessage) tell(line, '')
}

export function wireArrived(): void {
  const press = ({ target }: Event) => {
    const button = (target as Element).closest<HTMLButtonElement>('[data-arrived], [data-turndown]')
    const line = page.LINES[Number(button?.closest<HTMLElement>('[data-line]')?.dataset.line)]
    const arrival = line && (arrivedFor(line) ?? awayFor(line))
    if (!button || !arrival) return
    if (button.dataset.arrived !== undefined) return setOrder(line, Number(arrival.qty))
    button.disabled = true
    void turnDownLine(line).finally(() => {
      button.disabled = false
    })
  }
  for (const rows of ['sheetRows', 'sumRows']) {
    $(rows).addEventListener('click', press)
    $(rows).addEventListener('input', clearOldMessage)
  }
}
