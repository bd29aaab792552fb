// A call's paper, raised as one act with its save: all of it or none, and the same request again changes nothing.
import type { VisitJob } from './replay.ts'
import type { PaperView } from './sign.ts'
import type { Insert, Row } from './types.ts'

/** A document to make. A head without a kind is one that stands. */
export interface AskedPaper {
  head: { id: string } & Partial<Insert<'rn_invoices'>>
  lines?: Insert<'rn_invoice_lines'>[]
}

export interface Raise {
  /** Made from the rows that are really sent: on its way a save may be laid onto another one. */
  paperOf: (job: Pick<VisitJob, 'head' | 'rows'>) => AskedPaper[]
  /** Documents that somebody was shown and wants left as they are, with new ones beside them. */
  beside: string[]
  /** Special orders to ask for. */
  requests: Insert<'rn_special_orders'>[]
}

export interface PaperChange {
  part_no: string
  /** Null when it was added. */
  was: number | null
  /** Null when it was taken off. */
  now: number | null
  unpriced: boolean
}

/** One of a call's documents after a save. */
export interface FollowedPaper extends Pick<
  Row<'rn_invoices'>,
  'id' | 'kind' | 'status' | 'document_no' | 'signed_at' | 'pulled_at'
> {
  /** How many there are. */
  lines: number
  /** Null where it was left as it is. */
  changes: PaperChange[] | null
  /** What a piece costs by now. A line that has a price keeps it; one without, where `was` is null, has taken this one. */
  prices: { part_no: string; was: number | null; now: number }[] | null
  /** Its signature had landed unheard, and was cleared before this device knew. */
  isCleared?: boolean
  /** What it bills too much of, and can't be changed. */
  says: { part_no: string; qty: number }[]
}

/** What became of the paper that stood when a call was saved. */
export interface Followed {
  docs: FollowedPaper[]
  /** Documents on which nothing was left. */
  gone: Pick<Row<'rn_invoices'>, 'id' | 'kind' | 'document_no'>[]
  /** Kinds of which more than one document is still open: nobody can tell which is meant. */
  several: string[]
  /** What is ordered and stands on no document: 3 × A. */
  missing: string[]
  /** Special orders that nobody has asked for yet, named likewise. */
  unasked: string[]
  /** Why nothing was written. */
  refused?: string
}

export interface Raised {
  followed?: Followed | null
  requests: { part_no: string; said: string }[]
  /** Why no paper at all was raised; the call is saved. */
  refused?: { kind: string; why: string }
  /** One for each that was asked for. `changes`: the standing one says what the call orders; null where it was left as it is. */
  docs?: { id: string; made: boolean; sent: boolean; changes: PaperChange[] | null }[]
  /** The document to go to, as its own page shows it. */
  paper?: PaperView | null
}
