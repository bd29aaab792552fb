// The message above the list of accounts that says what was just done to an account.
import { rnParam, rnViewUrl } from '../../session/index.ts'
import { changed, page, whenChanged } from '../state.ts'

/** What the list says after an account was deleted, retired or restored, by the name that the act has in the page's address. */
const actWords: Record<string, (name: string) => string> = {
  deleted: name => `Deleted ${name}.`,
  retired: name => `Retired ${name} — it is out of the pool and off the calendar. Its history is untouched.`,
  restored: name => `Restored ${name}.`,
}

/** The message that the page before has passed on in the address, as `retired=Name`. It shows until the page is left, but not after a reload. */
let fromAddress: string | null = null

function takeFromAddress(): string {
  const act = Object.keys(actWords).find(rnParam)
  if (!act) return ''
  const message = actWords[act]!(rnParam(act)!)
  history.replaceState(history.state, '', rnViewUrl({ t: page.TERR?.id }))
  return message
}

/** The message about the last act on this page. It shows until the accounts are read again. */
let lastMessage = ''

export function sayOnList(what: string): void {
  lastMessage = what
  void changed('list')
}

export const doneMessages = (): string[] => [(fromAddress ??= takeFromAddress()), lastMessage].filter(Boolean)

export const wireDone = (): void =>
  whenChanged(['read'], () => {
    lastMessage = ''
  })
