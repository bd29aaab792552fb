import { start } from './start.ts'

export { showAboveAll } from './above.ts'
export { afterPaint } from './after-paint.ts'
export { assign } from './assign.ts'
export { rnBackLayer, rnBackLayerDone, rnBackLayerLeft, rnBackLayerOpened } from './back.ts'
export { selectText } from './boxes.ts'
export { rnMakeCollapsible } from './cards.ts'
export { hideDialog, isCovered, layerOf, showDialog } from './dialog.ts'
export { rnAsk, rnConfirm, rnSay } from './dialogs.ts'
export { grouped } from './grouped.ts'
export { isApple } from './heads.ts'
export { $, addStyle, draw, element, html, redraw, type Markup } from './html.ts'
export { undoBack } from './history.ts'
export { idFor } from './ids.ts'
export { scrollAround, scrollersOf } from './in-sight.ts'
export { rnBarFinish, rnBarFly as rnBarDone, rnBarStart, rnLoading, whenIdle } from './load-bar.ts'
export {
  RN_DEFAULT_PRESET,
  RN_PRESETS,
  rnApplyTheme,
  rnReadTheme,
  rnSaveTheme,
  rnThemeCode,
  rnThemeFromCode,
  type Theme,
} from './look.ts'
export { cellValue, isNumeric, sorted } from './order.ts'
export { afterPrint } from './print.ts'
export { rnCollapseReset, rnScreenOpen, rnScreenShutAll, rnScreenWanted, rnShutSet } from './screens.ts'
export { markSorted } from './sort.ts'
export { device, parsed, tab } from './storage.ts'
export { noteButtonSwap } from './twice.ts'
export { capital, counted, everyWeeks, firstFew, withAnd } from './words.ts'

// Only on a page: the tests in `tests/rules/` import this file without one.
if (typeof document !== 'undefined') start()
