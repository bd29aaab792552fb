// Every way off a sheet with unsaved work asks first.
import { askChoice, linkAway } from '../../page/index.ts'
import { rnBackLayerLeft, $, counted, html } from '../../theme/index.ts'
import { setLeaving, sheetDirty } from '../draft.ts'
import { backToPick } from '../list/list.ts'
import { page } from '../state.ts'
import { asking, isShowing } from '../views.ts'
import { persist } from './persist.ts'

/** Answers whether the person goes. `toPick`: to the list, which has to know of the save. */
async function leaveSheet(toPick: boolean): Promise<boolean> {
  if (!sheetDirty()) return true
  const n = page.LINES.filter(line => line.counted !== null || line.ordered !== null).length
  const answer = await askChoice(
    'This visit has changes that are not saved',
    html`${
      n > 0 && `${counted(n, 'line')} ${n === 1 ? 'is' : 'are'} counted or ordered on the sheet. `
    }<b>Save</b> writes the visit and carries on.
    <b>Leave without saving</b> keeps what you typed on this device only -- it is offered back when you open ${page.ACCOUNT?.name} again, and nothing is on
    the server until you save.`,
    [
      { answer: 'save', words: 'Save and carry on', cls: 'go' },
      { answer: 'leave', words: 'Leave without saving' },
    ],
  )
  // The dialog's own entry in the history has to be gone before anybody goes on.
  await rnBackLayerLeft()
  if (answer === 'save')
    return !!(await persist('open', isShowing('sum') ? 'sumMsg' : 'sheetMsg', { noReload: !toPick }))
  if (answer === 'leave') setLeaving(true)
  return answer === 'leave'
}

export function wireLeave(): void {
  document.addEventListener(
    'click',
    event => {
      const link = linkAway(event)
      if (!link) return
      const toPick = link.matches('.toPick')
      if (!toPick && !sheetDirty()) return
      event.preventDefault()
      event.stopPropagation()
      const isWanted = asking()
      void leaveSheet(toPick).then(goes => {
        if (!goes || !isWanted()) return
        if (toPick) backToPick()
        else location.assign(link.href)
      })
    },
    true,
  )
  $('v-sheet').addEventListener('submit', event => event.preventDefault())
}
