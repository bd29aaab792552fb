// Tells whoever takes a rep off a territory, or deletes the rep's login, what the rep is still owed there.
import { client } from '../../page/index.ts'
import { money, usDate } from '../../session/index.ts'
import { grouped, rnSay, withAnd } from '../../theme/index.ts'
import { page, type Person } from '../state.ts'
import { runsTerritories } from './logins.ts'
import { nameOf } from './places.ts'

/** People who have left a territory, until `sayStillOwed` has told what they are owed there. `from`: the territory's id. */
const movedAway: { id: string; name: string; from: string }[] = []

/**
 * Notes that a person has left the territory that they were on, or that their login was deleted. Then call `sayStillOwed`. People who work at a
 * store have its territory, but no expenses there.
 */
export function noteLeft(person: Person): void {
  const { id, territory_id: from } = person
  if (from && runsTerritories(person)) movedAway.push({ id, name: nameOf(person), from })
}

/** What people who have left a territory are owed there. */
interface StillOwed {
  /** The expenses of people who have left the territory, by week. */
  weeks: { week_ending: string; amount: number }[]
  /** Cash that people who have left paid out for tokens, without what is on check-in sheets that were turned in. */
  cash: number
  /** The ids of people who have left, and can't open the territory's check-in sheets any more. */
  shut: string[]
  /** Whether somebody runs the territory now. */
  is_run: boolean
}

/**
 * Tells what people who have left a territory are still owed there, because check-in sheets are not turned in: expenses, and the cash that they have
 * paid to people at stores for tokens.
 */
export async function sayStillOwed(): Promise<void> {
  for (const [leftTerritory, people] of grouped(movedAway.splice(0), one => one.from)) {
    const placeWords = `territory ${page.TERRS.find(({ id }) => id === leftTerritory)?.name}`
    const ids = people.map(({ id }) => id)
    const { data: stillOwed, error } = await client.rpc(
      'rn_left_by',
      { p_territory: leftTerritory, p_gone: ids },
      { get: true },
    )
    if (error) {
      await rnSay(
        `Look at the check-in of ${placeWords}`,
        `Could not read whether expenses are left there: ${error.message}`,
      )
      continue
    }
    // `weeks`: the expenses of people who have left. `cash`: what they have paid out for tokens. `shut`: the ids of those who can't open the
    // territory's check-in sheets any more. `is_run`: whether somebody runs the territory now.
    const { weeks, cash, shut: shutOutIds, is_run } = stillOwed as unknown as StillOwed
    const owedWords = [
      ...weeks.map(({ week_ending, amount }) => `${money(amount)} for the week ending ${usDate(week_ending)}`),
      ...(cash ? [`${money(cash)} that was paid out in tokens`] : []),
    ]
    if (!owedWords.length) continue
    // People who have left, and can't open the territory's check-in sheets any more.
    const barred = people.filter(({ id }) => shutOutIds.includes(id))
    const names = withAnd((barred.length ? barred : people).map(({ name }) => name))
    const next = barred.length
      ? `${names} can’t open it any more. Turn it in for them once its week has ended${is_run ? ', or have whoever runs the territory now do so' : ''}.`
      : `${names} can still turn it in once its week has ended${is_run ? ', or whoever runs the territory now' : ''}.`
    const shared = is_run ? ' Tell that person which amounts aren’t theirs.' : ''
    await rnSay(
      `Expenses are left on the check-in of ${placeWords}`,
      `${withAnd(owedWords)}: saved, but not turned in. ${next}${shared}`,
    )
  }
}
