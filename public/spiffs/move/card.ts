// Lists the week's runs: what each store has entered. A run can be moved to another week, whole or only with some of its people.
import { tell } from '../../page/index.ts'
import { money, rnAddDays, usDate } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import { sumPaid } from '../bank/rows.ts'
import { nameOf, page, whenChanged } from '../state.ts'
import { moveRun, sayUnansweredMove } from './move.ts'
import { moveLabel, runRows, whoSummary, type PersonOnRun, type RunRow } from './runs.ts'

/** The ids of the runs that are unfolded. Like the ticks and the typed weeks, they are kept when the week is read again. */
const openRuns = new Set<string>()
/** By the run's id: the people who are ticked on it, by their `key`. */
const tickedPeople = new Map<string, Set<string>>()
/** By the run's id: the week that was typed to move the run to. */
const typedWeeks = new Map<string, string>()

/** The runs in the table. */
let runsShown: RunRow[] = []

/** The people who are ticked on a run, by their `key`. */
const tickedOn = (run: string): Set<string> => {
  const own = tickedPeople.get(run) ?? new Set()
  tickedPeople.set(run, own)
  return own
}

const personHtml = (
  run: string,
  { key, name, lines }: PersonOnRun,
) => html`<tr class="person" data-of="${run}"${!openRuns.has(run) && html` hidden`}>
  <td colspan="2"><label class="tick"><input type="checkbox" value="${key}"${tickedOn(run).has(key) && html` checked`}> <span>${name}</span></label></td>
  <td class="n">${lines.length}</td><td class="n">${money(sumPaid(lines))}</td><td colspan="2"></td>
</tr>`

function rowHtml({ run: { id, account_id, week_ending: filed }, people, lines }: RunRow) {
  const name = nameOf(account_id)
  const { count, names } = whoSummary(lines)
  const isOpen = openRuns.has(id)
  return html`<tr data-run="${id}">
    <td><button type="button" class="plain opener" aria-expanded="${isOpen}" title="${openerTitle(isOpen)}">${name}</button>${
      filed !== page.WEEK && html` <small class="gold nowrap">filed under ${usDate(filed)}</small>`
    }</td>
    <td>${count ? html`<b>${count}</b> · ${names}` : html`<span class="muted">no lines</span>`}</td>
    <td class="n">${lines.length}</td>
    <td class="n">${money(sumPaid(lines))}</td>
    <td><input type="date" aria-label="Move ${name} to the week ending" value="${typedWeeks.get(id) ?? rnAddDays(page.WEEK, -7)}" autocomplete="off"></td>
    <td><button type="button" class="btn sm" data-move>${moveLabel(tickedOn(id).size, people.length)}</button></td>
  </tr>${people.map(person => personHtml(id, person))}`
}

const openerTitle = (isOpen: boolean) => (isOpen ? 'Close' : 'Open it to tick who to move')

function drawRuns(): void {
  runsShown = page.ORG ? [] : runRows(page.RUNS, page.LINES)
  // People who are no longer on a run lose their tick there.
  for (const { run, people } of runsShown)
    tickedPeople.set(run.id, new Set(people.map(({ key }) => key).filter(key => tickedOn(run.id).has(key))))
  // A run's box doesn't keep a typed week that is now on the screen: usually the run was moved there, and is in that week already.
  for (const [run, week] of typedWeeks) if (week === page.WEEK) typedWeeks.delete(run)
  tell('moveMsg', '')
  $('cMove').hidden = !runsShown.length
  draw($('moveRows'), html`${runsShown.map(rowHtml)}`)
}

/** The run that an element in the table belongs to. */
const runIdAt = (within: Element): string => {
  const { run, of } = within.closest('tr')!.dataset
  return run ?? of!
}
const rowOfRun = (run: string) => $('moveRows').querySelector<HTMLTableRowElement>(`[data-run="${run}"]`)!

function toggleRun(opener: HTMLElement): void {
  const run = runIdAt(opener)
  const isOpen = !openRuns.delete(run)
  if (isOpen) openRuns.add(run)
  opener.ariaExpanded = String(isOpen)
  opener.title = openerTitle(isOpen)
  for (const person of $('moveRows').querySelectorAll<HTMLElement>(`[data-of="${run}"]`)) person.hidden = !isOpen
}

function onTick({ value, checked }: HTMLInputElement, run: string): void {
  if (checked) tickedOn(run).add(value)
  else tickedOn(run).delete(value)
  const { people } = runsShown.find(row => row.run.id === run)!
  rowOfRun(run).querySelector('[data-move]')!.textContent = moveLabel(tickedOn(run).size, people.length)
}

export function wireMove(): void {
  whenChanged(['week'], drawRuns)
  whenChanged(['week'], sayUnansweredMove)
  $('moveRows').addEventListener('click', event => {
    const button = (event.target as Element).closest<HTMLElement>('button')
    if (button?.matches('.opener')) toggleRun(button)
    if (!button?.matches('[data-move]')) return
    const run = runIdAt(button)
    void moveRun(
      runsShown.find(row => row.run.id === run)!,
      tickedOn(run),
      rowOfRun(run).querySelector('input')!,
    )
  })
  $('moveRows').addEventListener('input', event => {
    const box = event.target as HTMLInputElement
    if (box.type === 'date') typedWeeks.set(runIdAt(box), box.value)
    else onTick(box, runIdAt(box))
  })
}
