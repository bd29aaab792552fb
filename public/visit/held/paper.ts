// A document that was made on this device, as the paper that it will be. It has no number until it is sent.
import type { HeldDocument } from '../../data/index.ts'
import { readLetterhead, type Distributor } from '../../page/index.ts'
import { rnPaperHtml, type Letterhead } from '../../paper/index.ts'
import { rnKindLabel } from '../../session/index.ts'
import type { Markup } from '../../theme/index.ts'
import { page } from '../state.ts'

/** An empty one where neither signal nor copy answers: the paper itself says what is missing. */
export const distReads = async (): Promise<Distributor> => (await readLetterhead(page.ME?.distributor_id ?? '')).dist

export const heldLabel = ({ kind, product_kind }: HeldDocument['head']): string =>
  product_kind && product_kind !== 'product' ? `Invoice · ${product_kind}` : rnKindLabel(kind)

export const heldTotal = ({ lines }: HeldDocument): number =>
  lines.reduce(
    (sum, { qty, unit_price, unit_incentive }) =>
      sum +
      (unit_price === null || unit_price === undefined
        ? 0
        : Number(qty) * (Number(unit_price) + Number(unit_incentive ?? 0))),
    0,
  )

/** Half a cent goes up, below nothing too, as in the database. */
const cents = (amount: number) => Math.floor(Number((amount * 100).toFixed(6)) + 0.5) / 100

export function heldPaperOf({ head, lines, ink, submit }: HeldDocument, letterhead: Letterhead): Markup {
  const priced = lines.map(line => {
    const each =
      line.unit_price === null || line.unit_price === undefined
        ? null
        : Number(line.unit_price) + Number(line.unit_incentive ?? 0)
    return { ...line, amount: each === null ? null : cents(Number(line.qty) * each) }
  })
  return rnPaperHtml(
    {
      ...head,
      salesperson: page.SALESPERSON,
      status: submit ? 'signed' : 'draft',
      document_no: null,
      signature: ink?.signature ?? null,
      signed_on_paper: !!ink?.signed_on_paper,
      signed_at: ink?.signed_at ?? null,
      received_by: ink?.received_by ?? null,
      delivered_at: submit?.delivered_at ?? null,
      doc_date: submit?.doc_date ?? head.doc_date,
    },
    priced,
    letterhead,
  )
}
