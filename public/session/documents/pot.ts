// What an account's documents collect for its people.
import { totOf } from '../figures.ts'
import { rnVoid, type DocumentState } from './documents.ts'

/** From the day it is issued, a document counts. */
export const isInPot = (doc: DocumentState): boolean =>
  !rnVoid(doc) && ['issued', 'ordered', 'signed'].includes(doc.status ?? '')

interface PotDocument {
  kind: string
  inc: number
  /** Its share was paid out before this system. */
  outside: boolean
}

export function potCollected(docs: PotDocument[]) {
  const counting = docs.filter(({ outside }) => !outside)
  const paidOutside = docs.filter(({ outside }) => outside)
  return {
    spiff: totOf(
      counting.filter(({ kind }) => kind !== 'oem'),
      'inc',
    ),
    oem: totOf(
      counting.filter(({ kind }) => kind === 'oem'),
      'inc',
    ),
    docs: counting.length,
    outside: totOf(paidOutside, 'inc'),
    outsideN: paidOutside.length,
  }
}
