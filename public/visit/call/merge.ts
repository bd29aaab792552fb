// Several saved calls become one. Nothing is deleted before all that it holds stands elsewhere.
import { client, refusal, removal } from '../../page/index.ts'
import { counted } from '../../theme/index.ts'
import { keyOf } from '../catalogue.ts'
import { named, visitPaper } from '../save/papers.ts'
import type { OpenCall } from './read.ts'

type Visit = OpenCall['visit']

export interface Merged { words: string, isGood: boolean }

const linesOn = (visit: Visit) => client.from('rn_visit_lines').select('id, part_no').eq('visit_id', visit.id)

/** Why nothing may be merged: paper that stands on a call that would go. */
async function whyNot(others: Visit[]): Promise<string | null> {
  for (const { id, visit_date } of others) {
    const { live, handed, error } = await visitPaper(id)
    if (error) return `Could not read the documents of the visit of ${visit_date}: ${error} — nothing was merged.`
    if (live.length || handed.length) {
      return `the visit of ${visit_date} carries ${named([...live, ...handed])} — nothing was merged. Discard that visit from the Visits list `
        + '(which voids its unsigned paper), or void the document first.'
    }
  }
  return null
}

/** The first one stays, and of two figures for one part its own. */
export async function mergeSavedVisits([kept, ...others]: Visit[]): Promise<Merged> {
  const refused = await whyNot(others)
  if (refused) return { words: refused, isGood: false }
  const there = await linesOn(kept!)
  if (there.error) return { words: `Could not read the lines of the visit of ${kept!.visit_date}: ${there.error.message}`, isGood: false }
  const keys = new Set(there.data.map(({ part_no }) => keyOf(part_no)))
  const [empty, staying]: [Visit[], string[]] = [[], []]
  let [moved, dropped] = [0, 0]
  for (const visit of others) {
    const { data, error } = await linesOn(visit)
    let problem = error?.message ?? null
    for (const { id, part_no } of data ?? []) {
      if (keys.has(keyOf(part_no))) {
        dropped += 1
        continue
      }
      const failed = refusal(await client.from('rn_visit_lines').update({ visit_id: kept!.id }).eq('id', id).select('id'))
      if (failed) problem = failed
      else {
        keys.add(keyOf(part_no))
        moved += 1
      }
    }
    if (problem) staying.push(`The visit of ${visit.visit_date} stays: ${problem}.`)
    else empty.push(visit)
  }
  const failed = await remove(kept!, empty)
  if (failed) return { words: `Merged the lines, but the old visits could not be removed: ${failed}`, isGood: false }
  const both = dropped ? `, ${dropped} where both had the part and this visit's figure was kept` : ''
  const words = `Merged ${empty.length + 1} saved visits into one — ${counted(moved, 'line')} carried across${both}.`
  return { words: [words, ...staying].join(' '), isGood: !staying.length }
}

/** What somebody wrote for the next call goes along. */
async function remove(kept: Visit, gone: Visit[]): Promise<string | null> {
  const notes = [kept, ...gone].map(visit => visit.notes?.trim()).filter(Boolean).join('\n')
  if (gone.some(visit => visit.notes?.trim())) {
    const failed = refusal(await client.from('rn_visits').update({ notes }).eq('id', kept.id).select('id'))
    if (failed) return failed
    kept.notes = notes
  }
  const ids = gone.map(({ id }) => id)
  const table = () => client.from('rn_visits')
  return ids.length ? removal(await table().delete().in('id', ids).select('id'), ids.length, () => table().select('id').in('id', ids)) : null
}
