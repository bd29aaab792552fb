// A call's paper, which is made in one request with the call's save. If one document is refused, none is made, but the save stays. Sending the same
// request again changes nothing.
import type { VisitJob } from './replay.ts'
import type { PaperView } from './sign.ts'
import type { Insert, Row } from './types.ts'

/**
 * A document to make or, if its head has no `kind`, one that exists already. That one is only submitted to the warehouse, and only if its head has
 * the status `ordered`.
 */
export interface AskedPaper {
  head: { id: string } & Partial<Insert<'rn_invoices'>>
  lines?: Insert<'rn_invoice_lines'>[]
}

/** Paper to make together with a call's save. */
export interface Raise {
  /** Builds the documents from the rows that are really sent, because the save may have been merged with another one. */
  paperOf: (job: Pick<VisitJob, 'head' | 'rows'>) => AskedPaper[]
  /** The ids of documents that somebody was shown and wants left as they are, with new ones beside them. */
  beside: string[]
  /** Special orders to request along with the paper. */
  requests: Insert<'rn_special_orders'>[]
}

/** A part of which the save has changed the quantity on a document. */
export interface PaperChange {
  part_no: string
  /** The quantity before; null when the part was added. */
  was: number | null
  /** The quantity now; null when the part was taken off the document. */
  now: number | null
  /** Whether the part was added without a price. */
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
  /** This device had sent a signature and got no answer. The signature was on file, and somebody has cleared it since. */
  isCleared?: boolean
  /**
   * Parts of which the call's documents together bill more than the call orders. They are listed only for a document that can't be changed any more.
   * `qty`: how many this document bills.
   */
  says: { part_no: string; qty: number }[]
}

/** What became of a call's existing paper when the call was saved. */
export interface Followed {
  docs: FollowedPaper[]
  /** Documents that were withdrawn because they had no lines left. */
  gone: Pick<Row<'rn_invoices'>, 'id' | 'kind' | 'document_no'>[]
  /**
   * Kinds of which the call has more than one document that can still be changed. Nobody can tell which of them should bill the order, so none was
   * changed.
   */
  several: string[]
  /** What is ordered but on no document, in words like “3 × A”. */
  missing: string[]
  /** Special orders that nobody has requested yet, in words like “3 × A”. */
  unasked: string[]
  /** Why the database has refused to change the call's paper. Nothing of the paper was changed then, and the lists above are empty. */
  refused?: string
}

/** What became of the paper that was to be made with a call's save. `said`: what became of the request for a special order, in words. */
export interface Raised {
  /** What became of the paper that the call had already. */
  followed?: Followed | null
  requests: { part_no: string; said: string }[]
  /** Why no paper at all was made, and the kind of the document that was refused. The call is saved. */
  refused?: { kind: string; why: string }
  /**
   * What became of each document that was asked for. `made`: it is new. `sent`: it was submitted to the warehouse. `changes`: what changed on an
   * existing one; null when it was left as it is.
   */
  docs?: { id: string; made: boolean; sent: boolean; changes: PaperChange[] | null }[]
  /** The document to show next, with all that its screen needs. */
  paper?: PaperView | null
}
