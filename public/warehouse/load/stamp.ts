// A load is signed twice: by the person who pulled it, and by a second person who has checked it.
import { whyNot } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { rnOfferUndo, tidy } from '../../session/index.ts'
import { $, assign, rnConfirm } from '../../theme/index.ts'
import { loadQueue } from '../queue/read.ts'
import { page, type Load } from '../state.ts'
import { isUnpulledAddition, pulledQty, whyBlank } from './lines.ts'
import { reload, reopen } from './open.ts'
import { pullRiders } from './riders.ts'
import { savePulled } from './save.ts'
import { takeFromQueue } from './sheet.ts'
import { say, withButtonsOff } from './writing.ts'

/** The column that holds the signer: the person who has pulled the load, or the one who has checked it. */
type Signature = 'pulled_by' | 'verified_by'

/** The table with all loads. */
const stockDocs = () => client.from('rn_stock_docs')
const signatureColumns = 'status, pulled_by, pulled_at, verified_by, verified_at'

/** Signs the load. Answers whether this person's signature is on it. If not, the reason has been shown. */
async function sign(field: Signature): Promise<boolean> {
  const [{ id }, myId] = [page.DOC!, page.ME!.id!]
  // `seen`: the lines as they are on the screen. If somebody has changed them since, nothing is signed, and no row comes back.
  const seen = page.LINES.map(({ id, qty_requested, qty_received }) => ({ id, qty_requested, qty_received }))
  // oxlint-disable-next-line fieldhand/one-way -- signs the load as it was seen
  const { data, error, status } = await stockDocs()
    .update(field === 'pulled_by' ? { pulled_by: myId, seen } : { verified_by: myId, seen })
    .eq('id', id)
    .eq('status', 'draft')
    .select(signatureColumns)
  if (error && status) {
    await reopen(id)
    say(error.message)
    return false
  }
  // If no row comes back, the load on file tells whether this press, or one before, has signed it.
  const onFile = data?.[0] ?? (await stockDocs().select(signatureColumns).eq('id', id).maybeSingle()).data
  if (onFile?.[field] === myId) {
    assign(page.DOC!, onFile)
    return true
  }
  if (!error) await reload()
  else {
    say(whyNot('Not signed', error.message))
    reopen.later(id)
  }
  return false
}

/** Saves the sheet before it is signed, so that the signature is for what the sheet says. */
async function saveAndSign(field: Signature): Promise<boolean> {
  const blankWords = whyBlank(page.LINES)
  say(blankWords)
  return !blankWords && (await savePulled(true)) && sign(field)
}

/** Signs the load and shows it as it is now, with a message. Answers whether it is signed. */
async function signAndShow(field: Signature, wordsFor: (load: Load) => string): Promise<boolean> {
  // The sheet is locked: what is typed now would not be signed for.
  $('pullSheet').inert = true
  try {
    if (!(await saveAndSign(field))) return false
    if (field === 'verified_by') page.POST_ON_VERIFY = page.DOC!.status === 'posted'
    await loadQueue()
    takeFromQueue()
    say(wordsFor(page.DOC!), 'ok')
    return true
  } finally {
    $('pullSheet').inert = false
  }
}

/** Marks the load as pulled, then the deliveries that go out with it. If some of these fail, the button can be pressed again. */
async function markPulled(): Promise<void> {
  const words = 'Pulled — somebody else verifies it.'
  if (!page.DOC!.pulled_at && !(await signAndShow('pulled_by', () => words))) return
  const riders = await pullRiders(page.DOC!.id)
  say(words + riders.words, riders.isAll ? 'ok' : 'bad')
}

async function verify(): Promise<void> {
  /** Parts that were added after the ticket was written, and that nobody has marked as pulled. They go onto the van with the others. */
  const toFetch = page.LINES.filter(line => isUnpulledAddition(line) && pulledQty(line) > 0)
  const question = [
    'Verify this load?',
    'The stock goes onto the rep’s van now.',
    toFetch.length
      ? `That includes what is still to fetch: ${toFetch.map(line => `${line.bill_no} — ${tidy(pulledQty(line))}`).join(', ')}.`
      : '',
  ]
  if (page.POST_ON_VERIFY !== false && !(await rnConfirm(question.filter(Boolean).join('\n\n')))) return
  await withButtonsOff(async () => {
    const isOnVan = ({ status }: Load) => status === 'posted'
    const isVerified = await signAndShow('verified_by', load =>
      isOnVan(load) ? 'Verified — it is on the van.' : 'Verified — the rep receives it from Inventory.',
    )
    if (isVerified && !isOnVan(page.DOC!)) rnOfferUndo('Verified', `warehouse.html?unverify=${page.DOC!.id}`)
  })
}

export function wireSignatures(): void {
  $('sheetPull').addEventListener('click', () => void withButtonsOff(markPulled))
  $('sheetVerify').addEventListener('click', () => void verify())
}
