// What documents are called, and whether one is void, signed or handed over. Also a territory's internal accounts, such as its throw-away account.

import { rnFetchAll, type Client } from '../../data/index.ts'

/** The fields that tell how far a document has come. */
export interface DocumentState {
  status?: string | null
  voided_at?: string | null
  signed_at?: string | null
  signed_on_paper?: boolean | null
  delivered_at?: string | null
  /** The drawn signature. Lists don't have it, because the image is large. */
  signature?: string | null
}

/** The kind of a document, or of a territory's internal account, such as its throw-away account. */
type Kind = string | null | undefined

/** A document's kind, for a heading or the start of a row. */
export const rnKindLabel = (kind: Kind): string =>
  kind === 'oem' ? 'OEM slip' : kind === 'credit' ? 'Credit memo' : 'Invoice'

/** A document's kind, in the middle of a sentence. */
export const rnKindWord = (kind: Kind): string =>
  kind === 'oem' ? 'OEM slip' : kind === 'credit' ? 'credit memo' : 'invoice'

/** What a document's name is made of. */
interface Numbered {
  kind?: Kind
  document_no?: string | null
}

/** What a document is called at the start of a sentence: “Invoice VOD-000012”. `rnDocName` is for the middle of one: “invoice VOD-000012”. */
export const rnDocTitle = ({ kind, document_no }: Numbered): string =>
  [rnKindLabel(kind), document_no].filter(Boolean).join(' ')
export const rnDocName = ({ kind, document_no }: Numbered): string =>
  [rnKindWord(kind), document_no].filter(Boolean).join(' ')

export const rnVoid = (doc: DocumentState | null | undefined): boolean =>
  !!doc && (doc.status === 'void' || !!doc.voided_at)

/** The statuses of paper that waits for its signature. */
export const RN_UNSIGNED = ['draft', 'ordered', 'issued']

/** Whether a document is signed, on the screen or on its printed copy. */
export const isInked = (doc: DocumentState): boolean => !!(doc.signature || doc.signed_at || doc.signed_on_paper)

/** Whether a document is signed or handed over, so that its lines no longer change. */
export const isHanded = (doc: DocumentState): boolean => isInked(doc) || !!doc.delivered_at

/** Whether a document is signed and handed over, and not void. */
export const rnCompleted = (doc: DocumentState | null | undefined): boolean =>
  !!doc && isInked(doc) && !!doc.delivered_at && !rnVoid(doc)

/** The kinds of internal accounts that a territory may have, such as a throw-away account. Kinds that only older accounts have are left out. */
export const RN_INTERNAL: Record<string, string> = { writeoff: 'Throw-away' }

/** Reads the internal accounts of all territories, such as their throw-away accounts. Each territory has only a few. */
export const rnInternalRead = (client: Client) =>
  rnFetchAll(
    () => client.from('rn_account_settings').select('account_id, internal_kind').not('internal_kind', 'is', null),
    'account_id',
  )

/** The labels for all kinds of internal accounts, such as the throw-away account, also for kinds that only older accounts have. */
const internalLabels: Record<string, string> = { ...RN_INTERNAL, equipment: 'Equipment', promo: 'Promo' }

/** What a territory's internal account is called by its kind, such as “Throw-away”. Empty for a store. */
export const rnInternalLabel = (kind: Kind): string =>
  kind && Object.hasOwn(internalLabels, kind) ? internalLabels[kind]! : ''
/** The name for a territory's internal account: “North Throw-away”. */
export const rnInternalName = (territoryName: string, kind: string): string => `${territoryName} ${RN_INTERNAL[kind]}`
