// The message after Invoice or Submit for delivery was pressed: what happened to the call's paper.
import type { CallPaper, Raised } from '../../data/index.ts'
import { rnDocName, rnDocTitle, rnKindWord, tidy } from '../../session/index.ts'
import { capital, counted, grouped } from '../../theme/index.ts'
import { keyOf } from '../catalogue.ts'
import { usd } from '../figures.ts'
import { isBesideOlder } from '../paper/owed.ts'
import { paperNoteOf, unaskedWords } from '../paper/save-note.ts'
import { arrivedFor } from '../requests/arrivals.ts'
import { page, type Line, type Paper } from '../state.ts'
import type { Outcome } from './outcome.ts'

/** For instance "Invoice, 3 lines, $120.00 (1 with no price: P12)". */
function docWords({ kind, product_kind, lines }: CallPaper): string {
  const n = counted(lines.length, 'line')
  if (kind === 'oem') return `OEM slip, ${n}`
  const unpriced = lines.filter(({ unit_price }) => unit_price === null)
  const total = lines.reduce((sum, { amount }) => sum + Number(amount ?? 0), 0)
  // The kind of the document, in words.
  const book = product_kind && product_kind !== 'product' ? `${product_kind} write-off` : rnKindWord(kind)
  return `${book}, ${n}, ${usd(Math.abs(total))}${
    unpriced.length ? ` (${unpriced.length} with no price: ${unpriced.map(({ part_no }) => part_no).join(', ')})` : ''
  }`
}

/** What the rep has pressed, and what the message about it is made from. */
interface Press {
  /** True for Submit for delivery, false for Invoice. */
  forDelivery: boolean
  /** The lines that the new documents bill. */
  billable: Line[]
  /** The call's paper before Invoice or Submit for delivery was pressed. */
  before: Paper[]
  /** What the rep is told about the call's special orders, and about the store's shelf. */
  note: string
}

/** Names the parts of which the warehouse had less than `docs` ask for. Parts whose quantity on the document has just been changed are left out. */
const shortWords = (docs: Raised['docs'] = []): string =>
  page.BILLED.filter(
    ({ invoice_id, part_no, qty, qty_asked }) =>
      Number(qty_asked ?? qty) !== Number(qty) &&
      docs.some(({ id, changes }) => id === invoice_id && !changes?.some(change => change.part_no === part_no)),
  )
    .map(
      ({ part_no, qty, qty_asked }) =>
        ` The warehouse had ${tidy(Number(qty))} of ${tidy(Number(qty_asked))} × ${part_no}.`,
    )
    .join('')

/**
 * The message when no document was made: the existing ones were updated, or submitted for delivery, and one of them opens next. `asked` and `left`
 * are words to add: about special orders that were requested, and about those that other paper has to bill.
 */
export function openedOutcome({ docs = [], followed, paper }: Raised, before: Paper[], asked = '', left = ''): Outcome {
  // `failed`: the paper says something else than the sheet.
  const { note, failed } = paperNoteOf(followed && { ...followed, unasked: [] })
  const shortNote = shortWords(docs) + left
  const matchesSheet = !failed && !followed?.several.length && !followed?.missing.length && !shortNote
  const sentTitles = docs
    .filter(one => one.sent)
    .flatMap(({ id }) => paper?.call.find(doc => doc.id === id) ?? [])
    .map(rnDocTitle)
  const [are, say] = sentTitles.length > 1 ? ['are', 'say'] : ['is', 'says']
  const said = sentTitles.length
    ? `Submitted for delivery — ${sentTitles.join(' and ')} ${are} with the warehouse now${matchesSheet ? `, and ${say} what the sheet says.` : `.${note}`}`
    : docs.some(({ id }) => before.some(doc => doc.id === id && isBesideOlder(doc, before)))
      ? `Saved. The second set of documents stays as it was raised.${note}`
      : matchesSheet
        ? `The paper already raised on this call now says what the sheet says.${note || ' Nothing on it needed changing.'}`
        : `Saved.${note}`
  const still = followed?.unasked.length ? ` ${unaskedWords(followed.unasked)}` : ''
  return { message: `${said}${asked}${shortNote}${still}`, isGood: true, paper }
}

/**
 * The message after Invoice or Submit for delivery was to make new documents: which ones were made, and what has changed on those that the call had
 * before.
 */
export function outcomeOf(raised: Raised, { forDelivery, billable, before, note }: Press): Outcome {
  // `followed`: what has changed on the paper that the call had before.
  const { docs = [], followed, paper } = raised
  // The call's documents, by their ids.
  const call = new Map(paper?.call.map(doc => [doc.id, doc]))
  // The documents that bill the order now: new ones, and those that were there before.
  const all = docs.flatMap(one => {
    const doc = call.get(one.id)
    return doc ? { ...one, doc } : []
  })
  // A document that had no lines before counts as made now: an earlier attempt was cut off before they were written.
  const isMade = ({ id, made, doc }: (typeof all)[number]) =>
    made || (doc.lines.length > 0 && before.some(one => one.id === id && !one.line_count))
  const [made, existing] = [all.filter(isMade), all.filter(one => !isMade(one))]
  const changed = existing.filter(({ changes }) => changes?.length)
  // What has changed on the call's other documents.
  const others = followed?.docs.filter(({ id }) => !made.some(doc => doc.id === id))
  const updatedWords = followed ? paperNoteOf({ ...followed, docs: others! }).note : ''
  const existingWords = existing
    .filter(one => !changed.includes(one))
    .map(({ doc }) => {
      const were = doc.lines.length === 1 ? 'was' : 'were'
      return `the ${rnDocName(doc)} already stands for this call (${doc.status}), so its ${counted(doc.lines.length, 'line')} ${were} not raised again`
    })
  const restWords = `${existingWords.length ? ` ${capital(existingWords.join('; '))}.` : ''}${updatedWords}${note}`

  if (made.length) {
    const credit =
      forDelivery && made.some(({ doc }) => doc.kind === 'credit')
        ? ' The credit memo was NOT sent to the warehouse — it is a draft on the Invoices tab; issue and sign it when the product is taken back.'
        : ''
    const billed = made.flatMap(({ doc }) => doc.lines)
    const how = forDelivery ? 'Sent to the warehouse' : 'Generated'
    return {
      message: `${how} — ${made.map(({ doc }) => docWords(doc)).join(' · ')}.${credit}${restWords}${arrivedWords(billable, billed)}`,
      isGood: true,
      paper,
    }
  }
  if (!existing.length || existing.some(({ changes }) => !changes))
    return { message: `Nothing new to raise.${restWords}`, isGood: true }
  return openedOutcome(raised, before, note)
}

/** Names the arrived special orders that the new paper bills. A call that was over before bills none: they wait for the store's next call. */
function arrivedWords(billable: Line[], billed: CallPaper['lines']): string {
  const parts = grouped(billed, ({ part_no }) => keyOf(part_no))
  const arrived = billable.flatMap(line => {
    const [arrival, lines] = [arrivedFor(line), parts.get(keyOf(line.part_no))]
    if (line.ordered! <= 0 || !arrival || arrival.invoice_id || !lines) return []
    const units = lines.reduce((sum, { qty }) => sum + Number(qty), 0)
    return `${tidy(Math.min(units, arrival.qty))} × ${arrival.part_no}`
  })
  return arrived.length ? ` Special order delivered off the request: ${arrived.join('; ')}.` : ''
}
