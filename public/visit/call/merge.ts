// Merges several saved calls into one. The database does it in one transaction.
import { NO_SIGNAL, type Followed } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { assign, counted } from '../../theme/index.ts'
import { paperNoteOf } from '../paper/save-note.ts'
import { docNames, visitPaper } from './papers.ts'
import type { OpenCall } from './read.ts'

type Visit = OpenCall['visit']

/** What became of a merge, in words for the rep. */
export interface Merged {
  words: string
  isGood: boolean
  /** Somebody else has discarded all calls that were to be merged. */
  allGone?: boolean
}

/** What the database answers to a merge. `followed`: what the merge has changed on the call's paper. */
interface Answer {
  /**
   * The call that the others were merged into: the first one. If somebody else had merged the first one into another call by then, it is that other
   * call. Null if the calls were discarded.
   */
  visit: Visit | null
  /**
   * How many lines moved to the merged call, and how many were dropped, because it had the part already. Missing if an earlier request, whose answer
   * was lost, had merged the calls already.
   */
  moved?: number
  dropped?: number
  /** What the merge has changed on the merged call's paper. */
  followed?: Followed | null
}

/** Says why the calls can't be merged: one that would be deleted has paper. Null when they can. */
async function whyNotMerged(others: Visit[]): Promise<string | null> {
  for (const { id, visit_date } of others) {
    const { removable, final, error } = await visitPaper(id)
    if (error) return `Could not read the documents of the visit of ${visit_date}: ${error} — nothing was merged.`
    if (removable.length || final.length) {
      return (
        `the visit of ${visit_date} carries ${docNames([...removable, ...final])} — nothing was merged. ` +
        'Leave the visits apart, unless this paper was raised in error: then delete or void it first.'
      )
    }
  }
  return null
}

/** Merges saved calls into the first one of them. Where another call has a figure for the same part, too, the first call's is kept. */
export async function mergeSavedVisits([kept, ...others]: Visit[]): Promise<Merged> {
  const refused = await whyNotMerged(others)
  if (refused) return { words: refused, isGood: false }
  const answer = await client.rpc('rn_visit_merge', { p_kept: kept!.id, p_others: others.map(({ id }) => id) })
  if (answer.error) {
    const words = answer.status
      ? `Nothing was merged: ${answer.error.message}`
      : `${NO_SIGNAL}, so they may not be merged yet.`
    return { words, isGood: false }
  }
  const { visit, moved, dropped, followed } = answer.data as unknown as Answer
  if (!visit) return { words: 'Nothing was merged: these visits are gone.', isGood: false, allGone: true }
  // The merged call also has the notes of the others, which the sheet shows.
  assign(kept!, visit)
  const bothWords = dropped ? `, ${dropped} where both had the part and this visit's figure was kept` : ''
  const carriedWords = moved === undefined ? '' : ` — ${counted(moved, 'line')} carried across${bothWords}`
  const { note, failed } = paperNoteOf(followed)
  return { words: `Merged ${others.length + 1} saved visits into one${carriedWords}.${note}`, isGood: !failed }
}
