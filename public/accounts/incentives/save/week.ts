// Changes the week that the Incentives card shows. What is typed belongs to the week on screen, whatever date is in the box.
import { boxOf, onDateChosen, tell } from '../../../page/index.ts'
import { rnAddDays, rnIsRealDate, rnSnapWeekEnd, rnToday, rnWeekEndName, usDay } from '../../../session/index.ts'
import { $ } from '../../../theme/index.ts'
import { askUnsaved } from '../../record/leave.ts'
import { rnPaintSaves } from '../../record/save.ts'
import { accountWith } from '../../state.ts'
import { discard } from '../draft.ts'
import { load } from '../load.ts'
import { spiff } from '../state.ts'
import { saveCounts } from './save.ts'

/** Whether the week on screen may be left. While the person is asked, the date box names that week again, because a save would write there. */
async function mayLeaveWeek(shown: string): Promise<boolean> {
  boxOf('spiffWeek').value = shown
  const what = `the incentive counts for the week ending ${usDay(shown)}`
  return !spiff.DIRTY || askUnsaved(what, saveCounts, discard)
}

/** Shows the week of the date that was chosen. After an impossible date, the box names the week on screen again. */
async function openChosenWeek(): Promise<void> {
  const box = boxOf('spiffWeek')
  const account = accountWith(spiff.FOR)
  const { SHOWN_WEEK: weekOnScreen } = spiff
  const chosenDate = box.value
  if (!account || !weekOnScreen || chosenDate === weekOnScreen) return
  const isAhead = chosenDate > rnAddDays(rnToday(), 366)
  if (!rnIsRealDate(chosenDate) || chosenDate < '2000' || isAhead) {
    box.value = weekOnScreen
    if (isAhead) tell('spiffMsg', `${usDay(chosenDate)} is more than a year ahead — check the year.`)
    return
  }
  if (!(await mayLeaveWeek(weekOnScreen)) || spiff.FOR !== account.id) return
  const week = rnSnapWeekEnd(chosenDate)
  box.value = week
  await load(account)
  if (spiff.SHOWN_WEEK !== week || spiff.WEEK_FAILED) return
  if (week !== chosenDate) tell('spiffMsg', `Moved to ${week} — this distributor's week ends on ${rnWeekEndName()}.`)
  else if (spiff.RUNS.length) tell('spiffMsg', 'Showing what is saved for this week.', 'busy')
}

export function wireSaving(): void {
  onDateChosen('spiffWeek', () => void openChosenWeek())
  $('spiffSave').addEventListener('click', event => {
    // The button is in the card's head, where a press would also open or shut the card.
    event.stopPropagation()
    void saveCounts()
  })
  $('spiffSave').addEventListener('blur', () => void setTimeout(rnPaintSaves))
}
