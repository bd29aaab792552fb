// Signs for a transfer between two vans. When the receiver signs, the goods move off the other van and onto this one. If either rep declines, nothing
// moves.
import { whyNot } from '../../data/index.ts'
import { client, tell, withButtonOff, withViewLocked } from '../../page/index.ts'
import { $, counted, rnConfirm } from '../../theme/index.ts'
import { tidy } from '../figures.ts'
import { showHand, type Balance } from '../hand/read.ts'
import { page } from '../state.ts'
import { showXfer, unitsOf, XFER, type Transfer } from './open.ts'
import { dropXfer, loadOpenXfers } from './waiting.ts'

const say = (words: string, tone?: 'ok' | 'busy') => tell('xferMsg', words, tone)

/** The backend's answer when somebody signs or declines a transfer. A `status` of 0 means that nothing answered. */
interface Answer {
  status: number
  error: { message: string } | null
  data: unknown
}

/** Waits for the answer to a request, then shows the transfer as it is now. Answers the transfer, or null if the request failed or got no answer. */
async function showResult<T extends Transfer>(failed: string, request: PromiseLike<Answer>): Promise<T | null> {
  const answer = await request
  const transfer = answer.data as T | null
  if (answer.error) say(whyNot(failed, answer.error.message))
  else if (!transfer) say('That transfer could not be read.')
  if (!transfer) return null
  if (transfer.doc.status !== 'draft') dropXfer(transfer.doc.id)
  void loadOpenXfers()
  showXfer(transfer)
  return transfer
}

/** Says that somebody else has signed or declined the transfer first. */
const sayAlreadyChanged = () => say('This transfer has changed since you opened it. This is how it stands now.')

async function signXfer(): Promise<void> {
  const { doc, lines } = XFER!
  const isAgreed = await rnConfirm(
    [
      'Sign for this transfer?',
      `${counted(lines.length, 'line')}, ${tidy(unitsOf(XFER!))} units onto ${page.LOC!.name || 'your van'}.`,
      'This is the second sign-off: the stock moves off the other van and onto yours now.',
    ].join('\n\n'),
    { ok: 'Sign' },
  )
  if (!isAgreed) return
  say('Signing…', 'busy')
  await withViewLocked('v-xfer', async () => {
    const current = await showResult<Transfer & { hand: Balance[] }>(
      'Could not sign',
      client.rpc('rn_transfer_sign', { p_id: doc.id }),
    )
    if (!current) return
    await showHand(current.hand)
    if (current.doc.status !== 'posted' || current.doc.received_by !== page.ME!.id) return sayAlreadyChanged()
    say(`Signed. ${tidy(unitsOf(current))} units are on your van.`, 'ok')
  })
}

async function declineXfer(): Promise<void> {
  const { id } = XFER!.doc
  if (
    !(await rnConfirm('Decline this transfer?\n\nNothing has moved. Tell the other rep yourself.', {
      ok: 'Decline',
      danger: true,
    }))
  )
    return
  await withViewLocked('v-xfer', async () => {
    const current = await showResult('Could not decline', client.rpc('rn_transfer_decline', { p_id: id }))
    if (current && current.doc.status !== 'void') sayAlreadyChanged()
  })
}

export function wireSign(): void {
  $('xferSign').addEventListener('click', () => void withButtonOff('xferSign', null, signXfer))
  $('xferVoid').addEventListener('click', () => void withButtonOff('xferVoid', null, declineXfer))
}
