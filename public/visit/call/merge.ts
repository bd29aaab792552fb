// Several saved calls become one. Nothing is deleted before all that it holds stands elsewhere.
import { isLive, NO_SIGNAL, type ReadError } from '../../data/index.ts'
import { client, refusal, removal } from '../../page/index.ts'
import { assign, counted } from '../../theme/index.ts'
import { keyOf } from '../catalogue.ts'
import { named, visitPaper } from '../save/papers.ts'
import type { OpenCall } from './read.ts'

type Visit = OpenCall['visit']

export interface Merged {
  words: string
  isGood: boolean
}

/** Only what is on file now says what may go: the device's copy counts as no answer. */
const unread = (answer: { error: ReadError | null; statusText: string }): string | null =>
  answer.error?.message ?? (isLive(answer) ? null : NO_SIGNAL)

async function linesOn(visit: Visit) {
  const answer = await client.from('rn_visit_lines').select('id, part_no').eq('visit_id', visit.id)
  return { data: answer.data ?? [], error: unread(answer) }
}

/** Another tab may have gone on with one of them while the question was asked. */
async function readAgain(visits: Visit[]): Promise<string | null> {
  const answer = await client
    .from('rn_visits')
    .select('id, notes, updated_at, merged')
    .in(
      'id',
      visits.map(({ id }) => id),
    )
  for (const visit of visits)
    assign(
      visit,
      answer.data?.find(({ id }) => id === visit.id),
    )
  return unread(answer)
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
  const there = await linesOn(kept!)
  const why = there.error ?? (await readAgain([kept!, ...others]))
  if (why) return { words: `Could not read the lines of the visit of ${kept!.visit_date}: ${why}`, isGood: false }
  const keys = new Set(there.data.map(({ part_no }) => keyOf(part_no)))
  const [empty, staying]: [Visit[], string[]] = [[], []]
  let [moved, dropped] = [0, 0]
  for (const visit of others) {
    const { data, error } = await linesOn(visit)
    let problem = error
    for (const { id, part_no } of data) {
      if (keys.has(keyOf(part_no))) {
        dropped += 1
        continue
      }
      const failed = refusal(
        await client.from('rn_visit_lines').update({ visit_id: kept!.id }).eq('id', id).select('id'),
      )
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
  const notes =
    [kept, ...gone]
      .map(visit => visit.notes?.trim())
      .filter(Boolean)
      .join('\n') || null
  // Whoever has the call open elsewhere learns that more has come onto it. A draft of it stays the newer one.
  const updated_at = new Date(Date.parse(kept.updated_at!) + 1).toISOString()
  // A sheet or a device that still has one of the others saves it here.
  const merged = [kept, ...gone].flatMap(visit => visit.merged ?? []).concat(gone.map(({ id }) => id))
  const now = { notes, updated_at, merged }
  const failed = refusal(await client.from('rn_visits').update(now).eq('id', kept.id).select('id'))
  if (failed) return failed
  assign(kept, now)
  const ids = gone.map(({ id }) => id)
  const table = () => client.from('rn_visits')
  if (!ids.length) return null
  const asRead = table()
    .delete()
    .in('id', ids)
    .in(
      'updated_at',
      gone.map(visit => visit.updated_at!),
    )
  return removal(await asRead.select('id'), ids.length, () => table().select('id').in('id', ids))
}
