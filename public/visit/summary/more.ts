// The summary's menu for what is seldom needed: taking a payment on account.
import { client, moreMenu, tell, typedIn } from '../../page/index.ts'
import { ownName, PAY_WAYS, rnRoaDialog, usDay } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import { usd } from '../figures.ts'
import { isIndependent, readSettings } from '../paper/inputs.ts'
import { distributorOf, page } from '../state.ts'

/**
 * Offers to take a payment on account (ROA, "received on account"), but only from independent stores: no others hand over money without a document.
 */
export async function sayRoaFits(): Promise<void> {
  const account = page.ACCOUNT
  if (!account) return
  const { data } = await readSettings(account.id)
  if (page.ACCOUNT === account) $('sumRoa').hidden = !isIndependent(data)
}

/** Takes a payment on account: money that belongs to no document. */
async function takePayment(): Promise<void> {
  const { ACCOUNT: account, ME: me } = page
  if (page.READONLY || page.VISIT?.source === 'import' || !account) return
  const paid = await rnRoaDialog(client, {
    accountId: account.id,
    accountName: account.name,
    distributorId: distributorOf(account),
    territoryId: account.territory_id ?? page.TERR?.id,
    receivedBy: me!.id!,
    receivedByName: ownName(me!),
    week: typedIn('weekEnding'),
    from: 'on this call',
  })
  if (!paid || page.ACCOUNT !== account) return
  const how = [PAY_WAYS[paid.how].spoken, paid.how !== 'cash' && paid.ref].filter(Boolean).join(' ')
  tell(
    'sumMsg',
    `Recorded ${usd(paid.amount)} on account from ${account.name} (${how}) — it is on the check-in sheet for the week ending ${usDay(paid.week)}.`,
    'ok',
  )
}

export function wireMore(): void {
  moreMenu('sumMoreWrap')
  $('sumRoa').addEventListener('click', () => void takePayment())
}
