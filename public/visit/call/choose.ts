// Which of several saved calls is meant, or a new one.
import { askChoice, client } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { counted, html } from '../../theme/index.ts'
import { shortDate } from '../figures.ts'
import type { Account } from '../state.ts'
import type { OpenCall } from './read.ts'

async function linesOn({ visit, held }: OpenCall): Promise<number | null> {
  if (held) return held.payload.rows.length
  return (await client.from('rn_visit_lines').select('id', { count: 'exact', head: true }).eq('visit_id', visit.id))
    .count
}

/** `typed`: when something was typed on another call, which was never saved. */
export async function severalVisits(
  account: Account,
  calls: OpenCall[],
  typed: string | null,
): Promise<'newest' | 'merge' | 'new' | null> {
  const sizes = await Promise.all(calls.map(linesOn))
  const isOneWeek = new Set(calls.map(({ visit }) => visit.week_ending)).size === 1
  // What only this device has can't be moved about on the server.
  const canMerge = calls.length > 1 && isOneWeek && calls.every(({ held }) => !held)
  return askChoice(
    `${account.name} has ${counted(calls.length, 'visit')} saved`,
    html`<ul>${calls.map(
      ({ visit }, i) =>
        html`<li>${visit.visit_date}${
          visit.week_ending && visit.week_ending !== visit.visit_date && ` → week ending ${visit.week_ending}`
        }${sizes[i] !== null && ` — ${counted(sizes[i]!, 'line')}`}</li>`,
    )}</ul>
    ${!isOneWeek && html`<p>These cannot be merged: they have different week endings, which is usually deliberate — a call this week invoiced into next.</p>`}
    ${typed && html`<p>What you typed here on ${shortDate(rnToday(typed))} was never saved. It is on the new visit.</p>`}
    <p>A new visit is a separate call. The saved ones are left exactly as they are.</p>`,
    [
      { answer: 'newest', words: 'Open the most recent', cls: 'go' },
      ...(canMerge ? [{ answer: 'merge' as const, words: `Merge the ${calls.length} into one` }] : []),
      { answer: 'new', words: 'Start a new visit alongside' },
    ],
  )
}
