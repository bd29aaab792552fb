// Draws a document that is held on this device as the paper that it will be. It has no number until it is sent.
import type { HeldDocument } from '../../data/index.ts'
import { readLetterhead, type Distributor } from '../../page/index.ts'
import { rnPaperHtml, type Letterhead } from '../../paper/index.ts'
import { ownName, rnKindLabel, sum } from '../../session/index.ts'
import type { Markup } from '../../theme/index.ts'
import { page } from '../state.ts'

/** Reads the letterhead. If neither the server nor the device has it, it is empty, and the paper says in its place that it is missing. */
export const distReads = async (): Promise<Distributor> => (await readLetterhead(page.ME?.distributor_id ?? '')).dist

/** For instance "OEM slip", or "Invoice · equipment" for written-off machines. */
export const heldLabel = ({ kind, product_kind }: HeldDocument['head']): string =>
  product_kind && product_kind !== 'product' ? `Invoice · ${product_kind}` : rnKindLabel(kind)

/** Rounds to cents as the database does: half a cent goes up, also below zero. */
const roundCents = (amount: number) => Math.floor(Number((amount * 100).toFixed(6)) + 0.5) / 100

/** What a line costs with the incentive; null if it has no price. */
const amountOf = ({ qty, unit_price, unit_incentive }: HeldDocument['lines'][number]): number | null =>
  unit_price === null || unit_price === undefined
    ? null
    : roundCents(Number(qty) * (Number(unit_price) + Number(unit_incentive ?? 0)))

/** What a document costs, in dollars, with the incentives. */
export const heldTotal = ({ lines }: HeldDocument): number => sum(lines.map(amountOf))

/** Draws a held document with the distributor's letterhead. */
export function heldPaperOf({ head, lines, ink, submit }: HeldDocument, letterhead: Letterhead): Markup {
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
      delivered_by_name: submit && page.ME && ownName(page.ME),
      doc_date: submit?.doc_date ?? head.doc_date,
    },
    lines.map(line => ({ ...line, amount: amountOf(line) })),
    letterhead,
  )
}
