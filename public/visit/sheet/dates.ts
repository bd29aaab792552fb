// Warns the rep when the year of the call's date, or of its week, looks wrong: the store would be missing in the calendar and the load forecast.
import { boxOf } from '../../page/index.ts'
import { rnBookedWeek, rnMidday } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'

/** Warns if the call's date and its week ending are in different years and more than ten days apart. */
export function checkVisitYears(): void {
  const [date, week] = [boxOf('visitDate').value, boxOf('weekEnding').value]
  const days =
    date && week ? Math.abs(Math.round((rnMidday(week).getTime() - rnMidday(date).getTime()) / 86_400_000)) : 0
  const isOdd = days > 10 && date.slice(0, 4) !== week.slice(0, 4)
  $('yearWarn').hidden = !isOdd
  $('yearWarn').textContent = isOdd
    ? `The call is dated ${date.slice(0, 4)} and the week ending is ${week.slice(0, 4)}, ${days} days apart. Worth checking the year — ` +
      'a visit dated in the wrong year hides the account from the calendar and the load forecast.'
    : ''
}

export function wireDates(): void {
  boxOf('visitDate').addEventListener('change', () => {
    const date = boxOf('visitDate').value
    if (date && !boxOf('weekEnding').value) boxOf('weekEnding').value = rnBookedWeek(date) ?? ''
    checkVisitYears()
  })
  boxOf('weekEnding').addEventListener('change', checkVisitYears)
}
