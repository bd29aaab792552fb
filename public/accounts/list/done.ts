// What was just done to an account, said at the head of the list's line.
import { rnParam, rnViewUrl } from '../../session/index.ts'
import { changed, page, whenChanged } from '../state.ts'

const words: Record<string, (name: string) => string> = {
  deleted: name => `Deleted ${name}.`,
  retired: name => `Retired ${name} — it is out of the pool and off the calendar. Its history is untouched.`,
  restored: name => `Restored ${name}.`,
}

/** Told through the address, once: it is said until the page is left, and not after a reload. */
let fromAddress: string | null = null

function takeFromAddress(): string {
  const act = Object.keys(words).find(rnParam)
  if (!act) return ''
  const said = words[act]!(rnParam(act)!)
  history.replaceState(history.state, '', rnViewUrl({ t: page.TERR?.id }))
  return said
}

/** Said until the list is read anew. */
let lately = ''

export function sayOnList(what: string): void {
  lately = what
  void changed('list')
}

export const wasDone = (): string[] => [(fromAddress ??= takeFromAddress()), lately].filter(Boolean)

export const wireDone = (): void =>
  whenChanged(['read'], () => {
    lately = ''
  })
