// Changes the week that the Incentives card shows.
import { boxOf, onDateChosen, tell } from '../../../page/index.ts'
import { rnAddDays, rnIsRealDate, rnSnapWeekEnd, rnToday, rnWeekEndName, usDay } from '../../../session/index.ts'
import { $ } from '../../../theme/index.ts'
import { askUnsaved } from '../../record/leave.ts'
import { rnPaintSaves } from '../../record/save.ts'
import { accountWith } from '../../state.ts'
import { discard } from '../draft.ts'
import { load, noteWeek } from '../load.ts'
import { spiff } from '../state.ts'
import { saveCounts } from './save.ts'

/** Whether `week` may be left. While the person is asked, the date box names that week again, because a save would write there. */
async function mayLeaveWeek(week: string): Promise<boolean> {
  boxOf('spiffWeek').value = week
  const what = `the incentive counts for the week ending ${usDay(week)}`
  return !spiff.DIRTY || askUnsaved(what, saveCounts, discard)
}

/** Shows the week of the date that was chosen. After an impossible date, the box names the former week again. */
async function openChosenWeek(): Promise<void> {
  const box = boxOf('spiffWeek')
  const account = accountWith(spiff.FOR)
  // The week that was chosen before. It may still be on its way, and the week on screen another one.
  const { WEEK: formerWeek } = spiff
  const chosenDate = box.value
  if (!account || !formerWeek || chosenDate === formerWeek) return
  const isAhead = chosenDate > rnAddDays(rnToday(), 366)
  if (!rnIsRealDate(chosenDate) || chosenDate < '2000' || isAhead) {
    box.value = formerWeek
    if (isAhead) tell('spiffMsg', `${usDay(chosenDate)} is more than a year ahead — check the year.`)
    return
  }
  if (!(await mayLeaveWeek(formerWeek)) || spiff.FOR !== account.id) return
  const week = rnSnapWeekEnd(chosenDate)
  box.value = spiff.WEEK = week
  spiff.IS_CHOSEN = true
  noteWeek(week)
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
