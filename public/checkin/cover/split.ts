// How the sales were paid for: the part that was paid, and the part that is still owed.
import { rnVoid } from '../../session/index.ts'
import { sum, totOf } from '../figures.ts'
import type { Payment, PeriodReading } from '../period/reading.ts'
import { roasOf } from '../period/sums.ts'

/** How the sales of a period were paid. */
interface PaidAndOwed {
  /** What was paid of the documents' value, by whatever way, and what is still owed. */
  cash: number
  charge: number
  /** `cash` and `charge` together, which is the value of the documents. */
  total: number
  /** Money that stores paid on account, for no document. */
  roas: number
  /** The part of `cash` that was taken in earlier weeks. */
  before: number
  /** What was paid beyond the value of the documents. */
  beyond: number
  /** What was paid on documents that don't count on this sheet, or not yet, and why they don't. */
  elsewhere: { amount: number; docs: number; why: string[] }
}

/** Why a payment's document doesn't count on this sheet. */
const whyElsewhere = ({ docGone, docNo }: Payment, isVoid: boolean): string => {
  if (docGone) return 'deleted'
  if (docNo !== undefined) return 'of another period'
  return isVoid ? 'void' : 'not signed and submitted yet'
}

/**
 * Splits the value of the documents into what was paid (`cash`) and what is still owed (`charge`). A document that was paid in part counts in both,
 * each with its part. A credit memo has nothing to pay, and lowers `charge`.
 */
export function paidAndOwed({
  allInv,
  done,
  lines,
  pays,
  earlier,
}: Pick<PeriodReading, 'allInv' | 'done' | 'lines' | 'pays' | 'earlier'>): PaidAndOwed {
  // The ids of the documents that count on this sheet.
  const counted = new Set(done.map(({ id }) => id))
  const voidedIds = new Set(allInv.filter(rnVoid).map(({ id }) => id))
  // For each document, what was paid for it and what is still owed.
  const parts = done.map(({ id }) => {
    const worth = totOf(
      lines.filter(({ invoice_id }) => invoice_id === id),
      'amount',
    )
    const paidWith = (payments: Payment[]) =>
      totOf(
        payments.filter(({ invoice_id }) => invoice_id === id),
        'amount',
      )
    // What was paid for the document in earlier weeks.
    const before = worth < 0 ? 0 : paidWith(earlier)
    const paid = before + paidWith(pays)
    const cash = Math.min(paid, Math.max(0, worth))
    return { cash, charge: worth - cash, before: Math.min(before, cash), beyond: paid - cash }
  })
  // Payments for documents that don't count on this sheet.
  const paidElsewhere = pays.filter(({ invoice_id }) => invoice_id && !counted.has(invoice_id))
  const [cash, charge] = [totOf(parts, 'cash'), totOf(parts, 'charge')]
  return {
    cash,
    charge,
    total: sum([cash, charge]),
    roas: totOf(roasOf({ pays }), 'amount'),
    before: totOf(parts, 'before'),
    beyond: totOf(parts, 'beyond'),
    elsewhere: {
      amount: totOf(paidElsewhere, 'amount'),
      docs: new Set(paidElsewhere.map(({ invoice_id }) => invoice_id)).size,
      why: [...new Set(paidElsewhere.map(payment => whyElsewhere(payment, voidedIds.has(payment.invoice_id!))))],
    },
  }
}
