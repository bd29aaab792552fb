// The runs of a week, which are what each store has entered for it, with the people on them.
import { grouped } from '../../theme/index.ts'
import { payeeOf } from '../bank/rows.ts'
import type { Payout, Run } from '../state.ts'

/** Somebody who is paid by a run, with their payouts on it. */
export interface PersonOnRun {
  /** The person's id, or the name on the payment if it has none. */
  key: string
  name: string
  lines: Payout[]
}

/** A run with its payouts (`lines`), and the same payouts by person. */
export interface RunRow {
  run: Run
  /** Sorted by name. */
  people: PersonOnRun[]
  lines: Payout[]
}

/** The runs, each with its payouts and the people who get them. */
export function runRows(runs: Run[], lines: Payout[]): RunRow[] {
  const ofRun = grouped(lines, ({ run_id }) => run_id)
  return runs.map(run => {
    const own = ofRun.get(run.id) ?? []
    const people = [...grouped(own, payeeOf)]
      .map(([key, theirs]) => ({ key, name: theirs[0]!.payee_name, lines: theirs }))
      .sort((a, b) => a.name.localeCompare(b.name))
    return { run, people, lines: own }
  })
}

/** A name without the employee or card number that may follow it. */
const shortName = (name: string): string => name.replace(/(\s+[\d-]+)+$/, '').trim() || name

/** How many names are on these lines, and the first three of them, with "+2 more" for the others. */
export function whoSummary(lines: Payout[]): { count: number; names: string } {
  const names = [...new Set(lines.map(({ payee_name }) => payee_name))]
    .map(shortName)
    .sort((a, b) => a.localeCompare(b))
  const more = names.length > 3 ? ` +${names.length - 3} more` : ''
  return { count: names.length, names: names.slice(0, 3).join(', ') + more }
}

/** Whether only the ticked people are moved. If everybody or nobody is ticked, the whole run is. */
export const movesOnlyTicked = (ticked: number, people: number): boolean => ticked > 0 && ticked < people

export const moveLabel = (ticked: number, people: number): string =>
  movesOnlyTicked(ticked, people) ? `Move ${ticked} checked` : 'Move'
