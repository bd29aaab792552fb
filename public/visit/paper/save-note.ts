// Says what a save has changed on the call's paper, in words that follow its "Saved."
import type { Followed, FollowedPaper, PaperChange } from '../../data/index.ts'
import { rnDocTitle, rnKindWord, tidy } from '../../session/index.ts'
import { usd } from '../figures.ts'
import { docNamed } from './status.ts'

/** What a save has changed for one part on a document: "A 6 → 7" or "B added, 3", for instance. */
const changeWords = ({ part_no, was, now, unpriced }: PaperChange): string =>
  now === null
    ? `${part_no} taken off`
    : was === null
      ? `${part_no} added, ${tidy(now)}${unpriced ? ' (no price on file)' : ''}`
      : `${part_no} ${tidy(was)} → ${tidy(now)}`

/** For instance "Invoice VOD-000012: A 6 → 7". Empty if the save has changed nothing on the document. */
function changesOn(doc: FollowedPaper): string[] {
  // Parts that had no price on the document, and have one now.
  const priced = doc.prices?.filter(({ was }) => was === null) ?? []
  const all = [
    ...(doc.changes ?? []).map(changeWords),
    ...priced.map(({ part_no, now }) => `${part_no} priced at ${usd(now)}`),
  ]
  if (!all.length) return []
  return [`${rnDocTitle(doc)}: ${all.join(', ')}`]
}

/** Names documents that still bill an old price. A save never changes a price on paper: for the new one, the rep makes the document again. */
function oldPriceWords(doc: FollowedPaper): string {
  // Parts whose price has changed since the document was made.
  const repriced = doc.prices?.filter(({ was }) => was !== null) ?? []
  if (!repriced.length) return ''
  const [bills, says] = [
    repriced.map(({ part_no, was }) => `${part_no} at ${usd(was!)}`),
    repriced.map(({ now }) => usd(now)),
  ]
  return ` ${rnDocTitle(doc)} still bills ${bills.join(', ')}; the sheet now says ${says.join(', ')}. To bill the new price, ${
    doc.status === 'draft' ? 'delete the draft' : 'void it'
  } and generate it again.`
}

/** Names what a document still says though the call orders something else now: the rep can't change it any more. */
const fixedWords = (doc: FollowedPaper): string =>
  `The ${docNamed(doc)} can no longer change and still says ${doc.says.map(({ part_no, qty }) => `${part_no} × ${tidy(qty)}`).join(', ')}.`

const missingWords = (missing: string[]) =>
  `${missing.join(', ')} ${missing.length > 1 ? 'are' : 'is'} on no document yet`

/** `unasked`: ordered parts that no van carries, and that weren't requested from the distributor. */
export const unaskedWords = (unasked: string[]) => `Not requested yet: ${unasked.join(', ')}.`

/**
 * Says on the Visits list how a call's paper differs from its order. `missing`: parts that are on no document. `unasked`: special orders that weren't
 * requested.
 */
export const mismatchWords = (doc: FollowedPaper, missing: string[] = [], unasked: string[] = []): string =>
  [
    doc.isCleared &&
      `The signature on the ${docNamed(doc)} had already been sent when it was cleared, so it has to be signed again.`,
    doc.says.length && fixedWords(doc),
    missing.length && `${missingWords(missing)}.`,
    unasked.length && unaskedWords(unasked),
  ]
    .filter(Boolean)
    .join(' ')

/** What a save has changed on the call's paper. `note` follows other words, so it begins with a space; blank if nothing has changed. */
export interface PaperNote {
  note: string
  /** The paper says something else than the sheet. */
  failed: boolean
}

/** Says what a save has done to the call's paper. `followed`: the database's answer about that. */
export function paperNoteOf(followed: Followed | null | undefined): PaperNote {
  if (!followed) return { note: '', failed: false }
  // `gone`: documents without lines, which are void now. `several`: kinds of which the call has more than one open document. `missing`: what is
  // ordered, but on no document. `unasked`: special orders that nobody has requested.
  const { docs, gone, several, missing, unasked, refused } = followed
  if (refused) return { note: ` The delivery paper could NOT be updated: ${refused}`, failed: true }
  const notes = [
    ...docs.flatMap(changesOn),
    // A document that was made and emptied in one request has its id in place of a number. The rep doesn't know of it, so it isn't named.
    ...gone
      .filter(doc => doc.document_no !== doc.id)
      .map(doc => `${rnDocTitle(doc)} is void, because nothing is left on it`),
  ]
  const [them, kinds] = [missing.length > 1 ? 'them' : 'it', several.map(rnKindWord).join(' and ')]
  // What the paper still says, though the call says something else now.
  const otherwise = [
    ...docs.map(oldPriceWords),
    ...docs.filter(({ says }) => says.length).map(doc => ` ${fixedWords(doc)}`),
  ].join('')
  const note = [
    notes.length && ` Delivery paper updated — ${notes.join('; ')}.`,
    several.length &&
      ` This call has more than one ${kinds} still open, so those were left as they are — check them on the Invoices tab.`,
    missing.length && ` ${missingWords(missing)} — press Invoice or Submit for delivery to raise ${them}.`,
    unasked.length && ` ${unaskedWords(unasked)}`,
    otherwise,
  ]
  return { note: note.filter(Boolean).join(''), failed: !!otherwise }
}
