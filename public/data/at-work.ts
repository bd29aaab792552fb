// Marks the store whose paper is signed on this page. Until the mark is off, no page automatically sends held paper of that store that isn't submitted
// yet. The mark is a browser lock, which ends with its page.
import { rnOutbox, rnStoreOf, type Job } from './outbox.ts'

const lockPrefix = 'rn-at-work-'

/** This page's own mark: the id of the marked store (`account`), and the function that takes the mark off. */
let ownMark: { account: string; end: () => void } | undefined

/** Marks a store while its paper is signed on this page; null takes the mark off. */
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

/**
 * Whether a held job has to wait, because some page is at work on its store. Only a call with paper that isn't submitted yet has to: a customer may be
 * signing there. Any other call is sent, even if its documents are still open in a tab.
 */
export async function rnIsWorkedOn(job: Job): Promise<boolean> {
  /** The held documents of the job's call. */
  const docs = (await rnOutbox.all()).flatMap(({ kind, label, payload }) =>
    kind === 'invoice' && label.visit_id === job.label.visit_id ? (payload.docs ?? []) : [],
  )
  if (docs.every(({ submit }) => submit)) return false
  const { locks } = navigator as Partial<Navigator>
  /** The browser locks that the pages of this device hold at the moment. */
  const now = await locks?.query()
  return !!now?.held?.some(({ name }) => name === lockPrefix + rnStoreOf(job))
}
