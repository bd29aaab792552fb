// The button “Complete delivery”: a dialog shows what will be recorded, and then the delivery is handed over.
import { rnSign, whyNot } from '../../data/index.ts'
import { client, handOver, missingMark, signedBy, tell } from '../../page/index.ts'
import { openDialog } from '../../session/index.ts'
import { counted, html, type Markup } from '../../theme/index.ts'
import { momentOf, usd } from '../figures.ts'
import { page } from '../state.ts'
import { backToQueue } from '../views.ts'
import { numberOf } from './draw.ts'
import { isOpen, noteSaved, readAfterAct, say, sayChanged, sayFailed, unreadWords, withDropLocked } from './open.ts'
import { savePo } from './po.ts'

/** Shows what completing the delivery will record. Answers whether the person goes on. */
async function confirmDrop(): Promise<boolean> {
  const delivery = page.DROP!
  const { kind, ship_to_name, order_total, customer_po, pulled_at, pulled_by_name } = delivery
  const units = page.DROPLINES.reduce((sum, { qty }) => sum + Number(qty), 0)
  const rows: [string, Markup | string][] = [
    ['Lines', `${counted(page.DROPLINES.length, 'line')}, ${counted(Number(units.toFixed(3)), 'unit')}`],
    ...(order_total === null ? [] : [['Total', usd(order_total)] as [string, string]]),
    ['Customer PO', customer_po || missingMark('none — the office can still add one')],
    ['Signed by', signedBy(delivery)],
    [
      'Pulled',
      pulled_at
        ? `${momentOf(pulled_at)}${pulled_by_name ? ` by ${pulled_by_name}` : ''}`
        : missingMark('no pull recorded'),
    ],
  ]
  const dialog = openDialog('dropAsk', {
    title: 'Complete this delivery?',
    result: false,
    content: html`<p class="sub">${kind === 'oem' ? 'OEM slip' : 'Invoice'} ${numberOf(delivery)} — ${ship_to_name ?? 'this account'}</p>
      <table class="facts" data-nosort><tbody>${rows.map(([what, value]) => html`<tr><th scope="row">${what}</th><td>${value}</td></tr>`)}</tbody></table>`,
    buttons: html`<button type="button" class="btn" name="cancel">Not yet</button>
      <button type="button" class="btn go" name="complete">Complete delivery</button>`,
  })
  dialog.part('complete').addEventListener('click', () => {
    dialog.result = true
    dialog.close()
  })
  return dialog.closed
}

export async function completeDrop(): Promise<void> {
  const { id, signed: isSigned } = page.DROP!
  if (!isSigned) return say(id, 'Take the signature first — Complete delivery is the last step.')
  if (!(await withDropLocked(savePo)) || !(await confirmDrop())) return
  const delivery = page.DROP!
  if (!delivery.mark) return say(id, unreadWords())
  say(id, '')
  const { data, error } = await withDropLocked(() =>
    handOver(id, delivery, page.ME!.id!, submit => rnSign(client, { docs: [{ id, mark: delivery.mark! }], submit })),
  )
  if (!data) return sayFailed(id, whyNot('Could not complete it', error!.message))
  if (data.moved.length) return sayChanged(id, 'This order changed under you — reloading.')

  await noteSaved(id, { status: 'signed' })
  await readAfterAct(id)
  const { printed_at, document_no, ship_to_name } = page.DROP?.id === id ? page.DROP : delivery
  // A delivery that wasn't printed stays on the screen, because the driver may still want to print it.
  if (!printed_at && isOpen(id)) return say(id, 'Delivered.', 'ok')
  tell('roundMsg', `Delivered — ${document_no} to ${ship_to_name}.`, 'ok')
  if (isOpen(id)) backToQueue()
}
