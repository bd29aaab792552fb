import { setUpKeypad } from './keypad.ts'
import { setUpUndo } from './undo.ts'

export {
  rnParam,
  rnPushView,
  rnReturnHere,
  rnReturnTo,
  rnReturnUrl,
  rnTakeArrivalMessage,
  rnViewUrl,
} from './address.ts'
export {
  RN_CANON,
  RN_CANON_LOOSE,
  RN_CANON_ROWS,
  exactPart,
  normPart,
  partLayers,
  resolvePart,
  rnCanonRow,
  rnKeyOf,
  rnLoadCanon,
  type CanonRow,
  type PartLayers,
} from './canon.ts'
export { rnCaseChips, roundToCase } from './cases.ts'
export {
  FREQ_STEPS,
  RN_DAYS,
  RN_WEEK_END,
  RN_WEEK_END_ERROR,
  rnAddDays,
  rnCheckinWeek,
  rnDayAfter,
  rnIsoOf,
  rnIsRealDate,
  rnIsWeekEnd,
  rnLastWeekEnd,
  rnLoadWeekEnd,
  rnMidday,
  rnNextWeekEnd,
  rnPayWeek,
  rnSetWeekEnd,
  rnSnapWeekEnd,
  rnToday,
  rnWeekEndName,
  rnWeekEndsOn,
} from './dates.ts'
export {
  RN_INTERNAL,
  rnCompleted,
  rnDocName,
  rnDocTitle,
  rnInternalLabel,
  rnInternalName,
  rnKindLabel,
  rnKindWord,
  rnVoid,
} from './documents.ts'
export { RN_VISIT_MAIL_DEFAULT, RN_VISIT_MAIL_FIELDS, rnEml, rnFillMail, type MailDraft } from './eml.ts'
export { rnEyes } from './eyes.ts'
export { exactly, tidy, toCents, usDay, weekDay } from './figures.ts'
export {
  RN_RECOVERY_LINK,
  rnProfile,
  rnSessionGuard,
  rnSessionSwapped,
  rnSignIn,
  rnSignOut,
  type Guard,
  type Profile,
} from './guard.ts'
export { rnKeepInView } from './keep-in-view.ts'
export { rnKeypad } from './keypad.ts'
export { isNoted, isTyped, markClean, mayCancel, mayDiscard } from './leaving.ts'
export {
  callAdmin,
  isOther,
  passwordProblem,
  pwCopyHtml,
  suggestPw,
  wireCopy,
  type AdminAnswer,
  type AdminRequest,
  type GrantableRole,
} from './logins.ts'
export { rnMailDesk, rnMailDialog, type MailOptions } from './mail.ts'
export { byKit, containsOf, kitChanges, parseContains, type Component, type KitRow } from './kits.ts'
export { closeModal, openModal } from './modal.ts'
export { norm } from './names.ts'
export { rnMyTerritories, rnNav, rnPickTerritory, rnScopeControl, type Territory } from './nav.ts'
export { noticeOutcome, rnNoticeDialog, type Notice, type NoticeOptions, type NoticeResult } from './notice.ts'
export { openDialog } from './overlay.ts'
export { rnSignPad, type SignPad } from './pad.ts'
export {
  rnRecordPayment,
  rnRoaDialog,
  rnUnansweredPayment,
  type PaymentOptions,
  type PaymentResult,
} from './payment.ts'
export {
  RN_PERIODS_BEGAN,
  RN_SHEETS,
  RN_SHEETS_ERROR,
  rnLoadPeriods,
  rnPeriodFor,
  rnPeriodLabel,
  rnPeriodStep,
  type CheckinPeriod,
} from './periods.ts'
export {
  daysFrom,
  RN_REPEAT_WORDS,
  rnManagerGroups,
  rnNoticeCovers,
  rnRepeatWords,
  type ManagerGroup,
} from './repeats.ts'
export {
  RN_ROLE_LABEL,
  rnCanWork,
  rnConfigured,
  rnIsAdmin,
  rnLevel,
  rnPot,
  rnRepsTerritory,
  rnRoleLabel,
} from './roles.ts'
export { rnShortPick, type ShortPick } from './short-pick.ts'
export { rnSignerChips } from './signer-chips.ts'
export {
  RN_REQ_WORDS,
  rnEditSpecialOrder,
  rnRaiseSpecialOrder,
  type Adjusted,
  type OpenOrder,
  type Raised,
  type SpecialOrderRequest,
} from './special-orders.ts'
export { rnTabs } from './tabs.ts'
export { rnOfferUndo, rnUndoBar, rnUndoPending, rnUndoTake, type UndoOffer } from './undo.ts'
export { rnVisitDateCheck, type VisitDateVerdict } from './visit-date.ts'
export { addressesIn, mailText, noWarehouseMail, orderInText, type OrderPage } from './warehouse-mail.ts'
export {
  dressed,
  loadXlsx,
  openWorkbook,
  rnNotASheet,
  rowsOf,
  saveWorkbook,
  type Cell,
  type NewSheet,
} from './workbook.ts'

// Tests of the rules import this without a page.
if (typeof document !== 'undefined') {
  setUpKeypad()
  setUpUndo()
}
