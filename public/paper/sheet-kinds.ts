// The kinds of documents that a sheet can show, with their titles. How else they differ is in the files that draw the parts of a sheet.
import type { PaperDocument, PaperOptions } from './document.ts'

export interface SheetKind {
  name: 'invoice' | 'slip' | 'credit' | 'order' | 'agreement' | 'return'
  title: string
  /** Whether prices are printed. */
  isPriced: boolean
  /** Credit memos are stored with negative amounts, so that totals come out right, and printed with positive ones. */
  sign: 1 | -1
}

/** The name and title of a sheet, by the `kind` of its document. Documents of any other `kind` are invoices. */
const byKind: Record<string, Pick<SheetKind, 'name' | 'title'>> = {
  agreement: { name: 'agreement', title: 'EQUIPMENT LOAN AGREEMENT' },
  return: { name: 'return', title: 'EQUIPMENT RETURN RECEIPT' },
  oem: { name: 'slip', title: 'DELIVERY SLIP' },
  credit: { name: 'credit', title: 'CREDIT MEMO' },
}

export function sheetKindOf({ kind }: PaperDocument, { order, priceless }: PaperOptions): SheetKind {
  const { name, title } = order
    ? { name: 'order' as const, title: order.heading }
    : (byKind[kind ?? ''] ?? { name: 'invoice', title: 'INVOICE' })
  // A slip has no prices, because the manufacturer bills its goods.
  return { name, title, isPriced: !priceless && name !== 'slip' && name !== 'order', sign: name === 'credit' ? -1 : 1 }
}

export const isEquipment = ({ name }: SheetKind): boolean => name === 'agreement' || name === 'return'
