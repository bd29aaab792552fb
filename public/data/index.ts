import { setUpDrain } from './drain.ts'
import { RN_DATA } from './ledger.ts'
import { setUpSignal } from './signal.ts'

export { rnClient } from './client.ts'
export {
  RN_BEGUN,
  rnCallLines,
  rnCallOnFile,
  rnDropCall,
  rnKeepCall,
  rnKeepDiscarded,
  rnOpenCalls,
  rnPaperCopy,
  rnWaitingMoney,
} from './calls.ts'
export { rnIsWorkedOn, rnWorkOn } from './at-work.ts'
export { callDraftKey, storesWithDraft } from './call-draft.ts'
export { rnTrueNow } from './clock.ts'
export { rnFallback, rnKeepStorage, rnKeyFor, rnReads, rnTx, rnUnkept, RN_HISTORY_DB, RN_READY_KEY } from './device.ts'
export { deviceStore } from './device-store.ts'
export {
  rnChangeHeld,
  rnOutboxDrain,
  rnOutboxDrainNext,
  rnRaiseFinished,
  rnSendInvoiceJob,
  rnSendVisitJob,
  rnSentWords,
  rnSettleHeld,
  rnWhyRefused,
  type SentDetail,
} from './drain.ts'
export { typedClashNames, typedFields, typedOf, type CallHead, type TypedField } from './head.ts'
export { rnAsksItsDay, rnAsksItsTime, rnDaysOf, rnIsInDoubt } from './held-day.ts'
export { rnClashes, type ClashingCall } from './clashes.ts'
export { rnPaperToCheck } from './paper-to-check.ts'
export { rnSoldSince, rnSoldWith } from './sold.ts'
export { rnUnansweredPaper } from './unanswered.ts'
export { rnWroteSince } from './wrote.ts'
export {
  amendRow,
  asSeen,
  changesOf,
  DELETED,
  inDoubt,
  isUnsure,
  noAnswer,
  NOT_ALLOWED,
  possibleValues,
  REMOVE_AGAIN,
  saveRows,
  sayValueNow,
  SEE_LATER,
  tellsOutcome,
  TYPE_AGAIN,
  whyNot,
  type FormRow,
  type SayValue,
} from './save-rows.ts'
export { RN_DATA, type Ledger } from './ledger.ts'
export { callLine, clashNames, figuresOf, hasFigures, missingOnShelf, type CallLine, type Figures } from './line.ts'
export {
  afterSending,
  latestOf,
  mergedIntoNewer,
  momentAfter,
  withHeldSave,
  withHeldShelf,
  withoutHeldShelf,
  type Clash,
  type KnownCall,
} from './merge.ts'
export {
  rnAwaitsInk,
  rnIsOthers,
  rnOutbox,
  type DocumentsLabel,
  type HeldDocuments,
  type HeldVisit,
  type Job,
  type OutboxSummary,
  type VisitLabel,
} from './outbox.ts'
export { batches, forIds, isLive, NO_SIGNAL, rnFetchAll, type ReadError, type ReadResult } from './paged.ts'
export type { Followed, FollowedPaper, PaperChange, Raise, Raised } from './raise.ts'
export type { DocumentsJob, HeldDocument, VisitJob } from './replay.ts'
export { rnAnswers, rnBackOnline, rnLeashedFetch, rnProbe, type OfflineDetail } from './signal.ts'
export {
  rnReadPaper,
  rnSign,
  type CallPaper,
  type PaperView,
  type ShortLine,
  type Signature,
  type Signed,
  type VanCheck,
} from './sign.ts'
export { rnKeepSigners, keptSigners, rnLoadSigners, rnSignerNames, rnSignersKey, type Signer } from './signers.ts'
export { asJson, type Client, type Insert, type Row, type Tables } from './types.ts'

// Only on a page: the tests in `tests/rules/` import this file without one.
if (typeof document !== 'undefined') {
  window.RN_DATA = RN_DATA
  setUpSignal()
  setUpDrain()
}
