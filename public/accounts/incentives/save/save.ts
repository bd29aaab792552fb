// The button "Save counts": what is counted on screen for the week becomes what the store pays its people.
import { isLive, whyNot } from '../../../data/index.ts'
import { askChoice, client, tell, whyNoNumber, whyUnreadIn, withButtonOff, type Tone } from '../../../page/index.ts'
import { money, rnToday, sum, toCents } from '../../../session/index.ts'
import { $, counted, html, rnConfirm, type Markup } from '../../../theme/index.ts'
import { accountWith, type Account } from '../../state.ts'
import { lockReportDuring, untilIdle } from '../busy.ts'
import {
  dropDraft,
  hasUnsaved,
  noteUnsaved,
  subtractPaidFromReport,
  unsavedKeys,
  unsharedPartsMoney,
  writeDraft,
} from '../draft.ts'
import { refresh, showSavedWeek } from '../load.ts'
import { paintSums } from '../paint.ts'
import {
  allTexts,
  boxKeys,
  cardContent,
  figure,
  isNoFigure,
  isTurnedIn,
  redraw,
  rosterPeople,
  savedLines,
  spiff,
  textAt,
  valueAt,
  type Line,
  type Run,
  type Week,
} from '../state.ts'
import { fillBoxes, textsOf, typeIn } from '../week.ts'
import { linesToPay, type NewLine } from './lines.ts'

/**
 * `moved`: somebody else has written the week since it was read, so nothing was saved. `elsewhere`: the lines that they have moved to another week.
 */
type SaveAnswer = Week & { moved: boolean; elsewhere?: Line[] }

const idsOf = (lines: { id: string }[]) => lines.map(({ id }) => id)
const totalWords = (lines: Pick<Line, 'paid'>[]) => money(sum(lines.map(({ paid }) => paid)))

/** Ids of payouts from columns that the incentive grid no longer has, and that somebody chose to keep. Nobody is asked about them again. */
const keptOnPurpose = new Set<string>()

/**
 * If the grid was built again, payouts that were saved with the old grid would be paid beside the new counts. Asks whether to delete those of people
 * who have new counts. A payout is of an old grid if every column is newer. If only its own column was removed, it stays, because its money is
 * counted nowhere else. Returns the lines to delete; null if the person has decided not to save.
 */
async function askOldGrid(now: NewLine[]): Promise<Line[] | null> {
  // The ids of the people whom the new lines pay.
  const people = new Set(now.map(({ employee_id }) => employee_id))
  const isOfOldGrid = (line: Line) =>
    !!line.column_id && spiff.COLUMNS.every(column => column.created_at > line.created_at)
  const oldLines = savedLines().kept.filter(
    line =>
      isOfOldGrid(line) &&
      line.employee_id &&
      people.has(line.employee_id) &&
      !isTurnedIn(line) &&
      !keptOnPurpose.has(line.id),
  )
  if (!oldLines.length) return []
  const [is, them] = oldLines.length === 1 ? ['is', 'it'] : ['are', 'them']
  const answer = await askChoice(
    'Take the old grid’s lines off this week?',
    html`<p>${counted(oldLines.length, 'line')} (${totalWords(oldLines)}) ${is} left from columns that this grid no longer has, for people who have new counts on it. If you keep ${them}, both are paid.</p>`,
    [
      { answer: 'off', words: 'Take them off', cls: 'danger' },
      { answer: 'keep', words: 'Keep them' },
    ],
  )
  if (answer === 'keep') for (const { id } of oldLines) keptOnPurpose.add(id)
  return answer === 'off' ? oldLines : answer && []
}

/** Asks before a save leaves out money. `words`: what it leaves out. */
const mayLeaveOut = (words: string): Promise<boolean> =>
  rnConfirm(`${words} Carry on?\n\nWhat is left out is lost; Cancel keeps it.`, { ok: 'Continue' })

/** Asks before a save leaves out money of a commission report that nobody has been given yet. */
async function agreesToLeaveOut(): Promise<boolean> {
  const { DMS_UNPLACED: unplacedLines, DMS_LOOSE: unassignedPayees } = spiff
  if (unplacedLines.length) {
    const [have, them] = unplacedLines.length === 1 ? ['has', 'it'] : ['have', 'them']
    const holding = money(sum(unplacedLines.map(({ amount }) => amount)))
    const words = `${counted(unplacedLines.length, 'line')} from the report ${have} no column on this grid and no answer yet, holding ${holding}.`
    if (!(await mayLeaveOut(`${words}\n\nSaving now leaves ${them} out.`))) return false
  }
  // Money that a commission report has for the store's parts people, and that none of them has been given yet.
  const pot = unsharedPartsMoney()
  if (pot > 0) {
    const words = `${money(pot)} of the report’s parts money is not given to anybody yet.`
    if (!(await mayLeaveOut(`${words}\n\nSaving now leaves it out.`))) return false
  }
  if (!unassignedPayees.length) return true
  const are = unassignedPayees.length === 1 ? 'is' : 'are'
  const holding = money(sum(unassignedPayees.flatMap(({ spiff: spiffMoney, oem }) => [spiffMoney, oem])))
  const words = `${counted(unassignedPayees.length, 'payee')} from the report ${are} still unassigned, holding ${holding} between them:`
  const names = unassignedPayees.map(({ name }) => name).join(', ')
  return mayLeaveOut(`${words}\n\n${names}\n\nSaving now pays everybody else and leaves them out.`)
}

/** Asks before a save empties the week. `lines`: how many are deleted; null where nobody knows, after a save without an answer. */
const agreesToClear = ({ name }: Account, lines: number | null): Promise<boolean> =>
  rnConfirm(
    `Clear this week for ${name}?\n\n${lines ? counted(lines, 'saved line') : 'Its lines'} ${lines === 1 ? 'comes' : 'come'} off the payout list.`,
  )

/**
 * The commission reports that the counts came from: the names of their files, and the first and the last day of them all. Reports of earlier saves are
 * kept, or nobody would notice when one of them is paid again. Between the names stands a slash, because no file name contains one.
 */
function sourceFields(): Partial<Run> {
  const { REPORTS, RUNS } = spiff
  // The run that is edited names the reports of earlier saves.
  const sources = [...RUNS.slice(0, 1), ...REPORTS]
  const files = sources.flatMap(({ source_file }) => source_file ?? [])
  const firstDays = sources.flatMap(({ period_start }) => period_start ?? []).sort()
  const lastDays = sources.flatMap(({ period_end }) => period_end ?? []).sort()
  return {
    basis: REPORTS.length ? 'dms' : RUNS[0]?.basis,
    source_file: files.join(' / ') || null,
    period_start: firstDays[0],
    period_end: lastDays.at(-1),
  }
}

/** Names a box that holds something that is no number, such as 12+3, and would count as 0; blank if there is none. */
function whyUnread(): string {
  const key = boxKeys().find(key => isNoFigure(textAt(key)))
  if (!key) return whyUnreadIn('#spiffBody')
  // While a section is shut, its boxes are not on the page.
  const box = document.querySelector(`[data-key="${key}"]`)
  return whyNoNumber(box?.ariaLabel ?? `“${textAt(key)}”`, textAt(key))
}

function noteAllSaved(): void {
  spiff.DIRTY = false
  dropDraft()
  window.rnPaintSaves?.()
}

/**
 * Shows the week as somebody else has saved it, with what was typed here on top, less what is paid in another week now. Returns a message about
 * counts of which another week pays a part, or that are not in this week any more.
 */
async function mergeOthersWeek(week: Week, elsewhere: Line[]): Promise<string> {
  subtractPaidFromReport([...week.lines, ...elsewhere])
  // What another week pays now, as the texts of boxes by their keys.
  const paidElsewhere = textsOf(elsewhere)
  /** What was typed in a box, less what another week pays of it. */
  const leftOf = (key: string) => toCents(valueAt(key) - figure(paidElsewhere.get(key)!))
  // The keys of the boxes that hold unsaved text.
  const typed = unsavedKeys()
  // For each box with unsaved text that another week pays, too: what this week has left to pay; negative if the other week pays more.
  const amountsLeft = typed.filter(key => paidElsewhere.has(key)).map(leftOf)
  // If another week pays a part of what was typed in a box, the box keeps only the rest, or 0 if nothing is left.
  const textOf = (key: string) => (paidElsewhere.has(key) ? String(leftOf(key) || textAt(key, new Map())) : textAt(key))
  const keptTexts = typed
    .filter(key => !paidElsewhere.has(key) || leftOf(key) >= 0)
    .map(key => [key, textOf(key)] as const)
  // The keys of boxes in which somebody has corrected a saved count.
  const correctedKeys = typed.filter(key => !paidElsewhere.has(key) && spiff.BASE.has(key))
  fillBoxes(week)
  for (const [key, text] of keptTexts) typeIn(key, text)
  rosterPeople()
  if (hasUnsaved()) noteUnsaved()
  else noteAllSaved()
  await redraw('card')
  return [
    amountsLeft.some(left => left > 0) ? ' This week pays only the rest.' : '',
    amountsLeft.some(left => left < 0) ? ' You typed less here than was paid there: correct it in that week.' : '',
    // A count that was moved to another week, and saved again there, has a new id. It can't be told from one that was deleted.
    correctedKeys.some(key => !spiff.BASE.has(key))
      ? ' Some counts that you corrected are not in this week any more: check whether another week pays them.'
      : '',
  ].join('')
}

/** Says how many figures (services, tokens or dollars) are typed and not saved yet. `when`: “here”, or “while it saved”. */
const unsavedNote = (n: number, when: string) =>
  n > 0 &&
  html` <span class="gold">${counted(n, 'count')} typed ${when} ${n === 1 ? 'is' : 'are'} on screen and not saved yet — press Save counts again.</span>`

/** Names the people whose payouts somebody else has moved to another week. */
function movedWords(lines: Line[]): string {
  const names = [...new Set(lines.map(({ payee_name }) => payee_name))].join(', ')
  return lines.length ? ` Now paid in another week: ${names} (${totalWords(lines)}).` : ''
}

/** Says that a save has emptied the week. `gone`: how many lines were deleted; null if nobody knows. `left`: how many that no box shows were kept. */
function clearedWords(gone: number | null, left: number): string {
  const cleared = `Cleared this week${gone ? `: ${counted(gone, 'line')} removed` : ''}`
  const were = left === 1 ? 'was' : 'were'
  return left ? `${cleared} — ${left} from an earlier save that the grid cannot show ${were} kept.` : `${cleared}.`
}

/** What is said after a save in a week whose list for the bank may have been copied before. */
const bankWords = ' Copied for the bank already? Copy the payouts again.'

/** Whether somebody has copied a week's payouts of a territory for the bank, or those of a store that has moved there since. True if nobody knows. */
async function mayBeCopied(territory: string | null, p_week: string): Promise<boolean> {
  const p_territory = territory ?? undefined
  const answer = await client.rpc('rn_payouts_told', { p_week, p_territory }, { get: true })
  const copies = answer.data as { territory_id: string | null }[] | null
  return !isLive(answer) || copies!.some(({ territory_id }) => territory_id === territory)
}

/** Saves the week on screen. Returns whether that has worked. */
async function saveWeek(): Promise<boolean> {
  const account = accountWith(spiff.FOR)
  // `LINES`: the payouts that are saved for the week.
  const { SHOWN_WEEK: week, LINES } = spiff
  if (!account || !week || cardContent() === 'failed') return false
  /** Whether the card still shows the account and week that are being saved. */
  const isOpen = () => spiff.FOR === account.id && spiff.SHOWN_WEEK === week
  const sayIfOpen = (message: Markup | string, tone?: Tone) => isOpen() && tell('spiffMsg', message, tone)

  const unread = whyUnread()
  if (unread) {
    // The sums are updated a moment after the last key. The total would then replace this message.
    paintSums()
    sayIfOpen(unread)
    return false
  }
  const textsAtSave = allTexts()
  // The lines that the save sends. Those that were turned in stay as they are, and are not among them.
  const lines = linesToPay()
  // The saved lines that a box shows. Those that were not turned in are replaced.
  const linesInBoxes = savedLines().shown
  const linesToReplace = linesInBoxes.filter(line => !isTurnedIn(line))
  // How many lines the card pays after the save: new ones, and those that were turned in.
  const lineCount = lines.length + linesInBoxes.length - linesToReplace.length
  // For each earlier save that got no answer, the ids of the lines that it sent.
  const sentBefore = spiff.SENT
  // Payouts to delete because the grid's columns were set up again since they were saved; null if the person has decided not to save.
  let oldGridLines: Line[] | null = []
  if (lineCount) {
    oldGridLines = (await agreesToLeaveOut()) ? await askOldGrid(lines) : null
    if (!oldGridLines) return false
  } else if (!linesToReplace.length && !sentBefore.length) {
    if (!hasUnsaved()) noteAllSaved()
    sayIfOpen('Nothing counted yet.', 'busy')
    return !spiff.DIRTY
  } else if (!(await agreesToClear(account, sentBefore.length ? null : linesToReplace.length))) return false

  // Clears the message of the last save, which is not about this one.
  sayIfOpen('')
  spiff.SENT = [...sentBefore, idsOf(lines)]
  writeDraft()
  const replacedIds = new Set(idsOf([...linesToReplace, ...oldGridLines]))
  // `data`: the week as it is on file now.
  const { data, error, status } = await withButtonOff('spiffSave', 'Saving…', () =>
    client.rpc('rn_spiff_save', {
      p_run: { account_id: account.id, week_ending: week, run_date: rnToday(), ...sourceFields() },
      p_lines: lines,
      p_seen: [[...replacedIds], ...sentBefore],
      p_kept: idsOf(LINES).filter(id => !replacedIds.has(id)),
    }),
  )
  if (error) {
    if (status && isOpen()) spiff.SENT = sentBefore
    sayIfOpen(whyNot('', error.message, 'Press Save counts again: nobody is paid twice.'))
    return false
  }
  const weekNow = data as unknown as SaveAnswer
  if (weekNow.moved) {
    if (!isOpen()) return false
    const { elsewhere = [] } = weekNow
    // What to tell the person about counts that another week pays.
    const left = await mergeOthersWeek(weekNow, elsewhere)
    sayIfOpen(
      html`This week was changed elsewhere.${movedWords(elsewhere)}${left}${unsavedNote(unsavedKeys().length, 'here')}`,
    )
    return false
  }
  // The card may show another account or week by now. Then its boxes and messages are left alone.
  if (!isOpen()) return true
  const isForBank = lines.some(({ method }) => method !== 'cash')
  let doneWords = lineCount
    ? `Saved ${counted(lineCount, 'line')}.`
    : clearedWords(sentBefore.length ? null : linesToReplace.length, weekNow.lines.length)
  const sayDone = () => sayIfOpen(html`${doneWords}${unsavedNote(unsavedKeys().length, 'while it saved')}`, 'ok')
  showSavedWeek(weekNow, textsAtSave)
  sayDone()
  const [isCopied] = await Promise.all([
    lineCount > 0 && isForBank && week < rnToday() && mayBeCopied(account.territory_id, week),
    refresh(account),
  ])
  if (isCopied) doneWords += bankWords
  // `refresh` has redrawn the card, and its total has replaced the message. Another act may have said something meanwhile: that stays.
  if ($('spiffMsg').matches('.entry')) sayDone()
  return true
}

/** The save that is under way, and whether it has worked; null between saves. */
let runningSave: Promise<boolean> | null = null
/** Begins a save, or joins the one that is under way. */
const startSave = () =>
  (runningSave ??= untilIdle()
    // Waits for a reading that is under way: until it ends, the boxes may belong to another week.
    .then(() => lockReportDuring(saveWeek()))
    .finally(() => {
      runningSave = null
    }))

/**
 * Saves the counts, one save at a time. A second press waits for the first save, and then saves what was typed since. Returns whether everything is
 * saved.
 */
export async function saveCounts(): Promise<boolean> {
  // Whether an earlier press is still saving.
  const isSecond = !!runningSave
  const landed = await startSave()
  if (isSecond && landed && spiff.DIRTY) await startSave()
  return !spiff.DIRTY
}
