// Opens the warehouse's sheet of a load, and reads it again whenever its lines may have changed.
import { backWords, boxOf, newest, tell } from '../../page/index.ts'
import { $, assign, draw, html, rnLoading, rnSay } from '../../theme/index.ts'
import { loadOne } from '../queue/read.ts'
import { loadRound } from '../round/read.ts'
import { changed, page, type Load } from '../state.ts'
import { backToQueue, isShowing, show, type View } from '../views.ts'
import { totals } from './figures.ts'
import { areBack, dropGone, readLines } from './lines.ts'
import { loadLoadRiders } from './riders.ts'
import { render } from './sheet.ts'
import { loadPriceBasis } from './value.ts'
import { allSaved, say } from './writing.ts'

const CHANGED_WORDS = 'This load changed under you — reloading it.'

/** The view from which the load was opened. If the person has left that view when the answer comes, the load doesn't open. */
let openedFrom: View = 'queue'

async function read(id: string) {
  rnLoading(true)
  try {
    return await Promise.all([loadOne(id), readLines(id), loadLoadRiders(id)])
  } finally {
    rnLoading(false)
  }
}

function nameSheet({ location_name, doc_date }: Load): void {
  draw($('crumbSheet'), html`<a href="#">Loads to pull</a> › ${location_name} ${doc_date}`)
  $('sheetTitle').textContent = `${location_name} — ${doc_date}`
}

/** Clears what belongs to the load that was open before: its prices, and the part that was about to be added. */
function clearLastLoad(): void {
  page.PRICEBASIS = null
  for (const box of ['extraPart', 'extraQty']) boxOf(box).value = ''
  for (const line of ['extraMsg', 'addedMsg']) tell(line, '')
}

/** Reads a load and its lines, and draws its sheet. `isFresh`: the load could be read. `isWhole`: so could the notes on its lines. */
export const reopen = newest(read, ([isFresh, { lines, unread, isWhole }, riding], id) => {
  if (!isShowing(openedFrom)) return
  if (unread) {
    if (openedFrom === 'sheet') say(`Could not read the lines: ${unread}`)
    else void rnSay('Could not read the lines', unread)
    return openedFrom !== 'sheet'
  }
  dropGone(id, lines)
  const load = page.QUEUE.find(one => one.id === id)
  tell('pullMsg', load ? '' : CHANGED_WORDS)
  if (!load) {
    // Deliveries that were to go out with this load now go out without it.
    if (page.CAN.deliver) void loadRound()
    return openedFrom === 'queue' || backToQueue()
  }
  const isOther = page.DOC?.id !== id
  if (isOther) clearLastLoad()
  if (isOther || !riding.unread) page.RIDERS = riding.riders
  assign(page, { DOC: load, LINES: lines, RIDERS_UNREAD: riding.unread })
  nameSheet(load)
  say('', 'ok')
  render()
  if (areBack(lines)) tell('sheetMsg', backWords(), 'busy')
  if (openedFrom !== 'sheet') show('sheet')
  openedFrom = 'sheet'
  void changed('load')
  void loadPriceBasis().then(totals)
  return isFresh && isWhole && !riding.unread
})

/** Opens a load from the list, once nothing is being saved on the one before. */
export async function openDoc(id: string): Promise<void> {
  if (!page.QUEUE.some(load => load.id === id)) return
  const from = isShowing('queue') ? 'queue' : 'sheet'
  await allSaved()
  if (!isShowing(from)) return
  openedFrom = from
  await reopen(id)
}

/** Shows the load again after somebody else has changed it: nobody is to sign what they have not seen. */
export async function reload(): Promise<void> {
  const { id } = page.DOC!
  await reopen(id)
  if (page.QUEUE.some(load => load.id === id)) say(CHANGED_WORDS)
}
