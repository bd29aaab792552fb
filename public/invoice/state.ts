// What the Invoices page knows: a territory's documents, and the one that shows.
import type { PaperView, Row } from '../data/index.ts'
import { changes, views, type Distributor } from '../page/index.ts'
import type { PaidWith } from '../paper/index.ts'
import { rnIsAdmin, rnParam, rnPayWeek, type Profile } from '../session/index.ts'

/** A document: an invoice, an OEM slip or a credit memo. */
export type Doc = Row<'rn_invoices'>
export type Line = Row<'rn_invoice_lines'>

/** The columns that the list shows. Signatures are left out, because they are large. */
export const LIST_COLUMNS = `id, document_no, kind, status, doc_date, created_at, week_ending, territory_id, account_id, account_name,
  invoice_total, line_count, unpriced_lines, visit_id, signed_at, signed_on_paper, delivered_at`

/** A document as the list has it. */
export type ListRow = Pick<
  Row<'rn_invoice_summary'>,
  | 'id'
  | 'document_no'
  | 'kind'
  | 'status'
  | 'doc_date'
  | 'created_at'
  | 'week_ending'
  | 'territory_id'
  | 'account_id'
  | 'account_name'
  | 'invoice_total'
  | 'line_count'
  | 'unpriced_lines'
  | 'visit_id'
  | 'signed_at'
  | 'signed_on_paper'
  | 'delivered_at'
>

/** The address if it leads back to a call on the Visits page, else null. */
const visitPage = (address: string | null) => (/^visit\.html(\?[^#]*)?$/.test(address ?? '') ? address : null)

export const page = {
  /** The signed-in person's profile; null until it was read. */
  ME: null as Partial<Profile> | null,
  /** The territory whose documents are listed. */
  TERR: null as { id: string; name: string } | null,
  /** Another rep covers the territory: this login can't see its documents. */
  IS_OTHERS: false,
  /** The documents of the territory, for the list: the newest 1000 at most. */
  ROWS: [] as ListRow[],
  /**
   * The number that was last looked up because no document of `ROWS` has it, and the older document with this number, if there is one. `unread`: why it
   * could not be looked up.
   */
  OLDER: { number: '', docs: [] as ListRow[], unread: '' },
  /** Why the list could not be read again; `ROWS` are then those of the last time. */
  UNREAD: '',
  /** The distributor's name and settings, among them the letterhead. */
  DIST: {} as Distributor,

  /** The document on screen; nothing while the list shows. */
  SHOWING: null as (Doc & PaidWith) | null,
  /** Why the document that was asked for last could not be read; empty if it was read, or is gone. */
  DOC_UNREAD: '',
  /** The lines of the document on screen. */
  LINES: [] as Line[],
  /** The answer that the document came with: it also has the call's other documents, the store and what is missing on the van. */
  PAPER: null as PaperView | null,
  /** The weeks, months and years that somebody has opened in the list of documents, such as `m2026-09`. */
  OPEN: new Set<string>(),

  /** The document that the address named when the page was loaded, and the id of its call once that is known. */
  ARRIVED_I: rnParam('i'),
  ARRIVED_VISIT_ID: undefined as string | null | undefined,
  /** If the rep came from a call on the Visits page: its address. The button Back leads there. */
  ARRIVED_VISIT: visitPage(rnParam('v')),
  /**
   * Whether the rep has gone to the list since the page was loaded. Until then, the document `ARRIVED_I` leads back to the page where its call was
   * opened.
   */
  ORIGIN_SPENT: false,
}

/** Whether there may be documents that are too old for the list. */
export const isListFull = (): boolean => page.ROWS.length >= 1000

/** Whether the document on screen is of a throw-away account. */
export const isWriteoff = (): boolean => page.PAPER?.store?.internal_kind === 'writeoff'

/** Whether this login may change the purchase order number of a document that is signed and handed over. The distributor may leave that to admins. */
export const mayChangeClosedPo = (): boolean => page.DIST.rep_po_after_close !== false || rnIsAdmin(page.ME?.role)

/** Shows the list, or one document. */
export const { show } = views<'list' | 'doc'>()

/**
 * What may change. `list`: the rows of the list. `older`: the document in `OLDER`. `doc`: another document shows, or the same one has changed. `paper`:
 * only what is printed on it.
 */
export const { changed, whenChanged } = changes<'list' | 'older' | 'doc' | 'paper'>()

/** The week that a document is booked in. */
export const wkOf = ({ week_ending, doc_date }: Pick<ListRow, 'week_ending' | 'doc_date'>): string =>
  week_ending ?? rnPayWeek(doc_date)
