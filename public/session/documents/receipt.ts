// The receipt for money that a store hands over without a document. It shows in the dialog that has just recorded the money.
import type { Client, Row } from '../../data/index.ts'
import { draw, html, type Markup } from '../../theme/index.ts'
import { timeLimit, type Dialog } from '../dialogs/overlay.ts'
import { usDay } from '../figures.ts'
import type { PaymentOptions, PaymentResult } from './payment.ts'

/** The function that draws a printed document. Pages that can print have it on the window. */
type PaperHtml = NonNullable<typeof window.rnPaperHtml>

/**
 * Makes the receipt and shows it. The store keeps it, so it has to be complete: if the distributor's letterhead or the store's address can't be read,
 * the dialog offers to try again instead. `early`: what to say of an earlier try to record the payment.
 */
export async function giveReceipt(
  dialog: Dialog<PaymentResult | null>,
  paper: PaperHtml,
  client: Client,
  payment: Row<'rn_payments'>,
  options: PaymentOptions,
  early = '',
): Promise<void> {
  const { accountId, accountName, distributorId, receivedByName } = options
  dialog.say(html`<span class="muted">Recorded. Making the receipt…</span>`)
  /** The store's settings, the distributor's name, and the distributor's settings with the letterhead. */
  const [account, distributor, letterhead] = await dialog.whileSaving(() =>
    Promise.all([
      client.from('rn_account_settings').select().eq('account_id', accountId).abortSignal(timeLimit()).maybeSingle(),
      client.from('distributors').select('name').eq('id', distributorId).abortSignal(timeLimit()).maybeSingle(),
      client
        .from('rn_distributor_settings')
        .select()
        .eq('distributor_id', distributorId)
        .abortSignal(timeLimit())
        .maybeSingle(),
    ]),
  )
  /** The error, if something that belongs on the receipt could not be read. */
  const unread = account.error ?? distributor.error ?? letterhead.error
  if (unread) {
    const again = () => void giveReceipt(dialog, paper, client, payment, options, early)
    return showReceipt(dialog, html`<p>The receipt could not be made: ${unread.message}</p>`, early, 'Try again', again)
  }
  window.rnPaperStyle?.()
  dialog.overlay.classList.add('rnSheetHost')
  void dialog.closed.then(() => {
    document.body.classList.remove('rnPrintSheet')
    dialog.overlay.classList.remove('rnSheetHost')
  })
  const sheet = paper(
    {
      ...payment,
      ...billTo(account.data, accountName),
      kind: 'payment',
      customer_no: account.data?.account_no ?? null,
      received_by_name: receivedByName ?? '',
    },
    [],
    { ...distributor.data, ...letterhead.data },
  )
  showReceipt(dialog, html`<div class="rnPdf">${sheet}</div>`, early, 'Print receipt', () => {
    // The class stays until the dialog closes: a tablet lays out the page again while it prints, and never says that it is done.
    document.body.classList.add('rnPrintSheet')
    window.print()
  })
}

/** Fills the dialog with the receipt, or with what went wrong, and with a button that calls `act`. */
function showReceipt(
  { panel, part, close, result }: Dialog<PaymentResult | null>,
  content: Markup,
  /** What to say of an earlier try to record the payment; empty if there was none. */
  early: string,
  buttonText: string,
  act: () => void,
): void {
  draw(
    panel,
    html`
    <h2 id="rnRoaTitle" class="only-heard noprint">Receipt</h2>
    ${content}
    <div class="acts noprint"><p class="msg">${early}</p><div class="row end">
      <p class="msg ok">Recorded — on the check-in sheet for the week ending ${usDay(result!.week)}.</p>
      <button type="button" class="btn" name="done">Done</button><button type="button" class="btn go" name="print">${buttonText}</button>
    </div></div>`,
  )
  part('done').addEventListener('click', close)
  part('print').addEventListener('click', act)
  part('print').focus()
}

/** Whom the receipt is for: the store, or whoever pays its bills. */
function billTo(settings: Row<'rn_account_settings'> | null, accountName: string | null | undefined) {
  const {
    bill_to_name,
    bill_to_address,
    bill_to_city,
    bill_to_state,
    bill_to_postal_code,
    address,
    city,
    state,
    postal_code,
  } = settings ?? {}
  return bill_to_name || bill_to_address
    ? { bill_to_name: bill_to_name || accountName, bill_to_address, bill_to_city, bill_to_state, bill_to_postal_code }
    : {
        bill_to_name: accountName,
        bill_to_address: address,
        bill_to_city: city,
        bill_to_state: state,
        bill_to_postal_code: postal_code,
      }
}
