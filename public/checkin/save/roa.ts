// Money that stores paid on account, for no particular document. It is added to the week that is shown, and can be removed again.
import { client, numberIn, tell, typedIn, boxOf } from '../../page/index.ts'
import { payOptions, rnRecordPayment, rnToday, rnUnansweredPayment, toCents } from '../../session/index.ts'
import { $, draw, rnConfirm } from '../../theme/index.ts'
import { money, usDate } from '../figures.ts'
import { load, runAgreedAct } from '../load.ts'
import { page } from '../state.ts'
import { runAct, runSave } from '../writing.ts'

/** A payment that got no answer yet, as it was typed. */
let unanswered: { id: string; words: string } | null = null

async function addRoa(): Promise<void> {
  const [account_id, method, reference] = [typedIn('roaAcct'), typedIn('roaMethod'), typedIn('roaRef')]
  const amount = toCents(numberIn(typedIn('roaAmount')) ?? 0)
  if (!account_id) return tell('roaMsg', 'Pick an account.')
  if (!(amount > 0)) return tell('roaMsg', 'How much?')
  tell('roaMsg', 'Adding…', 'busy')
  // What is typed, as one text: it tells whether Add is pressed again for the same payment.
  const words = JSON.stringify([account_id, method, amount, reference])
  const id = rnUnansweredPayment(account_id) ?? (unanswered?.words === words ? unanswered.id : crypto.randomUUID())
  // Whether Add was pressed again for the same payment.
  const isSameAgain = unanswered?.id === id && unanswered.words === words
  unanswered = { id, words }
  // `isEarlier`: an earlier try has already recorded a payment under this id.
  const { data, error, status, isEarlier } = await runSave(() =>
    rnRecordPayment(client, {
      id,
      distributor_id: page.ME!.distributor_id!,
      account_id,
      territory_id: page.TERR!.id,
      invoice_id: null,
      method,
      amount,
      reference: reference || null,
      received_on: rnToday(),
      week_ending: page.WEEK,
      received_by: page.ME!.id!,
    }),
  )
  if (!data)
    return tell(
      'roaMsg',
      status
        ? error.message
        : 'No answer, so it may or may not be recorded. Press Add again: it is not recorded twice.',
    )
  unanswered = null
  const name = page.ACCTS.get(account_id) ?? 'the account'
  // Whether an earlier payment is recorded now, and not the one that was typed.
  const isEarlierPayment = isEarlier && !isSameAgain
  // The boxes are emptied only if they still hold this payment. The next one may be typed already.
  if (!isEarlierPayment && toCents(numberIn(typedIn('roaAmount')) ?? 0) === amount) boxOf('roaAmount').value = ''
  if (!isEarlierPayment && typedIn('roaRef') === reference) boxOf('roaRef').value = ''
  await load(page.WEEK)
  if (isEarlierPayment)
    tell(
      'roaMsg',
      `An earlier payment went through after all: ${money(data.amount)} for ${name} is recorded. Press Add only for what came on top of it.`,
    )
  else if (data.week_ending === page.WEEK) tell('roaMsg', `Added ${money(amount)} for ${name}.`, 'ok')
  else
    tell(
      'roaMsg',
      `Added ${money(amount)} for ${name} to the week ending ${usDate(data.week_ending)}: the week on screen is closed.`,
      'ok',
    )
}

async function removePayment(id: string): Promise<void> {
  const payments = () => client.from('rn_payments')
  // oxlint-disable-next-line fieldhand/one-way -- deletes a payment after a question
  const { data, error } = await runSave(() => payments().delete().eq('id', id).select('id'))
  if (error) return tell('roaMsg', error.message)
  if (!data.length) {
    // Nothing was deleted. If the payment is gone, it was removed before: on another device, or by a press whose answer was lost.
    const left = await payments().select('id').eq('id', id)
    if (left.error) return tell('roaMsg', left.error.message)
    if (left.data.length)
      return tell('roaMsg', 'Not removed — only a distributor admin can remove a payment. Ask the office.')
  }
  tell('roaMsg', '')
  await load(page.WEEK)
}

async function askRemove({ remove: id, gone }: DOMStringMap): Promise<void> {
  const words =
    gone === undefined
      ? 'Remove this ROA?\n\nIt is a record of money received — remove it only if it was entered by mistake.'
      : 'Remove this payment?\n\nIt was taken at signing on a document that has since been deleted, so it settles nothing. ' +
        'Remove it if the money was not really received.'
  if (await rnConfirm(words, { ok: 'Remove', danger: true })) await runAgreedAct(() => removePayment(id!))
}

export function wireRoa(): void {
  draw($('roaMethod'), payOptions())
  $('roaAdd').addEventListener('click', () => void runAct(addRoa))
  $('roaRows').addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('[data-remove]')
    if (button) void askRemove(button.dataset)
  })
}
