// A call's paper, raised as one act with its save: all of it or none, and the same request again changes nothing.
import type { VisitJob } from './replay.ts'
import type { PaperView } from './sign.ts'
import type { Insert, Row } from './types.ts'

/** A document to make. A head without `kind` names an existing one, which is opened, and submitted if the head says so. */
export interface AskedPaper {
  head: { id: string } & Partial<Insert<'rn_invoices'>>
  lines?: Insert<'rn_invoice_lines'>[]
}

export interface Raise {
  /** Builds the documents from the rows that are really sent, because the save may have been merged with another one. */
  paperOf: (job: Pick<VisitJob, 'head' | 'rows'>) => AskedPaper[]
  /** Documents that somebody was shown and wants left as they are, with new ones beside them. */
  beside: string[]
  /** Special orders to ask for. */
  requests: Insert<'rn_special_orders'>[]
}

export interface PaperChange {
  part_no: string
  /** The quantity before; null when the part was added. */
  was: number | null
  /** The quantity now; null when the part was taken off. */
  now: number | null
  unpriced: boolean
}

/** One of a call's documents after a save. */
export interface FollowedPaper extends Pick<
  Row<'rn_invoices'>,
  'id' | 'kind' | 'status' | 'document_no' | 'signed_at' | 'pulled_at'
> {
  /** How many lines the document has. */
  lines: number
  /** Null when the document was left as it is. */
  changes: PaperChange[] | null
  /** Parts whose price has changed. A line with a price keeps it; a line without one, where `was` is null, gets the new one. */
  prices: { part_no: string; was: number | null; now: number }[] | null
  /** The signature had landed without an answer, and somebody has cleared it since. */
  isCleared?: boolean
  /** Parts that the document bills too much of. The document itself can't be changed any more. */
  says: { part_no: string; qty: number }[]
}

/** What became of a call's existing paper when the call was saved. */
export interface Followed {
  docs: FollowedPaper[]
  /** Documents that were withdrawn because they had no lines left. */
  gone: Pick<Row<'rn_invoices'>, 'id' | 'kind' | 'document_no'>[]
  /** Kinds of which more than one document is still open: nobody can tell which is meant. */
  several: string[]
  /** Parts that are ordered but on no document, each as words like “3 × A”. */
  missing: string[]
  /** Special orders that nobody has asked for yet, in words like “3 × A”. */
  unasked: string[]
  /** Why nothing was written. */
  refused?: string
}

export interface Raised {
  followed?: Followed | null
  requests: { part_no: string; said: string }[]
  /** Why no paper at all was raised; the call is saved. */
  refused?: { kind: string; why: string }
  /** One for each document asked for. `made`: it is new. `changes`: what changed on an existing one; null when it was left as it is. */
  docs?: { id: string; made: boolean; sent: boolean; changes: PaperChange[] | null }[]
  /** The document to go to, as its own page shows it. */
  paper?: PaperView | null
}
