// Says whether an account is proven to be only a copy of another one. It is, if the other account has all of its calls.
import { counted } from '../../theme/index.ts'

/** What the backend found when it compared the calls of an account with those of the account to keep. */
export interface Compared {
  /** How many calls the account has; 0 if none of them has a line. */
  calls: number
  /** How many calls the account to keep has. */
  kept: number
  /** The days of the calls that the account to keep lacks. */
  alone: string[]
}

/** Whether the account is a copy (`holds`), and a sentence that says why or why not. */
export interface Proof {
  holds: boolean
  words: string
}

/** Tells from the comparison whether the account is a copy. `name`: the account to keep. */
export function proofOf({ calls, kept, alone }: Compared, name: string, isRetired: boolean): Proof {
  if (!calls) {
    const instead = isRetired ? '' : ' Retire this account instead.'
    return {
      holds: false,
      words: `This account has no calls with parts to compare, so it can't be proven a duplicate.${instead}`,
    }
  }
  if (!alone.length) {
    return {
      holds: true,
      words:
        `All ${counted(calls, 'call')} on this account already exist on ${name} (which has ${kept}). ` +
        'Nothing here is unique, so deleting it destroys no history.',
    }
  }
  const days = alone.slice(0, 6).join(', ') + (alone.length > 6 ? ', …' : '')
  return {
    holds: false,
    words:
      `Not a duplicate. ${alone.length === 1 ? '1 call exists' : `${alone.length} calls exist`} here and not on ${name}: ${days}. ` +
      `Move them across first${isRetired ? '.' : ', or retire this account instead of deleting it.'}`,
  }
}
