// Whether an account is nothing but a copy of another: every call of it must stand there too.
import { counted } from '../../theme/index.ts'

interface Call {
  visit_date: string
  week_ending: string | null
}

const keyOf = ({ visit_date, week_ending }: Call) => `${visit_date}|${week_ending}`

export interface Proof {
  holds: boolean
  words: string
}

export function proofOf(doomed: Call[], survivor: Call[], name: string, isRetired: boolean): Proof {
  if (!doomed.length) {
    const instead = isRetired ? '' : ' Retire this account instead.'
    return { holds: false, words: `There are no calls here to compare, so nothing proves a duplicate.${instead}` }
  }
  const known = new Set(survivor.map(keyOf))
  const unique = doomed.filter(call => !known.has(keyOf(call)))
  if (!unique.length) {
    return {
      holds: true,
      words:
        `All ${counted(doomed.length, 'call')} on this account already exist on ${name} (which has ${survivor.length}). ` +
        'Nothing here is unique, so deleting it destroys no history.',
    }
  }
  const days =
    unique
      .slice(0, 6)
      .map(({ visit_date }) => visit_date)
      .join(', ') + (unique.length > 6 ? ', …' : '')
  return {
    holds: false,
    words:
      `Not a duplicate. ${unique.length === 1 ? '1 call exists' : `${unique.length} calls exist`} here and not on ${name}: ${days}. ` +
      `Move them across first${isRetired ? '.' : ', or retire this account instead of deleting it.'}`,
  }
}
