// Opens an account's record.
import { tell } from '../../page/index.ts'
import { rnPushView } from '../../session/index.ts'
import { $, rnBarDone, rnCollapseReset, rnLoading, rnMakeCollapsible } from '../../theme/index.ts'
import { readMissing } from '../load.ts'
import { accountWith, DETAILS, page } from '../state.ts'
import { show, showing } from '../views.ts'
import { allCards, dropSnapshot, readCards, refill, seed } from './cards.ts'
import { drawHead } from './head.ts'
import { rnPaintSaves, saveState, sayOfSave, shownMessage } from './save.ts'
import { putBack } from './unsaved.ts'

/**
 * How many milliseconds the record waits at most for cards that are still being read: longer if the list shows meanwhile, shorter if the page is
 * blank.
 */
const maxWait = { list: 1500, nothing: 200 }

/** The card that an address leads to, by what the address ends in. */
const anchors: Record<string, string> = {
  '#shelf': 'cardShelf',
  '#incentives': 'cardSpiff',
  '#equipment': 'cardEquip',
}

/** Counts the records that were opened. One that is still being read doesn't show any more if another was opened since. */
let lastOpened = 0

/** Opens an account's record. `fromHistory`: the address names the account already. If another account is opened meanwhile, only that one shows. */
export async function openAccount(id: string, fromHistory = false): Promise<void> {
  const account = accountWith(id)
  if (!account) return
  const ownNumber = ++lastOpened
  const isLatest = () => ownNumber === lastOpened && page.CURRENT?.id === id
  page.CURRENT = account
  if (!fromHistory) rnPushView({ t: page.TERR?.id, a: id })
  dropSnapshot()
  const shownBefore = showing() ? 'list' : 'nothing'
  // The record shown before takes no more input: what is typed there now would belong to neither record.
  $('v-detail').inert = true
  rnLoading(true)
  // Resolves when all cards have read what they show.
  const reads = readCards(account)
  // Reads what the page still lacks of this account: the reading of all accounts (`readAllDetails`) may not have come to it yet, or got no answer.
  // `missing`: what could not be read this time either, such as the shelf; undefined if all was.
  const [missing] = await Promise.all([
    readMissing(id),
    Promise.race([reads, new Promise(done => setTimeout(done, maxWait[shownBefore]))]),
  ])
  rnLoading(false)
  if (shownBefore === 'list') await rnBarDone()
  if (!isLatest()) return
  drawHead(page.CURRENT)
  seed(page.CURRENT)
  tell('endMsg', '')
  sayOfSave(missing ? unreadWords(missing) : '')
  putBack()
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
      if (isLatest()) showCard($(card))
    })
}

const unreadWords = (missing: string) => `This account's ${missing} could not be read, so nothing can be saved yet.`

/** Reads and shows what the open record lacks, because it was opened without signal, or because a failed save has left its details uncertain. */
export async function readLacking(): Promise<void> {
  const id = page.CURRENT?.id
  if (!id || DETAILS.every(detail => page.READ[detail].has(id))) return
  if ((await readMissing(id)) || page.CURRENT?.id !== id) return
  drawHead(page.CURRENT)
  for (const card of allCards()) refill(card, page.CURRENT)
  if (DETAILS.some(missing => shownMessage() === unreadWords(missing))) sayOfSave('')
  saveState()
}

export const wireOpen = (): void => addEventListener('rn-data-again', () => void readLacking())

/** Scrolls to a card, and unfolds it. */
function showCard(card: HTMLElement): void {
  if (card.matches('.shut')) card.querySelector<HTMLElement>('.head')?.click()
  card.scrollIntoView()
}
