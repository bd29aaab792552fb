// What the Invoices page knows: a territory's documents, and the one that shows.
import type { PaperView, Row } from '../data/index.ts'
import { changes, views, type Distributor } from '../page/index.ts'
import type { PaidWith } from '../paper/index.ts'
import { rnParam, rnPayWeek, type Profile } from '../session/index.ts'

export type Doc = Row<'rn_invoices'>
export type Line = Row<'rn_invoice_lines'>

/** What the list draws. The ink stays behind: it is heavy, and nothing here shows it. */
export const LIST_COLUMNS = `id, document_no, kind, status, doc_date, created_at, week_ending, territory_id, account_id, account_name,
  invoice_total, line_count, unpriced_lines, visit_id, signed_at, signed_on_paper, delivered_at`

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

/** The address of a call to go back into; no other page is one. */
const visitPage = (address: string | null) => (/^visit\.html(\?[^#]*)?$/.test(address ?? '') ? address : null)

export const page = {
  ME: null as Partial<Profile> | null,
  TERR: null as { id: string; name: string } | null,
  /** Somebody else covers it: its documents are not to be seen. */
  IS_OTHERS: false,
  ROWS: [] as ListRow[],
  /** Why these rows could not be read anew; they are those of the last time. */
  UNREAD: '',
  /** The letterhead, and the distributor's rules beside it. */
  DIST: {} as Distributor,

  /** The document on screen; nothing while the list shows. */
  SHOWING: null as (Doc & PaidWith) | null,
  LINES: [] as Line[],
  /** All that was read with it, as it was read. */
  PAPER: null as PaperView | null,
  /** The list's groups that somebody has opened. */
  OPEN: new Set<string>(),

  /** The document that the address named as the page was loaded, and its call once it is known. */
  ARRIVED_I: rnParam('i'),
  ARRIVED_VISIT_ID: undefined as string | null | undefined,
  ARRIVED_VISIT: visitPage(rnParam('v')),
  /** The way back to where the call began belongs to that document, and is spent once the list was shown. */
  ORIGIN_SPENT: false,
}

/** Whether the document on screen is of the account on which the territory writes goods off. */
export const isWriteoff = (): boolean => page.PAPER?.store?.internal_kind === 'writeoff'

/** The list or one document. */
export const { show } = views<'list' | 'doc'>()

/** `list`: its rows; `doc`: another document shows, or the same one as it now is; `paper`: only what its paper reads. */
export const { changed, whenChanged } = changes<'list' | 'doc' | 'paper'>()

/** The week that a document is booked in. */
export const wkOf = ({ week_ending, doc_date }: Pick<ListRow, 'week_ending' | 'doc_date'>): string =>
  week_ending ?? rnPayWeek(doc_date)
