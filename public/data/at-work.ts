// Marks the store whose call is typed or signed on this page. Until the mark is off, no page sends that store's held work automatically. The mark is
// a browser lock, which ends with its page.
import { rnStoreOf, type Job } from './outbox.ts'

const lockPrefix = 'rn-at-work-'

/** This page's own mark: the id of the marked store (`account`), and the function that takes the mark off. */
let ownMark: { account: string; end: () => void } | undefined

/** Marks a store while one of its calls is typed or signed on this page; null takes the mark off. */
export function rnWorkOn(account: string | null): void {
  if (account === (ownMark?.account ?? null)) return
  ownMark?.end()
  ownMark = undefined
  if (!account) return
  /** The browser keeps the lock until this promise is resolved. */
  const ended = new Promise<void>(end => {
    ownMark = { account, end }
  })
  // Browsers have locks only for pages that are sent encrypted (https). On any other page no store is marked.
  const { locks } = navigator as Partial<Navigator>
  void locks?.request(lockPrefix + account, { mode: 'shared' }, () => ended)
}

/** Whether some page is at work on the store that a held job belongs to. */
export async function rnIsWorkedOn(job: Job): Promise<boolean> {
  const { locks } = navigator as Partial<Navigator>
  /** The browser locks that the pages of this device hold at the moment. */
  const now = await locks?.query()
  return !!now?.held?.some(({ name }) => name === lockPrefix + rnStoreOf(job))
}
