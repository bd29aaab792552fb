// Starts what the theme does on every page. This is a deferred script that rendering waits for: the page's markup has been read and nothing has been
// painted. So the first frame already has the person's look and tabs, and the page's content is hidden until its reads are over.
import { setUpBack } from './back.ts'
import { setUpFocusGuard, setUpReturn, setUpSearchBoxes, setUpTicks, setUpYears } from './boxes.ts'
import { setUpDialogs } from './dialog.ts'
import headerCss from './header.css?inline'
import { setUpHeads } from './heads.ts'
import { addStyle, forgetBoxes } from './html.ts'
import { setUpIds } from './ids.ts'
import { setUpSight } from './in-sight.ts'
import { setUpLoadBar } from './load-bar.ts'
import { applyLook } from './look.ts'
import { setUpMotion } from './motion.ts'
import { setUpPrint } from './print.ts'
import { setUpScreens } from './screens.ts'
import { setUpSorting } from './sort.ts'
import { setUpHeader } from './tabs.ts'
import { setUpTips } from './tips.ts'
import { setUpTwice } from './twice.ts'
import { setUpWidth } from './width.ts'

/** The header's styles, the same on every page. */
export const rnWhoStyle = (): void => addStyle('rnWhoCss', headerCss)

export function start(): void {
  setUpIds()
  forgetBoxes(document)
  applyLook()
  rnWhoStyle()
  setUpLoadBar()
  try {
    setUpMotion()
  } catch (error) {
    console.warn('This page goes without motion.', error)
  }
  setUpTwice()
  setUpBack()
  setUpDialogs()
  setUpScreens()
  setUpHeader()
  setUpSorting()
  setUpTips()
  setUpWidth()
  setUpPrint()
  setUpHeads()
  setUpSearchBoxes()
  setUpFocusGuard()
  setUpReturn()
  setUpTicks()
  setUpYears()
  setUpSight()
}
