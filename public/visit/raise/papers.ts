// Makes the documents for a call's order. When the order is sent again, documents and lines keep their ids, so that none is made twice.
import { callLine, type HeldDocument, type VisitJob } from '../../data/index.ts'
import { keyOf } from '../catalogue.ts'
import { customerNo, docGroupsOf, docHeadOf, docLineOf, type PaperInputs } from '../paper/build.ts'
import { owed } from '../paper/owed.ts'
import { specialsOf } from '../requests/arrivals.ts'
import { page } from '../state.ts'

/** What is read of a saved call: its head and its lines. */
type Saved = Pick<VisitJob, 'head' | 'rows'>

/** What `paperMaker` makes documents from. */
interface PaperOptions {
  inputs: PaperInputs
  /** The documents go to the warehouse, which pulls the goods, and a driver hands them over. */
  forDelivery: boolean
}

/** Answers a function that makes the documents for a saved call. However often that function is called, the documents keep their ids. */
export function paperMaker({ inputs, forDelivery }: PaperOptions): (saved: Saved) => HeldDocument[] {
  // The ids that `idOf` has made, by the words that it was called with.
  const ids = new Map<string, string>()
  // The id of a document or a line. The same words always get the same id.
  const idOf = (...what: (string | undefined)[]): string => {
    const name = what.join(' ')
    const id = ids.get(name) ?? crypto.randomUUID()
    ids.set(name, id)
    return id
  }
  // For each ordered part that no van carries: how many units have arrived, and how many are still to come.
  const specials = specialsOf(page.LINES, forDelivery)
  // The fields that mark a document as submitted for delivery.
  const toWarehouse = { status: 'ordered', ordered_at: new Date().toISOString() }

  return ({ head: { id: visit_id, visit_date, week_ending = null }, rows }) => {
    const partNoOfLine = new Map(rows.map(({ id, part_no }) => [id, part_no]))
    // How many units of each row are billed. Nothing is taken off here for older paper that bills some of the order: the database does that.
    const due = owed(
      rows.map(({ part_no, ordered }) => ({ part: keyOf(part_no), ordered: Number(ordered) })),
      [],
      specials,
    )
    const lines = rows
      .map((row, i) => ({ ...callLine(row), ordered: due[i]!.bill }))
      .filter(({ ordered }) => ordered)
      .map((line, i) => docLineOf(line, i, inputs))
    // What all documents of the call have in common.
    const shared = docHeadOf({ id: visit_id, visit_date, week_ending }, inputs)
    return docGroupsOf(lines, inputs).map(({ kind, product_kind, lines: own }) => {
      const id = idOf(kind, product_kind)
      return {
        head: {
          ...shared,
          id,
          ...(product_kind && { product_kind }),
          kind,
          customer_no: customerNo(kind, inputs.st),
          ...(forDelivery && kind !== 'credit' && toWarehouse),
        },
        lines: own.map((line, sort) => ({
          ...line,
          id: idOf(kind, product_kind, partNoOfLine.get(line.visit_line_id!)),
          invoice_id: id,
          sort,
        })),
        ink: null,
        payment: null,
        submit: null,
      }
    })
  }
}
