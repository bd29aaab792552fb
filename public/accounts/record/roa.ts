// ROA, money received on account: an independent store pays without a document.
import { client } from '../../page/index.ts'
// Puts the functions that draw the receipt on the window, where the payment dialog finds them.
import '../../paper/index.ts'
import { ownName, PAY_WAYS, rnRoaDialog } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import { page } from '../state.ts'
import { sayOfSave, shownMessage } from './save.ts'

async function takePayment(): Promise<void> {
  const { id, name, distributor_id, territory_id } = page.CURRENT!
  const payment = await rnRoaDialog(client, {
    accountId: id,
    accountName: name,
    distributorId: distributor_id,
    territoryId: territory_id ?? page.TERR?.id,
    receivedBy: page.ME!.id!,
    receivedByName: ownName(page.ME!),
    from: 'today',
  })
  if (!payment || page.CURRENT?.id !== id) return
  const payWords = [PAY_WAYS[payment.how].word, payment.how !== 'cash' && payment.ref].filter(Boolean).join(' ')
  sayOfSave(
    `ROA $${payment.amount.toFixed(2)} recorded`,
    'ok',
    `${payWords} — on the check-in sheet for the week ending ${payment.week}`,
  )
  setTimeout(() => {
    if (shownMessage().startsWith('ROA ')) sayOfSave('')
  }, 8000)
}

export const wireRoa = (): void => $('roa').addEventListener('click', () => void takePayment())
