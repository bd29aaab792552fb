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

/** How long the list stays for cards that still read. Where the address names the account nothing shows yet, and its head is known first. */
const patience = { list: 1500, nothing: 200 }

/** Addresses that lead to one of the cards. */
const anchors: Record<string, string> = {
  '#shelf': 'cardShelf',
  '#incentives': 'cardSpiff',
  '#equipment': 'cardEquip',
}

let opening = 0

/** `fromHistory`: the address names it already. Of two that are opened in a row the later one shows. */
export async function openAccount(id: string, fromHistory = false): Promise<void> {
  const account = accountWith(id)
  if (!account) return
  const mine = ++opening
  const isMine = () => mine === opening && page.CURRENT?.id === id
  page.CURRENT = account
  if (!fromHistory) rnPushView({ t: page.TERR?.id, a: id })
  dropSnapshot()
  const before = showing() ? 'list' : 'nothing'
  // Another record may still show: what is typed now is for neither.
  $('v-detail').inert = true
  rnLoading(true)
  const reads = read(account)
  // The sweep may not have come to it yet, or not have been answered.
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
  // Where a card stands is known once those above it are drawn.
  const card = anchors[location.hash]
  if (card)
    void reads.then(() => {
      if (isMine()) land($(card))
    })
}

const unread = (missing: string) => `This account's ${missing} could not be read, so nothing can be saved yet.`

/** Fills in what a record lacked when it was opened without signal, or what a save has left open. */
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
