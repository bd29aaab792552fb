// Moves a run, which is what a store has entered for a week, to another week: whole, or only some of its people.
import { whyNot } from '../../data/index.ts'
import { addRemark, client, rememberFocus, tell, withViewLocked } from '../../page/index.ts'
import { money, rnIsRealDate, rnIsWeekEnd, rnSnapWeekEnd, rnWeekEndName, usDate } from '../../session/index.ts'
import { $, counted, html, rnConfirm } from '../../theme/index.ts'
import { sumPaid } from '../bank/rows.ts'
import { askedWeek, load } from '../load.ts'
import { isTurnedIn, nameOf, page } from '../state.ts'
import { movesOnlyTicked, type PersonOnRun, type RunRow } from './runs.ts'

/** The week that was typed to move a run to. Null if it can't move there: then a message says why. `isForPeople`: only some of its people move. */
function weekToMoveTo(box: HTMLInputElement, isForPeople: boolean): string | null {
  // Words for the messages: about several people, or about one run.
  const [it, isIn, again] = isForPeople ? ['them', 'they are', 'Press it again.'] : ['it', 'it is', 'Press Move again.']
  const typed = box.value
  if (!rnIsRealDate(typed)) {
    tell('moveMsg', `Pick a week to move ${it} to.`)
    return null
  }
  if (!rnIsWeekEnd(typed)) {
    box.value = rnSnapWeekEnd(typed)
    box.dispatchEvent(new Event('input', { bubbles: true }))
    tell(
      'moveMsg',
      html`<span class="gold">Moved to ${box.value} — this distributor's week ends on ${rnWeekEndName()}. ${again}</span>`,
    )
    return null
  }
  if (typed === page.WEEK) {
    tell('moveMsg', `That is the week ${isIn} already in.`)
    return null
  }
  return typed
}

const namesOnce = (names: string[]) => [...new Set(names)].join(', ')

/**
 * Says in the question before a move what happens to cash if the check-in sheet of either week is turned in. Cash is claimed only once in any case.
 */
function turnedInWords(week: string): string {
  const { id } = page.TERR!
  return [
    isTurnedIn(page.WEEK, id) &&
      `The week ending ${usDate(page.WEEK)} is turned in, so cash that it has claimed is not claimed again.`,
    isTurnedIn(week, id) &&
      `The week ending ${usDate(week)} is turned in, so cash not claimed yet is claimed with the next one.`,
  ]
    .filter(Boolean)
    .map(words => `\n\n${words}`)
    .join('')
}

/** The question before a move. `onlyPeople`: who is moved; null for the whole run. */
function questionFor({ run, people }: RunRow, onlyPeople: PersonOnRun[] | null, week: string): string {
  const [from, to] = [usDate(page.WEEK), usDate(week)]
  const account = nameOf(run.account_id)
  if (!onlyPeople) {
    const who = namesOnce(people.map(({ name }) => name)) || 'no lines'
    return `Move this run to the week ending ${to}?\n\n${account}\n${who}\n\nIt leaves the week ending ${from} and appears in the new one.`
  }
  const lines = onlyPeople.flatMap(one => one.lines)
  return `Move ${namesOnce(onlyPeople.map(({ name }) => name))} to the week ending ${to}?\n
${account}: ${counted(lines.length, 'line')}, ${money(sumPaid(lines))}.\n
Everybody else on this run stays in the week ending ${from}.`
}

/** Says what was moved, in the line below the title. Every reading rewrites that line, so this is called after the reading. */
function sayMoved(words: string): void {
  addRemark($('sub'), words, 'good')
  // On a small screen the open card may cover the line below the title, so the card says it, too.
  if ($('cMove').matches('.rnScreen')) tell('moveMsg', words, 'ok')
}

/**
 * A move to another week that got no answer. It went through if nothing of it is left in the old week (`from`). `lines`: the ids of its payouts.
 * `moved`: what the page says if it went through.
 */
let unansweredMove: { run: string; lines: string[]; from: string; moved: string } | null = null

/** Called when a week was read: says whether an unanswered move went through, so that nobody presses Move again and moves other people. */
export function sayUnansweredMove(): void {
  if (!unansweredMove || unansweredMove.from !== page.WEEK || page.FAILED !== null || page.UNREAD.length) return
  const { run, lines, moved } = unansweredMove
  unansweredMove = null
  const isLeft = lines.length ? page.LINES.some(({ id }) => lines.includes(id)) : page.RUNS.some(({ id }) => id === run)
  if (isLeft) tell('moveMsg', 'Nothing was moved. Press Move again.')
  else sayMoved(moved)
}

/** Moves the ticked people of a run; if nobody or everybody is ticked, the whole run. `box` holds the week to move to. */
export async function moveRun(row: RunRow, ticked: Set<string>, box: HTMLInputElement): Promise<void> {
  const onlyPeople = movesOnlyTicked(ticked.size, row.people.length)
    ? row.people.filter(({ key }) => ticked.has(key))
    : null
  const week = weekToMoveTo(box, !!onlyPeople)
  if (!week) return
  tell('moveMsg', '')
  if (!(await rnConfirm(questionFor(row, onlyPeople, week) + turnedInWords(week), { ok: 'Move' }))) return

  const from = page.WEEK
  const movedLines = onlyPeople ? onlyPeople.flatMap(({ lines }) => lines) : row.lines
  const idsOf = (lines: typeof movedLines) => lines.map(({ id }) => id)
  const [firstPerson, ...otherPeople] = onlyPeople ?? []
  const who = otherPeople.length ? `${onlyPeople!.length} people` : firstPerson?.name
  const movedWords = who
    ? `Moved ${who} (${money(sumPaid(movedLines))}) from ${usDate(from)} to ${usDate(week)}.`
    : `Moved a run from ${usDate(from)} to ${usDate(week)} — it is on that week's list now.`
  tell('moveMsg', 'Moving…', 'busy')
  const restoreFocus = rememberFocus()
  const { error, status } = await withViewLocked('payouts', async () =>
    client.rpc('rn_spiff_move', {
      p_run: row.run.id,
      p_seen: row.run.updated_at,
      p_lines: idsOf(movedLines),
      p_stay: idsOf(row.lines.filter(line => !movedLines.includes(line))),
      p_week: week,
    }),
  )
  if (!error) ticked.clear()
  unansweredMove = status ? null : { run: row.run.id, lines: idsOf(movedLines), from, moved: movedWords }
  // The week is read again, also after a refusal, because the page may be out of date. If no answer came, that waits until there is signal. A rep who
  // has chosen another week meanwhile gets that one.
  if (status) await load(askedWeek)
  else load.later(askedWeek)
  restoreFocus()
  if (error) {
    const words = whyNot(
      `Could not move ${onlyPeople ? 'them' : 'it'}`,
      error.message,
      'Press Move again: nothing moves twice.',
    )
    // The card is hidden if the rep has gone to a week without payouts.
    if ($('cMove').hidden) addRemark($('sub'), words)
    return tell('moveMsg', words)
  }
  sayMoved(movedWords)
}
