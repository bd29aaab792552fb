// The incentive pot of an account: what its documents collect for the account's people.
import { totOf } from '../figures.ts'
import { rnVoid, type DocumentState } from './documents.ts'

/** Whether a document adds to its account's incentive pot: it does once it is issued or ordered, unless it is void. */
export const isInPot = (doc: DocumentState): boolean =>
  !rnVoid(doc) && ['issued', 'ordered', 'signed'].includes(doc.status ?? '')

interface PotDocument {
  kind: string
  /** The incentive that the document billed. */
  inc: number
  /** Whether the document's incentive was paid out before this system was in use. */
  outside: boolean
}

/**
 * Adds up the incentives of an account's documents: those of OEM slips (`oem`) and of all others (`spiff`). What was paid out before this system was
 * in use is apart (`outside`, of `outsideN` documents).
 */
export function potCollected(docs: PotDocument[]) {
  const countedDocs = docs.filter(({ outside }) => !outside)
  const paidOutside = docs.filter(({ outside }) => outside)
  return {
    spiff: totOf(
      countedDocs.filter(({ kind }) => kind !== 'oem'),
      'inc',
    ),
    oem: totOf(
      countedDocs.filter(({ kind }) => kind === 'oem'),
      'inc',
    ),
    /** How many documents are added up: all but those whose incentive was paid out before this system was in use. */
    docs: countedDocs.length,
    outside: totOf(paidOutside, 'inc'),
    outsideN: paidOutside.length,
  }
}
