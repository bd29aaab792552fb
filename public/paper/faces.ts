// One sheet, six faces. What they differ in beyond words stands with the block that it concerns.
import type { PaperDocument, PaperOptions } from './document.ts'

export interface Face {
  name: 'invoice' | 'slip' | 'credit' | 'order' | 'agreement' | 'return'
  title: string
  isPriced: boolean
  /** Credits are kept negative, so that every sum nets, and print positive. */
  sign: 1 | -1
}

const byKind: Record<string, Pick<Face, 'name' | 'title'>> = {
  agreement: { name: 'agreement', title: 'EQUIPMENT LOAN AGREEMENT' },
  return: { name: 'return', title: 'EQUIPMENT RETURN RECEIPT' },
  oem: { name: 'slip', title: 'DELIVERY SLIP' },
  credit: { name: 'credit', title: 'CREDIT MEMO' },
}

export function faceOf({ kind }: PaperDocument, { order, priceless }: PaperOptions): Face {
  const { name, title } = order
    ? { name: 'order' as const, title: order.heading }
    : (byKind[kind ?? ''] ?? { name: 'invoice', title: 'INVOICE' })
  // The manufacturer bills what is on a slip.
  return { name, title, isPriced: !priceless && name !== 'slip' && name !== 'order', sign: name === 'credit' ? -1 : 1 }
}

export const isEquipment = ({ name }: Face): boolean => name === 'agreement' || name === 'return'
