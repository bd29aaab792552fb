// On the sheet and the summary: an arrived special order is taken along after all, or the customer does not want it.
import { client, tell } from '../../page/index.ts'
import { tidy } from '../../session/index.ts'
import { $, assign, rnSay } from '../../theme/index.ts'
import { isSpecial } from '../catalogue.ts'
import { redrawRow, rowOf } from '../sheet/draw.ts'
import { distributorOf, page, type Line } from '../state.ts'
import { redrawSum } from '../summary/draw.ts'
import { order as orderInSummary } from '../summary/typed.ts'
import { isShowing } from '../views.ts'
import { arrivedFor, awayFor } from './known.ts'

function order(line: Line, qty: number): void {
  const i = page.LINES.indexOf(line)
  if (isShowing('sum')) return orderInSummary(i, qty)
  assign(line, { ordered: qty, edited: true })
  redrawRow(i)
  // As though it had been typed and left.
  rowOf(i)
    ?.querySelector('[data-box=order]')
    ?.dispatchEvent(new Event('change', { bubbles: true }))
}

async function turnDown(line: Line): Promise<void> {
  const [arrival, account] = [arrivedFor(line) ?? awayFor(line), page.ACCOUNT!]
  if (!arrival || arrival.turndown) return
  const reason = prompt(
    `Turn down the special order: ${tidy(Number(arrival.qty))} × ${line.part_no}?\n\n` +
      'It comes off this invoice now. Closing the order may need approval in Requests.\n\nWhy? (optional)',
    '',
  )
  if (reason === null) return
  const orders = arrival.all.map(({ id }) => id)
  const table = () => client.from('rn_special_order_turndowns')
  const file = (ids: string[]) =>
    table()
      .insert(
        ids.map(special_order_id => ({
          special_order_id,
          account_id: account.id,
          distributor_id: distributorOf(account),
          requested_by: page.ME!.id!,
          reason: reason.trim() || null,
        })),
      )
      .select('special_order_id, status')
  let made = await file(orders)
  // One that is turned down already, by a first try whose answer was lost or on another device, keeps the others from being filed.
  if (made.error && made.status) {
    const there = await table()
      .select('special_order_id, status')
      .in('special_order_id', orders)
      .in('status', ['requested', 'approved'])
    const ids = new Set(there.data?.map(({ special_order_id }) => special_order_id))
    const rest = orders.filter(id => !ids.has(id))
    if (ids.size) made = rest.length ? await file(rest) : there
  }
  const { data, error, status } = made
  if (!status) {
    return rnSay(
      'No signal',
      'Turning a special order down is a request, so it needs a signal. Set it to 0 for now and turn it down when you are back in signal.',
    )
  }
  const turndown = data?.[0]
  if (!turndown) return rnSay('Not turned down', error?.message)
  for (const one of arrival.all) one.turndown = turndown
  if (!page.LINES.includes(line)) return
  // What the shelf wants of an ordinary part stays ordered.
  const isOff = isSpecial(line) || line.ordered === Number(arrival.qty)
  if (isOff) order(line, 0)
  else (isShowing('sum') ? redrawSum : redrawRow)(page.LINES.indexOf(line))
  const off = isOff ? `${line.part_no} is off this invoice` : `${line.part_no} stays ordered as it is`
  // With its last line at 0 the summary is left for the sheet.
  tell(
    isShowing('sum') ? 'sumMsg' : 'sheetMsg',
    turndown.status === 'approved'
      ? `Turned down — ${off} and the special order is closed.`
      : `Turn-down asked — ${off}; the special order closes when it is approved in Requests.`,
    'ok',
  )
}

export function wireArrived(): void {
  const press = ({ target }: Event) => {
    const button = (target as Element).closest<HTMLButtonElement>('[data-arrived], [data-turndown]')
    const line = page.LINES[Number(button?.closest<HTMLElement>('[data-line]')?.dataset.line)]
    const arrival = line && (arrivedFor(line) ?? awayFor(line))
    if (!button || !arrival) return
    if (button.dataset.arrived !== undefined) return order(line, Number(arrival.qty))
    button.disabled = true
    void turnDown(line).finally(() => {
      button.disabled = false
    })
  }
  for (const rows of ['sheetRows', 'sumRows']) $(rows).addEventListener('click', press)
}
