// The documents that a call's order makes. Each keeps its id however often the order is sent, and from whichever rows.
import { callLine, type HeldDocument, type VisitJob } from '../../data/index.ts'
import { keyOf } from '../catalogue.ts'
import { customerNo, docGroupsOf, docHeadOf, docLineOf, type PaperInputs } from '../paper/build.ts'

type Saved = Pick<VisitJob, 'head' | 'rows'>

interface Order {
  inputs: PaperInputs
  /** Parts that are asked for, and go on no paper. */
  asked: string[]
  /** For the warehouse to pull, and a driver to hand over. */
  forDelivery: boolean
}

export function papers({ inputs, asked, forDelivery }: Order): (saved: Saved) => HeldDocument[] {
  const ids = new Map<string, string>()
  const idOf = (...what: (string | undefined)[]): string => {
    const name = what.join(' ')
    const id = ids.get(name) ?? crypto.randomUUID()
    ids.set(name, id)
    return id
  }
  const left = new Set(asked.map(keyOf))
  const toWarehouse = { status: 'ordered', ordered_at: new Date().toISOString() }

  return ({ head: { id: visit_id, visit_date, week_ending = null }, rows }) => {
    const spelled = new Map(rows.map(({ id, part_no }) => [id, part_no]))
    const lines = rows
      .filter(({ ordered, part_no }) => Number(ordered) && !left.has(keyOf(part_no)))
      .map((row, i) => docLineOf(callLine(row), i, inputs))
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
          id: idOf(kind, product_kind, spelled.get(line.visit_line_id!)),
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
