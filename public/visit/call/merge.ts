// Several saved calls become one, as one act of the database.
import { NO_SIGNAL, type Followed } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { assign, counted } from '../../theme/index.ts'
import { wordsOf } from '../paper/sync.ts'
import { named, visitPaper } from './papers.ts'
import type { OpenCall } from './read.ts'

type Visit = OpenCall['visit']

export interface Merged {
  words: string
  isGood: boolean
  /** Somebody has thrown all of them away meanwhile. */
  areGone?: boolean
}

interface Answer {
  /** The one that the first was merged into by somebody else, perhaps. Null where that is gone. */
  visit: Visit | null
  /** None of these where it had landed before. */
  moved?: number
  dropped?: number
  followed?: Followed | null
}

/** Why nothing may be merged: paper that stands on a call that would go. */
async function whyNot(others: Visit[]): Promise<string | null> {
  for (const { id, visit_date } of others) {
    const { live, handed, error } = await visitPaper(id)
    if (error) return `Could not read the documents of the visit of ${visit_date}: ${error} — nothing was merged.`
    if (live.length || handed.length) {
      return (
        `the visit of ${visit_date} carries ${named([...live, ...handed])} — nothing was merged. Discard that visit from the Visits list ` +
        '(which voids its unsigned paper), or void the document first.'
      )
    }
  }
  return null
}

/** The first one stays, and of two figures for one part its own. */
export async function mergeSavedVisits([kept, ...others]: Visit[]): Promise<Merged> {
  const refused = await whyNot(others)
  if (refused) return { words: refused, isGood: false }
  const answer = await client.rpc('rn_visit_merge', { p_kept: kept!.id, p_others: others.map(({ id }) => id) })
  if (answer.error) {
    const words = answer.status
      ? `Nothing was merged: ${answer.error.message}`
      : `${NO_SIGNAL}, so they may not be merged yet.`
    return { words, isGood: false }
  }
  const { visit, moved, dropped, followed } = answer.data as unknown as Answer
  if (!visit) return { words: 'Nothing was merged: these visits are gone.', isGood: false, areGone: true }
  // The sheet opens with what was noted on the others, too.
  assign(kept!, visit)
  const both = dropped ? `, ${dropped} where both had the part and this visit's figure was kept` : ''
  const carried = moved === undefined ? '' : ` — ${counted(moved, 'line')} carried across${both}`
  const { note, failed } = wordsOf(followed)
  return { words: `Merged ${others.length + 1} saved visits into one${carried}.${note}`, isGood: !failed }
}
