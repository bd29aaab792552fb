// What a page is working on is left alone by whoever sends, on every page of the device. A lock says so, because it ends with its page.
import { rnStoreOf, type Job } from './outbox.ts'

const mark = 'rn-at-work-'

let own: { account: string; end: () => void } | undefined

/** A call of this store is being typed into or signed for here; with null that is over. */
export function rnWorkOn(account: string | null): void {
  if (account === (own?.account ?? null)) return
  own?.end()
  own = undefined
  if (!account) return
  const over = new Promise<void>(end => {
    own = { account, end }
  })
  // Browsers have locks for encrypted pages only.
  const { locks } = navigator as Partial<Navigator>
  void locks?.request(mark + account, { mode: 'shared' }, () => over)
}

/** Some page is at work on its store. */
export async function rnIsWorkedOn(job: Job): Promise<boolean> {
  const { locks } = navigator as Partial<Navigator>
  const now = await locks?.query()
  return !!now?.held?.some(({ name }) => name === mark + rnStoreOf(job))
}
