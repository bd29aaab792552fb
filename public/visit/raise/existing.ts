// For a call whose whole order is on paper already: unfinished documents are updated and opened, so that nothing is billed twice by mistake.
import { isInked, rnDocTitle, rnKindWord } from '../../session/index.ts'
import { counted, rnConfirm } from '../../theme/index.ts'
import { usd } from '../figures.ts'
import { goToDoc, inOthersHands, toRaise } from '../paper/status.ts'
import { page, type Paper } from '../state.ts'
import { alreadyTold, declined, refuse } from './outcome.ts'

/** For instance "Invoice VOD-000012 — 3 lines, $120.00". */
const docWords = (doc: Paper): string =>
  `${rnDocTitle(doc)} — ${counted(doc.line_count ?? 0, 'line')}${doc.kind === 'oem' ? '' : `, ${doc.invoice_total === null ? '—' : usd(Number(doc.invoice_total))}`}`

/** Whether a document has still to be signed, or to be finished with Submit, and nobody has pulled its goods. */
const isOpen = ({ status, pulled_at }: Paper) => status !== 'signed' && !pulled_at
/** What a document is called in a sentence, by its kind. */
const withArticle: Record<string, string> = { oem: 'an OEM slip', credit: 'a credit memo' }

/** Asks whether to make new documents beside `docs`, which are signed or pulled. */
async function askForAnother(docs: Paper[]): Promise<void> {
  // Whether the goods of a document are pulled, and their delivery isn't completed yet.
  const isPulled = (doc: Paper) => !!doc.pulled_at && doc.status !== 'signed'
  const isAgreed = await rnConfirm(
    [
      'This call has already been invoiced:',
      docs.map(doc => `${docWords(doc)}${isPulled(doc) ? " — pulled, in the warehouse's hands" : ''}`).join('\n'),
      [
        'Generate a new invoice for this call? It bills the whole order again. The documents above are left exactly as they are.',
        docs.some(isPulled) &&
          "The new invoice carries the order AS IT STANDS ON THIS SHEET — the pulled document's lines are locked, so change nothing here " +
            'expecting it to follow; a second case for this call is its own delivery.',
        'To redo only one of them, void it first.',
      ]
        .filter(Boolean)
        .join('\n'),
    ].join('\n\n'),
    { ok: 'Generate new invoice', cancel: 'Keep them', isCostly: true },
  )
  if (!isAgreed) throw declined()
}

/** Asks whether to open `first`, one of the call's unfinished documents. Always throws, because no new paper is made. */
async function askToOpen(open: Paper[], first: Paper, withOem: boolean): Promise<never> {
  const several = open.length > 1
  const advice =
    open.length > 2
      ? 'Finish the first of them, or void it if this call is being redone, then come back for the others.'
      : several
        ? 'Finish the first of them, or void it if this call is being redone, then come back for the other.'
        : 'Finish it, or void it if this call is being redone.'
  const isAgreed = await rnConfirm(
    [
      `This call has ${counted(open.length, 'document')} still open:`,
      open.map(doc => `  ${docWords(doc)} — ${doc.status}`).join('\n'),
      withOem && 'OEM lines go out on their own OEM slip, so one call often raises two.',
      advice,
    ]
      .filter(Boolean)
      .join('\n\n'),
    { ok: several ? 'Open the first' : 'Open it', cancel: 'Stay here' },
  )
  if (isAgreed) {
    goToDoc(first.id)
    throw alreadyTold()
  }
  const list = open.map(({ kind }) => withArticle[kind] ?? `an ${rnKindWord(kind)}`).join(' and ')
  throw refuse(
    `This call has ${counted(open.length, 'open document')} — ${list}. Finish or void ${
      open.length > 2 ? `all ${open.length === 3 ? 'three' : open.length}` : several ? 'both' : 'it'
    } before billing the same call again.`,
  )
}

/** What becomes of the call's existing paper. */
interface Decision {
  /** The ids of existing documents that stay as they are while a second set is made. */
  beside: string[]
  /** Set when no document is to be made: the existing ones that aren't finished yet, first the one that opens. */
  open?: Paper[]
}

/**
 * Decides about existing paper that bills the whole order: its unfinished documents are opened, or the rep is asked whether to make a second set.
 * Special orders that are still to be requested need no new paper: they are sent along with the unfinished documents.
 */
export async function decideOnExisting(forDelivery: boolean): Promise<Decision> {
  // `billed`: what new documents would bill. `asked`: what would be requested from the distributor.
  const { billed, asked } = toRaise(forDelivery)
  const docs = page.PAPER
  const open = docs.filter(isOpen)
  if (!docs.length || billed.length || (asked.length && !open.length)) return { beside: [] }
  if (!open.length) {
    await askForAnother(docs)
    return { beside: docs.map(({ id }) => id) }
  }
  const first = open.find(({ status }) => status === 'draft') ?? open[0]!
  if (!page.READONLY && open.every(doc => isInked(doc) || !inOthersHands(doc)))
    return { beside: [], open: [first, ...open.filter(doc => doc !== first)] }
  return askToOpen(
    open,
    first,
    docs.some(({ kind }) => kind === 'oem'),
  )
}
