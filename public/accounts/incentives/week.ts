// Turns a week's saved payouts into the texts of the boxes on the Incentives card, and writes the notes above its grids.
import { money, rnAddDays, rnPayWeek, rnToday, sum, tidy, toCents, usDay } from '../../session/index.ts'
import { assign, counted, grouped, html, type Markup } from '../../theme/index.ts'
import {
  colMethod,
  isTurnedIn,
  isWeekOver,
  keyOfLine,
  savedLines,
  spiff,
  type Column,
  type CountedGroup,
  type Line,
  type Pot,
  type Week,
} from './state.ts'

/** What these payout lines pay together, in dollars. */
const paidTotal = (lines: Line[]) => sum(lines.map(({ paid }) => paid))

/** The text for each box. All lines of a box are added up: payouts that were moved into this week from another one are lines of their own. */
export function textsOf(lines: Line[]): Map<string, string> {
  const byKey = grouped(lines, line => keyOfLine(line) ?? '')
  byKey.delete('')
  const textOf = (some: Line[]) => {
    // The shares of parts people and a rebate are amounts, everything else is counted.
    const isAmount = some.some(({ staff_group }) => staff_group === 'parts' || !staff_group)
    return isAmount ? toCents(paidTotal(some)).toFixed(2) : tidy(sum(some.map(({ qty }) => qty)))
  }
  return new Map([...byKey].map(([key, some]) => [key, textOf(some)]))
}

/** Fills the boxes with what is saved. The newest run is the one that is edited. */
export function fillBoxes({ runs, lines, claim_week: CLAIM_WEEK }: Week): void {
  const BASE = textsOf(lines.filter(({ run_id }) => run_id === runs[0]?.id))
  assign(spiff, { RUNS: runs, LINES: lines, CLAIM_WEEK, SENT: [], BASE, COUNTS: new Map(BASE), ANEW: false })
  spiff.RETYPED.clear()
}

/**
 * The money that the parts people share, before a commission report adds to it: what they have been given already. If it began at 0, an even split
 * would take that away from them.
 */
export function potFromShares(): Pot {
  const shares = savedLines().shown.filter(({ staff_group }) => staff_group === 'parts')
  /** Whether the line is paid from a car maker's money. */
  const isMakers = ({ funded_by }: Line) => funded_by === 'oem'
  return {
    spiff: toCents(paidTotal(shares.filter(line => !isMakers(line)))),
    oem: toCents(paidTotal(shares.filter(isMakers))),
    brand: shares.find(isMakers)?.payout_type ?? null,
  }
}

/** Names the people whom another run of the same week pays, and how much. Their boxes are empty: counted again, they would be paid twice. */
function otherRunWords(): string {
  const others = spiff.LINES.filter(({ run_id, paid }) => run_id !== spiff.RUNS[0]?.id && Number(paid))
  const people = grouped(others, ({ payee_name }) => payee_name)
  return [...people].map(([name, some]) => `${name} ${money(paidTotal(some))}`).join(', ')
}

/** Says that saved payouts for which the grid has no box are kept; blank if there are none. */
function keptWords(): string {
  const { kept: lines } = savedLines()
  if (!lines.length) return ''
  const [is, it] = lines.length === 1 ? ['it is', 'it'] : ['they are', 'them']
  return `${counted(lines.length, 'line')} from an earlier save (${money(paidTotal(lines))}) cannot be shown in the grid — ${is} still on the payout list and saving keeps ${it}.`
}

/** What a saved count would pay at today's rate of its column. */
const amountToday = ({ qty }: Line, { rate }: Column) => toCents(Number(qty) * rate)

/**
 * Whether a saved count would be paid differently today: its rate has changed, or the way its group is paid. It keeps its money until somebody types
 * it again.
 */
const isOutdated = (line: Line, column: Column | undefined): column is Column =>
  !!column &&
  !isTurnedIn(line) &&
  (amountToday(line, column) !== Number(line.paid) ||
    (!isWeekOver() && !!line.method && line.method !== colMethod(column, column.staff_group as CountedGroup)))

/** Puts a text into a box. A count that is typed again is paid by today's settings, even if it is the same. */
export function typeIn(key: string, text: string): void {
  spiff.COUNTS.set(key, text)
  const column = spiff.COLUMNS.find(({ id }) => key.endsWith(`|${id}`))
  if (column && spiff.LINES.some(line => keyOfLine(line) === key && isOutdated(line, column))) spiff.RETYPED.add(key)
}

/** Says how many saved counts would be paid differently today; blank if there are none. */
export function outdatedWords(): string {
  if (spiff.ANEW) return ''
  const columnsById = new Map(spiff.COLUMNS.map(column => [column.id, column]))
  // The counts that would be paid differently, each with what it would pay today.
  const old = savedLines().shown.flatMap(line => {
    const column = columnsById.get(line.column_id ?? '')
    return isOutdated(line, column) ? { line, now: amountToday(line, column) } : []
  })
  if (!old.length) return ''
  const [saved, today] = [sum(old.map(({ line }) => line.paid)), sum(old.map(one => one.now))]
  const [is, they, were] = old.length === 1 ? ['is', 'it', 'was'] : ['are', 'they', 'were']
  const rates = saved === today ? '' : ` (${money(saved)}; today’s come to ${money(today)})`
  return `${counted(old.length, 'count')} ${is} paid by the settings from when ${they} ${were} saved${rates}.`
}

/** The note on saved counts that would be paid differently today, with a button that pays them so; blank if there are none. */
function outdatedNote(): Markup | '' {
  const words = outdatedWords()
  return (
    words &&
    html`${words} Only what you type now is paid as set today.
    ${!isWeekOver() && html`<button type="button" class="btn quiet sm" data-act="payAnew">Pay all as set today</button>`}`
  )
}

/** Says that the card shows input from this device that was never saved, with a button that discards it. */
function restoredNote(): Markup | '' {
  const { RESTORED } = spiff
  if (!RESTORED) return ''
  const at = new Date(RESTORED.at)
  const day = at.toLocaleDateString('en-US', { month: 'numeric', day: 'numeric' })
  const time = at.toLocaleTimeString('en-US', { hour: 'numeric', minute: '2-digit' })
  const when = Number.isNaN(at.getTime()) ? '' : ` on ${day} at ${time}`
  const [what, they, them] = RESTORED.n
    ? [`${counted(RESTORED.n, 'count')} typed here`, 'they are', 'them']
    : ['a report filled in here', 'it is', 'it']
  return html`Restored ${what}${when} and never saved — ${they} not on the payout list until you press Save counts.
    <button type="button" class="btn quiet sm" data-act="dropDraft">Throw ${them} away</button>`
}

/** Warns of counts that were filed when the distributor's weeks ended on another day. They show in this week, and a save would replace them. */
function otherWeekEndWords(): string {
  // The last day of the week under which the newest run was saved.
  const filed = spiff.RUNS[0]?.week_ending
  if (!filed || filed === spiff.SHOWN_WEEK) return ''
  return `These counts were filed under the week ending ${usDay(filed)}. Saving replaces them.`
}

/** A note for whom it may concern: most people have nothing to do about it. */
const quietNote = (words: string): Markup | '' => words && html`<span class="muted">${words}</span>`

/**
 * As long as nobody has chosen the week, says where counts may go into the wrong one. The card may still show last week, where somebody was counting. Or
 * it shows the present week while that isn't over, and somebody wants to type last week's counts.
 */
function unchosenWords(): Markup | string {
  const { SHOWN_WEEK: shown, IS_CHOSEN, LINKED } = spiff
  if (IS_CHOSEN || !shown || shown === LINKED) return ''
  const present = rnPayWeek()
  const still = `This is still the week ending ${usDay(shown)}, where you were counting.`
  if (LINKED) return `${still} For the one you came from, choose the week ending ${usDay(LINKED)}.`
  if (isWeekOver()) return `${still} The present one ends on ${usDay(present)}.`
  return shown === present && present > rnToday()
    ? quietNote(`For last week’s counts, choose the week ending ${usDay(rnAddDays(present, -7))}.`)
    : ''
}

const turnedInWords = (): string =>
  spiff.CLAIM_WEEK
    ? `This week is turned in. Bank payouts stay in it; cash that you count from now on is claimed with the week ending ${usDay(spiff.CLAIM_WEEK)}.`
    : ''

/** The notes above the grids about the week on screen, each a paragraph of its own. */
export function weekNotes(): (Markup | string)[] {
  // If the account could not be read, there are no notes, because the card itself says why.
  if (spiff.FAILED) return []
  if (spiff.WEEK_FAILED) return [`Could not read this week's counts: ${spiff.WEEK_FAILED}`]
  // How many runs the week has.
  const runs = spiff.RUNS.length
  // The people whom the other runs pay, in words.
  const others = runs > 1 && otherRunWords()
  const several =
    runs > 1 &&
    `${runs} separate runs exist for this week — the payout list adds them together. Editing the most recent one.${
      others && ` Paid on the others: ${others}.`
    }`
  return [
    unchosenWords(),
    quietNote(turnedInWords()),
    otherWeekEndWords(),
    several || '',
    keptWords(),
    outdatedNote(),
    restoredNote(),
  ].filter(note => note !== '')
}
