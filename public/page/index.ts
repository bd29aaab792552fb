export { askChoice, type Choice } from './ask.ts'
export { trackDrag, uncoveredWindow, type Point } from './drag.ts'
export { changes } from './changes.ts'
export { client } from './client.ts'
export {
  mayUseRepPage,
  sentToStorePage,
  isOfStore,
  isOthersTerritory,
  sayNotYours,
  readStores,
  readCoverage,
  readTerritories,
  readWarehouse,
  scopeWords,
  settleScope,
  settleTerritory,
  whyAsked,
  yourLogin,
} from './come-in.ts'
export {
  boxName,
  boxOf,
  checkRows,
  enterPresses,
  isUnread,
  onDateChosen,
  tell,
  tellSum,
  typedIn,
  whyNoNumber,
  whyUnreadIn,
  withButtonOff,
  withControlsOff,
  withDialogLocked,
  withDialogOff,
  withViewLocked,
  type Tone,
} from './controls.ts'
export {
  DELIVERY,
  isPoUnsure,
  manyMachinesWarning,
  missingMark,
  printDocument,
  signedBy,
  signedMark,
  writePo,
} from './documents.ts'
export { acceptFiles, foldersOf } from './drop.ts'
export { clipFarRows } from './far-rows.ts'
export { isFocusLost, refocus, rememberFocus } from './focus.ts'
export { foldHead, wireFolds } from './folds.ts'
export {
  changedNames,
  fill,
  filledWith,
  fillTogether,
  forgetTyped,
  labelOf,
  noteSaved,
  noteUnanswered,
  onSubmit,
  readForm,
  saveForm,
  ticksOf,
  typeAgain,
  unsavedBoxes,
  type UnsavedBox,
} from './forms.ts'
export { wireGridKeys } from './grid.ts'
export { handOver } from './handover.ts'
export { guardUnsavedWork } from './leave.ts'
export { readLetterhead, type Distributor } from './letterhead.ts'
export { askKept, askKeptOn, payFromWaiting, takenBeforeWords, type TakenPayment } from './kept.ts'
export { linkAway } from './links.ts'
export { linesNoted } from './load-tickets.ts'
export { moreMenu } from './more.ts'
export { changePassword, ownPasswordProblem } from './own-login.ts'
export { padding } from './padding.ts'
export { afterPress } from './press.ts'
export { wirePrint } from './print.ts'
export { early, newest, type NewestRead } from './reading.ts'
export { allowOk, askRemoval, onlyCancel, type Removal } from './remove.ts'
export { passOverButtons } from './row-buttons.ts'
export { longList } from './rows.ts'
export { mayFill, readAgainLater, unlockForm } from './settings-form.ts'
export { mayOverpay, maySignUnpriced, signatureKeptWords, signBox, type SignBox } from './sign.ts'
export { noAccess, reloadWithSignal, startLater, startPage } from './start.ts'
export { readStockOrders, type StockOrder } from './stock-orders.ts'
export { turnDown } from './turn-down.ts'
export { drawAround, drawRows } from './typed-rows.ts'
export { planAhead } from './plan-ahead.ts'
export { unanswered } from './unanswered.ts'
export { backWords, keepUnsaved } from './unsaved.ts'
export { views, waitBriefly } from './views.ts'
export { addRemark, weekBox } from './week-box.ts'
export { wireArrows, wireWheel } from './wheel.ts'
export { whoMay } from './who.ts'
export { confirmChange, deleteRefusal, insertRefusal, refusal } from './write-outcome.ts'
