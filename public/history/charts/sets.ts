// The cards on a set of dealers: the share of each, how many grow or decline, and the fifteen largest.
import { withCommas } from '../../session/index.ts'
import { capital, html, type Markup } from '../../theme/index.ts'
import {
  DIR,
  dirNote,
  dirOf,
  dirPass,
  isUnknown,
  segOn,
  segPlural,
  segWords,
  spanWords,
  type Ranked,
} from '../figures.ts'
import type { Report } from '../report.ts'
import { card } from '../rungs/frame.ts'
import { byYtd } from '../rungs/tables.ts'
import { chosen, page, type Direction } from '../state.ts'
import { donut, type Slice } from './donut.ts'
import { ranking } from './ranking.ts'
import { legend, othersColour, rankColour, usdK } from './scale.ts'
import { chartWidth } from './width.ts'
import { barText, comparison } from './words.ts'

const totalYtd = (rows: Pick<Ranked, 'ytd'>[]): number => rows.reduce((sum, { ytd }) => sum + ytd, 0)

/** The slices of a chart: one for each of the first `maxNamed` rows, and one for all others. `others`: what the list calls these. */
export function slicesOf(
  rows: Pick<Ranked, 'name' | 'label' | 'ytd' | 'data'>[],
  maxNamed: number,
  others: string,
): Slice[] {
  const otherRows = rows.slice(maxNamed)
  const slices = rows.slice(0, maxNamed).map(({ name, label, ytd, data }, i): Slice => ({
    label: label ?? name,
    value: ytd,
    colour: rankColour(i),
    to: data,
  }))
  return otherRows.length
    ? [...slices, { label: `${otherRows.length} ${others}`, value: totalYtd(otherRows), colour: othersColour }]
    : slices
}

/** The ring chart of what each row contributes to the sum of all. `one` and `many`: what the rows are, such as "store" and "stores". */
export function shareCard(title: Markup | string, sub: string, rows: Ranked[], one: string, many = `${one}s`): Markup {
  const aboveZero = byYtd(rows.filter(({ ytd }) => ytd > 0))
  const ring = donut(
    chartWidth('narrow'),
    slicesOf(aboveZero, 8, 'more'),
    usdK(totalYtd(aboveZero)),
    `${withCommas(aboveZero.length)} ${aboveZero.length === 1 ? one : many}`,
  )
  return card('hShare', title, sub, ring)
}

/** The ring chart of how many dealers grow, decline, are new, or have nothing yet this year. */
export function moversCard({ rows, figureName, year }: Report): Markup {
  // On a group, pressing a slice doesn't narrow the lists of dealers, because somebody has chosen the group's members by hand.
  const canNarrow = !chosen.group
  /** How many dealers grow, how many decline, and so on. */
  const counts = new Map<Direction | null, number>()
  for (const row of rows) counts.set(dirOf(row), (counts.get(dirOf(row)) ?? 0) + 1)
  counts.delete(null)
  /** How many dealers the chart counts: all but those that can't be compared with the year before. */
  const allText = withCommas([...counts.values()].reduce((sum, count) => sum + count, 0))
  /** Whether no dealer can be compared with the year before yet. The chart then shows a dash, because 0 would be wrong. */
  const isUndecided = !counts.size && rows.some(row => row.isAlone || isUnknown(row))
  const slices = (Object.keys(DIR) as Direction[]).map((dir): Slice => {
    const value = counts.get(dir) ?? 0
    const { label: words, colour } = DIR[dir]
    const text = withCommas(value)
    const pressFields = canNarrow ? { to: { dir }, isOn: chosen.direction === dir } : {}
    return { label: words, value, colour, text, tip: html`<b>${words}</b><br>${text} of ${allText}`, ...pressFields }
  })
  const sub = `${capital(segPlural())} by ${figureName.toLowerCase()}, ${year} against the same months of ${year - 1}.${canNarrow ? ' Tap one to list only those below.' : ''}`
  return card(
    'hMovers',
    'Growers and decliners',
    sub,
    donut(chartWidth('narrow'), slices, isUndecided ? '—' : allText, segPlural()),
  )
}

/** The fifteen largest dealers as bars. */
export function leadCard(report: Report): Markup {
  const { rows, figureName, year, upto } = report
  const largestRows = byYtd(rows.filter(row => row.ytd > 0 && dirPass(row))).slice(0, 15)
  const bars = largestRows.map(row => {
    const where = row.terr && !chosen.terr && html`<span class="muted"> · territory ${row.terr}</span>`
    return {
      label: row.name,
      value: row.ytd,
      colour: DIR[dirOf(row) ?? 'lapsed'].colour,
      to: row.data,
      text: barText(row),
      tip: html`<b>${row.name}</b>${where}${comparison(row, report, `${figureName} `)}`,
    }
  })
  const what = page.VIEW === 'stores' ? 'Stores' : chosen.group ? 'Group' : segOn() ? segWords().title : 'Accounts'
  const sub = html`The top ${largestRows.length} by ${figureName.toLowerCase()} ${year}, ${spanWords(upto)}, coloured by how each compares with the same months of ${year - 1}.${dirNote()}`
  const colours = legend(...(['up', 'down', 'new'] as const).map(dir => [DIR[dir].label, DIR[dir].colour] as const))
  return card('hLead', `${what} leaderboard`, sub, html`${ranking(chartWidth('wide'), bars)}${colours}`)
}
