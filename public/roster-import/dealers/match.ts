// Finds out which store each dealership on the bank's sheet is. The bank spells the names in its own way.
import type { PaidPerson } from '../paid.ts'
import type { Account } from '../plan/plan.ts'
import { plain } from '../workbook/cells.ts'

/** A dealership on the bank's sheet. `key` is the same for all spellings of its name. */
export interface Dealer {
  key: string
  /** The dealership's name as the bank's sheet first spells it. */
  label: string
  /** How many people of the dealership were paid. */
  paidPeopleCount: number
}

/** One key for all spellings of a dealership's name. */
export const dealerKey = (spelling: string): string => plain(spelling) || '(none)'

/** The dealerships where these people work, each of them once. */
export function dealersOf(people: PaidPerson[]): Dealer[] {
  const dealers = new Map<string, Dealer>()
  for (const { dealers: spellings } of people) {
    for (const key of new Set(spellings.map(dealerKey))) {
      const label = spellings.find(spelling => dealerKey(spelling) === key)!
      const dealer = dealers.get(key) ?? { key, label, paidPeopleCount: 0 }
      dealers.set(key, { ...dealer, paidPeopleCount: dealer.paidPeopleCount + 1 })
    }
  }
  return [...dealers.values()].sort((a, b) => a.label.localeCompare(b.label))
}

/** Car brands as the bank shortens or misspells them. */
const fullNames: Record<string, string> = {
  chevy: 'chevrolet',
  suburu: 'subaru',
  infinity: 'infiniti',
  vw: 'volkswagen',
  mb: 'mercedes',
  benz: 'mercedes',
}
const ignoredWords = new Set(['of', 'the', 'inc', 'llc', 'co', 'and'])

const wordsOf = (name: string): Set<string> =>
  new Set(
    plain(name)
      .split(' ')
      .map(word => fullNames[word] ?? word)
      .filter(word => word && !ignoredWords.has(word)),
  )

/** Whether a dealership's name and a store's consist of the same words, however the bank spells them. */
export const hasSameWords = (label: string, name: string): boolean =>
  [...wordsOf(label)].sort().join() === [...wordsOf(name)].sort().join()

interface Named {
  id: string
  name: string
}

/** The id of the store whose name fits a dealership's. Null if none fits or several do: then the rep is asked. */
export function autoMatch(label: string, accounts: Named[]): string | null {
  const words = wordsOf(label)
  if (!words.size) return null
  const [only, ...others] = accounts.filter(({ name }) => {
    const theirs = wordsOf(name)
    const shared = [...words].filter(word => theirs.has(word)).length
    return shared > 0 && shared >= Math.min(2, words.size, theirs.size) && [words.size, theirs.size].includes(shared)
  })
  return only && !others.length ? only.id : null
}

/** What the rep has chosen for each dealership, by its `dealerKey`: the id of a store, `skip` to leave its people out, or nothing. */
export type DealerChoices = Record<string, string>

/**
 * The id of the store that a dealership is, or `skip` to leave its people out; null until the rep chooses. A retired store only counts if the rep has
 * chosen it: by its name it could take a dealership from the store that came after it.
 */
export function accountOf({ key, label }: Pick<Dealer, 'key' | 'label'>, choices: DealerChoices, accounts: Account[]) {
  const chosen = choices[key]
  if (chosen === 'skip' || accounts.some(({ id }) => id === chosen)) return chosen!
  return autoMatch(
    label,
    accounts.filter(({ archived_at }) => !archived_at),
  )
}
