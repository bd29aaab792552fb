// Opens an account's record.
import { rnPushView } from '../../session/index.ts'
import { rnBarDone, rnCollapseReset, rnLoading, rnMakeCollapsible } from '../../theme/index.ts'
import { readDetails } from '../load.ts'
import { accountWith, DETAILS, page, type Account } from '../state.ts'
import { show } from '../views.ts'
import { dropSnapshot, prepare, read, seed } from './cards.ts'
import { drawHead } from './head.ts'

/** How long the list stays for cards that still read. */
const patience = 1500

const isRead = ({ id }: Account) => DETAILS.every(detail => page.READ[detail].has(id))

/** `fromHistory`: the address names it already. Of two that are opened in a row the later one shows. */
export async function openAccount(id: string, fromHistory = false): Promise<void> {
  if (!fromHistory) rnPushView({ t: page.TERR?.id, a: id })
  const account = accountWith(id)
  if (!account) return
  page.CURRENT = account
  rnLoading(true)
  try {
    // The sweep may not have come to it yet, or not have been answered.
    if (!isRead(account)) await readDetails([id])
    if (page.CURRENT !== account) return
    drawHead(account)
    const reads = read(account)
    await prepare(account)
    if (page.CURRENT !== account) return
    dropSnapshot()
    seed(account)
    await Promise.race([reads, new Promise(done => setTimeout(done, patience))])
  } finally {
    rnLoading(false)
  }
  await rnBarDone()
  if (page.CURRENT !== account) return
  window.RN_CARD_SCREENS = true
  rnCollapseReset()
  for (const card of document.querySelectorAll<HTMLElement>('#v-detail > .card')) rnMakeCollapsible(card)
  show('detail')
}
