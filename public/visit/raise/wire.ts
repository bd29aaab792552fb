// The two buttons that end a call.
import { forIds, rnFetchAll } from '../../data/index.ts'
import { acting, client, tell } from '../../page/index.ts'
import { rnDocTitle } from '../../session/index.ts'
import { $, counted, rnConfirm } from '../../theme/index.ts'
import { goToDoc, inOthersHands } from '../paper/standing.ts'
import { page } from '../state.ts'
import { renderSummary } from '../summary/draw.ts'
import { backToSheet } from '../summary/open.ts'
import { sortOrder } from '../summary/order.ts'
import { isShowing } from '../views.ts'
import { raiseInvoices } from './raise.ts'

/** One press at a time: two would each raise a set. */
let isRaising = false

async function run(forDelivery: boolean): Promise<void> {
  // The press may have left the last line at 0, and found itself on the sheet.
  if (isRaising || !isShowing('sum')) return
  isRaising = true
  tell('sheetMsg', '')
  const at = page.ACCOUNT
  // What was typed now would be on no paper.
  const outcome = await acting('v-sum', () => raiseInvoices(forDelivery)).finally(() => {
    isRaising = false
  })
  // Browsers go back at any time, and by now the rep may be counting at another store.
  if (page.ACCOUNT?.id !== at?.id) return
  if (outcome?.doc) return goToDoc(outcome.doc, outcome.said)
  if (!isShowing('sum')) return
  const why = $('sheetMsg').textContent || (forDelivery ? 'Could not submit.' : 'Could not raise.')
  const said = [outcome?.said ?? why, outcome?.isGood ? 'ok' : 'bad'] as const
  // Lost sales have come off the order, and requests were filed.
  if (sortOrder()) {
    renderSummary()
    return tell('sumMsg', ...said)
  }
  backToSheet()
  tell('sheetMsg', ...said)
}

/** What pressing will send, and to whom. */
async function askToDeliver(): Promise<boolean | string> {
  const orders = page.LINES.filter(({ ordered }) => (ordered ?? 0) > 0)
  const back = page.LINES.filter(({ ordered }) => (ordered ?? 0) < 0).length
  if (!orders.length) {
    return back
      ? 'Only returns are on this call — nothing for the warehouse to deliver. Invoice raises the credit memo.'
      : 'Nothing was ordered on this call, so there is nothing to submit.'
  }
  const ids = [...new Set(orders.flatMap(({ product_id }) => product_id ?? []))]
  const { data } = await forIds(ids, some =>
    rnFetchAll(() => client.from('rn_products').select('id, oem').in('id', some)),
  )
  const oem = orders.filter(({ product_id }) => data.find(({ id }) => id === product_id)?.oem).length
  const product = orders.length - oem
  const own = page.PAPER.filter(doc =>
    doc.ordered_at ? !inOthersHands(doc) && doc.status !== 'signed' : doc.status === 'draft' && doc.kind !== 'credit',
  )
  const wanted = [oem && 'oem', product && 'product'].filter(Boolean)
  if (wanted.every(kind => own.some(doc => doc.kind === kind))) {
    const isDraft = own.some(({ status }) => status === 'draft')
    return rnConfirm(
      [
        isDraft
          ? 'Send the paper already raised on this call to the warehouse?'
          : 'Update the paper already raised on this call?',
        own.map(doc => `  ${rnDocTitle(doc)} — ${doc.status}`).join('\n'),
        `What the sheet says now is written onto it, ${isDraft ? 'it goes to the warehouse to be pulled, ' : ''}and you are taken to it.`,
      ].join('\n\n'),
    )
  }
  const isTwo = oem > 0 && product > 0
  return rnConfirm(
    [
      `Submit ${counted(orders.length, 'line')} for delivery?`,
      isTwo
        ? `This raises TWO documents — an invoice for ${counted(product, 'line')} and an OEM slip for ${oem} and hands them to the warehouse.`
        : 'This raises a document and hands it to the warehouse.',
      back &&
        `The ${counted(back, 'line')} coming back ${back > 1 ? 'go' : 'goes'} on a CREDIT MEMO raised as a draft for you to sign — nothing for the warehouse.`,
      `The lines can still be changed here until somebody else pulls them; after that, changing anything means voiding ${
        isTwo ? 'BOTH documents and raising them again' : 'the document and raising it again'
      }.`,
    ]
      .filter(Boolean)
      .join('\n\n'),
    { ok: 'Yes' },
  )
}

async function deliver(): Promise<void> {
  if (isRaising) return
  const goes = await askToDeliver()
  if (typeof goes === 'string') tell('sumMsg', goes)
  else if (goes) await run(true)
}

export function wireRaise(): void {
  $('sumInvoice').addEventListener('click', () => void run(false))
  $('sumDeliver').addEventListener('click', () => void deliver())
}
