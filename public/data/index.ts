export { rnClient, rnGo, rnWrapBuilder, RN_SB, type Client } from './client.ts'
export { RN_CACHEABLE, rnDb, rnFallback, rnKeyFor, rnReads, rnTx } from './device.ts'
export { RN_DATA, type Ledger } from './ledger.ts'
export { rnOutboxDrain, rnSendInvoiceJob, rnSendVisitJob, rnSentWords, type SentDetail } from './drain.ts'
export {
  rnOutbox, type DocumentsLabel, type HeldDocuments, type HeldVisit, type Job, type OutboxSummary, type Settled, type VisitLabel,
} from './outbox.ts'
export type { DocumentsJob, HeldDocument, VisitJob } from './replay.ts'
export { rnBackOnline, rnLeashedFetch, rnProbe, type OfflineDetail } from './signal.ts'
export type { Database } from './database.ts'
export type { Insert, Row } from './types.ts'
