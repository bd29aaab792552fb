// Discards a load that its rep doesn't want any more.
import { whyNot } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { $, rnConfirm } from '../../theme/index.ts'
import { loadQueue } from '../queue/read.ts'
import { loadRound } from '../round/read.ts'
import { page } from '../state.ts'
import { backToQueue, isShowing } from '../views.ts'
import { takeFromQueue, whoAsksDiscard } from './sheet.ts'
import { say, withButtonsOff } from './writing.ts'

async function discard(id: string): Promise<void> {
  // oxlint-disable-next-line fieldhand/one-way -- discards a load if its rep still asks for that
  const { data, error, status } = await client
    .from('rn_stock_docs')
    .delete()
    .eq('id', id)
    .eq('status', 'draft')
    .not('discard_requested_at', 'is', null)
    .select('id')
  if (error && status) return say(`Not discarded: ${error.message}`)
  await loadQueue()
  const isGone = data ? data.length > 0 : !page.UNREAD && !page.QUEUE.some(load => load.id === id)
  if (isGone) {
    // Deliveries that were to go out with this load now go out without it, so the driver's round is read again.
    if (page.CAN.deliver) void loadRound()
    return isShowing('sheet') ? backToQueue() : undefined
  }
  takeFromQueue()
  say(
    error ? whyNot('Not discarded', error.message) : 'Not discarded — it may have been received or discarded already.',
  )
}

async function askDiscard(): Promise<void> {
  const load = page.DOC!
  say('')
  const shelf = load.pulled_at ? 'It has been pulled, so put what was pulled back on the shelf. ' : ''
  const words = `${whoAsksDiscard(load)} asked for it. ${shelf}Nothing has moved in the app, so no stock changes here.`
  if (await rnConfirm(`Discard this load?\n\n${words}`)) await withButtonsOff(() => discard(load.id))
}

export const wireDiscard = (): void => $('sheetDiscard').addEventListener('click', () => void askDiscard())
