import { setUpKeypad } from './keypad/keypad.ts'
import { setUpUndo } from './nav/undo.ts'

export {
  rnParam,
  rnPushView,
  rnReturnHere,
  rnReturnTo,
  rnReturnUrl,
  rnTakeArrivalMessage,
  rnViewUrl,
  takeLinkedWeek,
} from './nav/address.ts'
export {
  RN_CANON,
  RN_CANON_LOOSE,
  RN_CANON_ROWS,
  exactPart,
  normPart,
  partKey,
  partLayers,
  resolvePart,
  rnCanonOfDevice,
  rnCanonRow,
  rnKeyOf,
  rnLoadCanon,
  rnRenewCanon,
} from './parts/canon.ts'
export { rnCaseChips, roundToCase } from './parts/cases.ts'
export { leadsOn, onChosen } from './chosen.ts'
export {
  FREQ_STEPS,
  RN_DAYS,
  RN_WEEK_END_ERROR,
  rnAddDays,
  rnBookedWeek,
  rnCheckinWeek,
  rnDayAfter,
  rnIsoOf,
  rnIsRealDate,
  rnIsWeekEnd,
  rnLastWeekEnd,
  rnLoadWeekEnd,
  rnMidday,
  rnNextWeekEnd,
  rnLateDays,
  rnPayWeek,
  rnSetWeekEnd,
  rnSnapWeekEnd,
  rnToday,
  rnWeekEndName,
  rnWeekEndsOn,
} from './dates/dates.ts'
export { followFirstDay } from './dates/last-day.ts'
export {
  RN_INTERNAL,
  isHanded,
  isInked,
  RN_UNSIGNED,
  rnCompleted,
  rnDocName,
  rnDocTitle,
  rnInternalLabel,
  rnInternalName,
  rnInternalRead,
  rnKindLabel,
  rnKindWord,
  rnVoid,
} from './documents/documents.ts'
export { RN_VISIT_MAIL_DEFAULT, RN_VISIT_MAIL_FIELDS, rnFillMail } from './mail/eml.ts'
export { rnEyes } from './login/eyes.ts'
export {
  fractionOf,
  money,
  noSignal,
  numberIn,
  percentOf,
  sum,
  tidy,
  toCents,
  toThousandth,
  totOf,
  usDate,
  usDay,
  usDayAt,
  weekDay,
  withCommas,
} from './figures.ts'
export { rnProfile, rnSessionGuard, rnSignIn, rnSignOut, type Profile } from './login/guard.ts'
export { RN_RECOVERY_LINK, rnLeaveResetLink, rnResetPassword } from './login/reset-link.ts'
export { rnKeepInView } from './keypad/keep-in-view.ts'
export { rnKeypad } from './keypad/keypad.ts'
export {
  askDiscard,
  askPasswordNoted,
  hasUnsavedInput,
  markClean,
  mayDiscard,
  mayHidePassword,
  mayLeave,
} from './dialogs/leaving.ts'
export {
  callAdmin,
  isOtherPassword,
  issuedPasswordProblem,
  pwCopyHtml,
  suggestPw,
  wireCopy,
  type AdminAnswer,
  type AdminRequest,
  type GrantableRole,
} from './login/logins.ts'
export { rnMailDesk, rnMailDialog } from './mail/mail.ts'
export { byKit, containsOf, kitChanges, parseContains, type Component, type KitRow } from './parts/kits.ts'
export { closeModal, openModal } from './dialogs/modal.ts'
export { contains, listedName, norm, ownName } from './names.ts'
export { rnMyTerritories, rnNav, rnPickTerritory, rnScopeControl, type Reason, type Territory } from './nav/nav.ts'
export { noticeOutcome, rnNoticeDialog, type Notice } from './dialogs/notice.ts'
export { openDialog, timeLimit } from './dialogs/overlay.ts'
export { priceTable, readPrices, slipValue, type Price, type Prices, type SlipValue } from './documents/oem.ts'
export { filedWithin, inWeeks, isFiledBy, type Weeks } from './dates/filed.ts'
export { readPayoutLines, type SheetPayout } from './documents/payouts.ts'
export { isInPot, potCollected } from './documents/pot.ts'
export { rnSignPad } from './documents/pad.ts'
export {
  PAY_WAYS,
  paymentWords,
  payOptions,
  rnPayMethodOf,
  shopChoices,
  spokenWay,
  type PayMethod,
  type PayWay,
} from './documents/pay-ways.ts'
export { rnRecordPayment, rnRoaDialog, rnNotePayment, rnUnansweredPayment } from './documents/payment.ts'
export {
  periodOf,
  RN_SHEETS,
  RN_SHEETS_ERROR,
  rnLoadPeriods,
  rnPeriodFor,
  rnPeriodLabel,
  rnPeriodStep,
  sheetsToTurnInAgain,
  type CheckinPeriod,
  type SheetPeriod,
} from './dates/periods.ts'
export { daysFrom, rnManagerGroups, rnNoticeCovers, rnRepeatWords, type ManagerGroup } from './dates/repeats.ts'
export { rnCanWork, rnConfigured, rnIsAdmin, rnLevel, rnPot, rnRepsTerritory, rnRoleLabel } from './login/roles.ts'
export { rnSignerChips } from './documents/signer-chips.ts'
export { RN_REQ_WORDS, rnEditSpecialOrder, rnRaiseSpecialOrder } from './documents/special-orders.ts'
export { rnOfferUndo, rnUndoPending, rnUndoTake } from './nav/undo.ts'
export { rnVisitDateCheck, type VisitDateVerdict } from './dates/visit-date.ts'
export { addressesIn, mailText, noWarehouseMail, orderInText, type OrderPage } from './mail/warehouse.ts'
export { crc32 } from './workbook/archive.ts'
export { custKey, holderOf, isSameCustomer, mayBeSameCustomer } from './workbook/customer.ts'
export { download } from './workbook/download.ts'
export { figureIn, isBroken, textIn, unreadWords, withoutUnit, writtenIn, type Unit } from './workbook/figure.ts'
export { isPayoutAccount, isRemark, isTotal, lostZeros, wholeZip } from './workbook/named.ts'
export { toClipboard, type ClipboardCell } from './workbook/paste.ts'
export {
  hasLostDigits,
  loadXlsx,
  openWorkbook,
  rnNotASheet,
  rowsOf,
  saveWorkbook,
  sheetNameOf,
  textsOf,
  withCellTexts,
  type Cell,
  type NewSheet,
} from './workbook/workbook.ts'

// Some tests import this file outside of a browser, where there is no page to set up.
if (typeof document !== 'undefined') {
  setUpKeypad()
  setUpUndo()
}
