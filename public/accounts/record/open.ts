// Opens an account's record.
import { tell } from '../../page/index.ts'
import { rnPushView } from '../../session/index.ts'
import { $, rnBarDone, rnCollapseReset, rnLoading, rnMakeCollapsible } from '../../theme/index.ts'
import { readMissing } from '../load.ts'
import { accountWith, DETAILS, page } from '../state.ts'
import { show, showing } from '../views.ts'
import { dropSnapshot, read, refill, seed, theCards } from './cards.ts'
import { drawHead } from './head.ts'
import { rnPaintSaves, saveState, sayOfSave, whatIsSaid } from './save.ts'

/** How many milliseconds the record may wait for cards that are still reading: longer behind the list, shorter where the page is still blank. */
const patience = { list: 1500, nothing: 200 }

/** Addresses that lead to one of the cards. */
const anchors: Record<string, string> = {
  '#shelf': 'cardShelf',
  '#incentives': 'cardSpiff',
  '#equipment': 'cardEquip',
}

let opening = 0

/** `fromHistory`: the address names the account already. If another one is opened meanwhile, that one shows. */
export async function openAccount(id: string, fromHistory = false): Promise<void> {
  const account = accountWith(id)
  if (!account) return
  const mine = ++opening
  const isMine = () => mine === opening && page.CURRENT?.id === id
  page.CURRENT = account
  if (!fromHistory) rnPushView({ t: page.TERR?.id, a: id })
  dropSnapshot()
  const before = showing() ? 'list' : 'nothing'
  // The record shown before takes no more input: what is typed now would belong to neither.
  $('v-detail').inert = true
  rnLoading(true)
  const reads = read(account)
  // `sweep` may not have read this account's details yet, or got no answer.
  const [missing] = await Promise.all([
    readMissing(id),
    Promise.race([reads, new Promise(done => setTimeout(done, patience[before]))]),
  ])
  rnLoading(false)
  if (before === 'list') await rnBarDone()
  if (!isMine()) return
  drawHead(page.CURRENT)
  seed(page.CURRENT)
  tell('endMsg', '')
  sayOfSave(missing ? unread(missing) : '')
  rnPaintSaves()
  window.RN_CARD_SCREENS = true
  rnCollapseReset()
  for (const card of document.querySelectorAll<HTMLElement>('#v-detail > .card')) rnMakeCollapsible(card)
  $('v-detail').inert = false
  show('detail')
  // The place of a card is known only when those above it are drawn.
  const card = anchors[location.hash]
  if (card)
    void reads.then(() => {
      if (isMine()) land($(card))
    })
}

const unread = (missing: string) => `This account's ${missing} could not be read, so nothing can be saved yet.`

/** Reads and shows what a record lacks: it was opened without signal, or a failed save has left its details uncertain. */
export async function catchUp(): Promise<void> {
  const id = page.CURRENT?.id
  if (!id || DETAILS.every(detail => page.READ[detail].has(id))) return
  if ((await readMissing(id)) || page.CURRENT?.id !== id) return
  drawHead(page.CURRENT)
  for (const card of theCards()) refill(card, page.CURRENT)
  if (DETAILS.some(missing => whatIsSaid() === unread(missing))) sayOfSave('')
  saveState()
}

export const wireOpen = (): void => addEventListener('rn-data-again', () => void catchUp())

function land(card: HTMLElement): void {
  if (card.matches('.shut')) card.querySelector<HTMLElement>('.head')?.click()
  card.scrollIntoView()
}
