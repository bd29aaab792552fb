export { askChoice, type Choice } from './ask.ts'
export { carry, openWindow, type Point } from './carry.ts'
export { changes, type Changes } from './changes.ts'
export { client } from './client.ts'
export {
  isForReps,
  isLedToStore,
  isOfStore,
  isOthers,
  notYours,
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
  acting,
  boxOf,
  enterPresses,
  numberIn,
  pressed,
  still,
  tell,
  tellSum,
  typedIn,
  whenDated,
  whileOff,
  working,
  type Tone,
} from './controls.ts'
export { DELIVERY, isPoOpen, missing, mistypedMachines, printDocument, signedBy, writePo } from './documents.ts'
export { foldersOf, takesFiles } from './drop.ts'
export { clipFarRows } from './far-rows.ts'
export { holdFocus, isNowhere, refocus } from './focus.ts'
export { foldHead, wireFolds, type Fold } from './folds.ts'
export {
  called,
  doubt,
  fill,
  fillAsOne,
  filledWith,
  forget,
  onSubmit,
  readForm,
  saveForm,
  settle,
  ticksOf,
  unsettled,
} from './forms.ts'
export { grid } from './grid.ts'
export { handOver } from './handover.ts'
export { guard } from './leave.ts'
export { readLetterhead, type Distributor } from './letterhead.ts'
export { askKept, askKeptOn, beforeWords, paidWith, type Taken } from './kept.ts'
export { linkAway } from './links.ts'
export { moreMenu } from './more.ts'
export { changePassword, passwordProblem } from './own-login.ts'
export { padding } from './padding.ts'
export { afterPress } from './press.ts'
export { early, newest, type Load } from './reading.ts'
export { allowOk, askRemoval, onlyCancel, type Removal } from './remove.ts'
export { longList, type LongList } from './rows.ts'
export { allowSave, mayFill, whenRead } from './settings-form.ts'
export { mayGoFree, signBox, type SignBox } from './sign.ts'
export { noAccess, startLater, startPage, type Beginning } from './start.ts'
export { readStockOrders, type StockOrder } from './stock-orders.ts'
export { turnDown, type TurnDown } from './turn-down.ts'
export { drawAround, drawRows } from './typed-rows.ts'
export { planAhead } from './plan-ahead.ts'
export { unheard, whyNot } from './unheard.ts'
export { inTime, views, type Views } from './views.ts'
export { addRemark, weekBox } from './week-box.ts'
export { wheelCounts } from './wheel.ts'
export { whoMay } from './who.ts'
export { creation, landed, refusal, removal, whyFailed } from './written.ts'
