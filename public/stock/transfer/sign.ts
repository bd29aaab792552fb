// The receiver signs, and the goods move off the other van and onto this one. Or either rep declines, and nothing has moved.
import { isLive, rnFetchAll } from '../../data/index.ts'
import { acting, client, pressed, tell } from '../../page/index.ts'
import { $, counted, rnConfirm } from '../../theme/index.ts'
import { tidy } from '../figures.ts'
import { readHand } from '../hand/read.ts'
import { page } from '../state.ts'
import { openXfer, unitsOf, XFER, XFER_LINES, type Transfer } from './open.ts'
import { loadOpenXfers } from './waiting.ts'

const docs = () => client.from('rn_stock_docs')
const say = (words: string, tone?: 'ok' | 'busy') => tell('xferMsg', words, tone)

/** The other end has been quicker, or an earlier press had landed: what stands now is shown, with a word about it. */
async function showAfresh({ id }: Transfer): Promise<void> {
  void loadOpenXfers()
  if (await openXfer(id)) say('This transfer has changed meanwhile. It stands here as it is now.')
}

/** Answers why this end's signature does not stand; `moved on` where there is nothing to sign any more. */
async function stamp(doc: Transfer): Promise<string | null> {
  if (doc.received_at) return null
  const signed = await docs()
    .update({ received_at: new Date().toISOString() })
    .eq('id', doc.id)
    .eq('status', 'draft')
    .is('received_at', null)
    .select('*')
  const now = signed.error || signed.data.length ? signed : await docs().select('*').eq('id', doc.id)
  if (now.error) return now.error.message
  const [stands] = now.data
  if (stands?.status !== 'draft' || !stands.received_at) return 'moved on'
  doc.received_at = stands.received_at
  return null
}

/** Writes the movements that are missing, each of them once. Answers why some still are. */
async function moveGoods(doc: Transfer, lines: typeof XFER_LINES): Promise<string | null> {
  const { id: stock_doc_id, distributor_id, location_id, counterparty_location_id } = doc
  const there = await rnFetchAll(() =>
    client.from('rn_stock_moves').select('location_id, part_no').eq('stock_doc_id', stock_doc_id),
  )
  if (!isLive(there)) return 'the movements could not be read'
  const written = new Set(there.data.map(move => `${move.location_id} ${move.part_no}`))
  const missing = lines
    .flatMap(({ product_id, part_no, qty_requested }) => {
      const move = { distributor_id, product_id, part_no, reason: 'transfer', stock_doc_id, created_by: page.ME!.id! }
      const qty = Number(qty_requested)
      return [
        { ...move, location_id, qty: -qty },
        { ...move, location_id: counterparty_location_id!, qty },
      ]
    })
    .filter(move => !written.has(`${move.location_id} ${move.part_no}`))
  if (!missing.length) return null
  const { data, error } = await client.from('rn_stock_moves').insert(missing).select('id')
  // Another device of this van's has signed at the same moment.
  if (error?.code === '23505') return moveGoods(doc, lines)
  return error ? error.message : data.length < missing.length ? 'some rows did not land' : null
}

async function finish({ id }: Transfer): Promise<string | null> {
  const posted = await docs()
    .update({ status: 'posted', posted_at: new Date().toISOString() })
    .eq('id', id)
    .eq('status', 'draft')
    .select('id')
  const stands =
    posted.error || posted.data.length ? posted : await docs().select('id').eq('id', id).eq('status', 'posted')
  return stands.error?.message ?? (stands.data?.length ? null : 'this login may not change this')
}

/** Answers what became of it, unless what has changed says so itself. */
async function sign(doc: Transfer, lines: typeof XFER_LINES): Promise<[words: string, tone?: 'ok'] | null> {
  const unsigned = await stamp(doc)
  if (unsigned === 'moved on') {
    await showAfresh(doc)
    return null
  }
  if (unsigned) return [`Could not sign: ${unsigned}`]
  const missing = await moveGoods(doc, lines)
  if (missing) return [`Signed, but ${missing} — press again to write what is missing.`]
  const open = await finish(doc)
  if (open) return [`Moved, but the document did not post: ${open}`]
  await Promise.all([readHand(), loadOpenXfers(), openXfer(doc.id)])
  return [`Signed. ${tidy(unitsOf(lines))} units are on your van.`, 'ok']
}

async function signXfer(): Promise<void> {
  const [doc, lines] = [XFER!, XFER_LINES]
  const isAgreed = await rnConfirm(
    [
      'Sign for this transfer?',
      `${counted(lines.length, 'line')}, ${tidy(unitsOf(lines))} units onto ${page.LOC!.name || 'your van'}.`,
      'This is the second sign-off: the stock moves off the other van and onto yours now.',
    ].join('\n\n'),
    { ok: 'Sign' },
  )
  if (!isAgreed) return
  say('Signing…', 'busy')
  const words = await acting('v-xfer', () => sign(doc, lines))
  if (words) say(...words)
}

async function decline(doc: Transfer): Promise<void> {
  const { data, error } = await docs()
    .update({ status: 'void' })
    .eq('id', doc.id)
    .eq('status', 'draft')
    .is('received_at', null)
    .select('id')
  if (error) return say(`Could not decline: ${error.message}`)
  if (!data.length) return showAfresh(doc)
  void loadOpenXfers()
  await openXfer(doc.id)
}

async function declineXfer(): Promise<void> {
  const doc = XFER!
  if (
    !(await rnConfirm('Decline this transfer? Nothing has moved; it is marked declined and both reps see that.', {
      ok: 'Decline',
      danger: true,
    }))
  )
    return
  await acting('v-xfer', () => decline(doc))
}

export function wireSign(): void {
  $('xferSign').addEventListener('click', () => void pressed('xferSign', null, signXfer))
  $('xferVoid').addEventListener('click', () => void pressed('xferVoid', null, declineXfer))
}
