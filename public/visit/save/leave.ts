// A rep who leaves a call's sheet with unsaved work is asked first, whichever way they leave.
import { callDraftKey } from '../../data/index.ts'
import { askChoice, guardUnsavedWork, linkAway } from '../../page/index.ts'
import { rnBackLayerLeft, $, counted, device, html } from '../../theme/index.ts'
import { draftFlush, draftKeep, sheetDirty } from '../draft.ts'
import { backToPick } from '../list/list.ts'
import { page } from '../state.ts'
import { asking, isShowing } from '../views.ts'
import { persist } from './persist.ts'

/** Answers whether the rep leaves the sheet. `toPick`: the rep goes to the Visits list, which is read again after the save. */
async function leaveSheet(toPick: boolean): Promise<boolean> {
  if (!sheetDirty()) return true
  draftFlush()
  // Whether the device has kept the typed work as a draft.
  const isKept = device.isStored(callDraftKey(page.ACCOUNT!.id))
  // How many lines are counted or ordered.
  const n = page.LINES.filter(line => line.counted !== null || line.ordered !== null).length
  // What the question says if the device has kept the draft (`kept`), and if it had no room (`full`).
  const kept = html`<b>Leave without saving</b> keeps what you typed on this device only -- it is offered back when you open
    ${page.ACCOUNT?.name} again, and nothing is on the server until you save.`
  const full = html`This device is out of storage and could not keep what you typed. If you <b>leave without saving</b>, it is gone.`
  const answer = await askChoice(
    'This visit has changes that are not saved',
    html`${
      n > 0 && `${counted(n, 'line')} ${n === 1 ? 'is' : 'are'} counted or ordered on the sheet. `
    }<b>Save</b> writes the visit and carries on.
    ${isKept ? kept : full}`,
    [
      { answer: 'save', words: 'Save and carry on', cls: 'go' },
      { answer: 'leave', words: 'Leave without saving', ...(!isKept && { cls: 'danger' }) },
    ],
    isKept ? 'Go back' : 'Stay here',
  )
  // The dialog has added an entry to the browser's history, which has to be gone before the page goes to another view or address.
  await rnBackLayerLeft()
  if (answer === 'save')
    return !!(await persist('open', isShowing('sum') ? 'sumMsg' : 'sheetMsg', { noReload: !toPick }))
  if (answer !== 'leave') return false
  draftKeep()
  return true
}

/**
 * Asks about unsaved work, and answers whether the rep leaves the sheet. False also when the rep has gone to another view while the question stood.
 */
async function mayGo(toPick = false): Promise<boolean> {
  const isWanted = asking()
  return (await leaveSheet(toPick)) && isWanted()
}

/** Goes to the Visits list, after the question about unsaved work. */
export async function toList(): Promise<void> {
  if (await mayGo(true)) backToPick()
}

export function wireLeave(): void {
  document.addEventListener(
    'click',
    event => {
      if (!linkAway(event)?.matches('.toPick')) return
      event.preventDefault()
      event.stopPropagation()
      void toList()
    },
    true,
  )
  guardUnsavedWork({ isDirty: sheetDirty, ask: mayGo })
  $('v-sheet').addEventListener('submit', event => event.preventDefault())
}
