// Reads which documents a call has, and which of them bills each part.
import { rnPaperCopy, rnUnansweredPaper } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { assign } from '../../theme/index.ts'
import { keyOf, loadCanon } from '../catalogue.ts'
import { changed, page, type Billed, type Paper } from '../state.ts'

/** What was read of a call's paper. */
interface CallPaper {
  /** The call's documents that aren't void, oldest first. */
  docs: Paper[]
  /** The document that bills a part, by the id of the call's line and by the part's key (`keyOf`). */
  paperByLine: Map<string, Paper>
  /** The lines of the call's documents. */
  billed: Billed[]
  /** Why the server did not tell the documents; null when it did. */
  error: string | null
  /** Whether the documents are known. Without signal the device may know them from before. */
  isKnown: boolean
}

/** A call without documents. With an `error`, it isn't known whether there are any. */
const noPaper = (error: string | null = null): CallPaper => ({
  docs: [],
  paperByLine: new Map(),
  billed: [],
  error,
  isKnown: !error,
})

/** What the server has answered about a call's documents, as the device keeps it. */
interface PaperRead {
  /** The call's documents that aren't void, oldest first. */
  all: Paper[]
  /** The lines of the call's documents. */
  lines: (Billed & { rn_invoices: Pick<Paper, 'product_kind' | 'again'> })[]
}

/** Reads a call's documents that aren't void. They also tell whether paper that was sent earlier, and got no answer, has arrived. */
async function documentsOf(visit: string) {
  const answer = await client
    .from('rn_invoice_summary')
    .select(`id, kind, status, document_no, ordered_at, pulled_at, pulled_by, signed_at, signed_on_paper, warehouse_confirmed_at, delivered_at,
      line_count, invoice_total, incentive_total, created_at`)
    .eq('visit_id', visit)
    .neq('status', 'void')
    .order('created_at')
    .order('id')
  if (!answer.error) rnUnansweredPaper.answered(visit)
  return answer
}

/** Reads a call's documents. `visit`: the call's id; null for a new one. */
export async function readPaper(visit: string | null): Promise<CallPaper> {
  if (!visit) return noPaper()
  const [{ data, error, status }, lines] = await Promise.all([
    documentsOf(visit),
    client
      .from('rn_invoice_lines')
      .select(
        'invoice_id, visit_line_id, part_no, qty, qty_asked, rn_invoices!inner(visit_id, status, product_kind, again)',
      )
      .eq('rn_invoices.visit_id', visit)
      .neq('rn_invoices.status', 'void')
      .order('sort'),
    // `keyOf` needs the catalogue.
    loadCanon(),
  ])
  if (error) {
    const kept = status ? undefined : ((await rnPaperCopy.of(visit)) as PaperRead | undefined)
    return kept ? { ...withBilling(kept), error: error.message } : noPaper(error.message)
  }
  const all = data as Paper[]
  if (all.length && lines.error) return { ...noPaper(lines.error.message), docs: all }
  const paper: PaperRead = { all, lines: lines.data ?? [] }
  void rnPaperCopy.keep(visit, paper)
  return withBilling(paper)
}

/** Finds out which document bills each part. */
function withBilling({ all, lines }: PaperRead): CallPaper {
  const docs = all.map(doc => {
    const { product_kind, again } = lines.find(({ invoice_id }) => invoice_id === doc.id)?.rn_invoices ?? {}
    return { ...doc, product_kind, again }
  })
  const paperByLine = new Map<string, Paper>()
  // Of several documents that bill a part, the oldest counts. Lines are found by their id, too, because a part may be billed under another number.
  for (const doc of docs) {
    for (const { visit_line_id, part_no } of lines.filter(({ invoice_id }) => invoice_id === doc.id)) {
      for (const key of [visit_line_id, keyOf(part_no)]) if (key && !paperByLine.has(key)) paperByLine.set(key, doc)
    }
  }
  return { docs, paperByLine, billed: lines, error: null, isKnown: true }
}

/** Puts the call's documents onto `page`. */
export function keepPaper({ docs, paperByLine, billed, isKnown }: CallPaper): void {
  assign(page, { PAPER: docs, PAPERBY: paperByLine, BILLED: billed, PAPER_LIVE_EMPTY: isKnown && !docs.length })
}

/** The number of the latest request for the open call's documents. */
let lastRequest = 0
/** The number of the request whose answer is on `page`. Answers to earlier requests are ignored. */
let latestShown = 0

/**
 * Reads the open call's documents again, because some may have been signed or voided on another page or device. Until the answer comes, and after a
 * failure, the known ones stay. Without signal, the device may know of more: another tab has sent held documents since. Answers why it failed, or null.
 */
export async function loadPaper(): Promise<string | null> {
  const visit = page.VISIT
  const request = ++lastRequest
  const paper = await readPaper(visit?.id ?? null)
  if (page.VISIT !== visit || request < latestShown) return paper.error
  if (!paper.error || (paper.isKnown && paper.docs.length)) {
    latestShown = request
    keepPaper(paper)
  }
  await changed('paper')
  return paper.error
}
