// The one dialog that puts a notice on the reps' calendars, changes it and takes it off again.
import { noAnswer, NOT_ALLOWED, REMOVE_AGAIN, saveRows, whyNot, type Client, type Row } from '../../data/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import { usDay } from '../figures.ts'
import { openDialog } from './overlay.ts'
import { rnToday } from '../dates/dates.ts'
import { followFirstDay } from '../dates/last-day.ts'
import { daysFrom, RN_REPEAT_WORDS, rnRepeatWords, type ManagerGroup } from '../dates/repeats.ts'

/** A notice on the reps' calendars. `territory_ids`: null if it is for every territory. */
export type Notice = Pick<
  Row<'rn_calendar_events'>,
  'id' | 'title' | 'note' | 'from_date' | 'to_date' | 'territory_ids' | 'repeat' | 'repeat_until'
>

export interface NoticeOptions {
  distributorId: string
  /** The territories to offer. */
  terrs: { id: string; name: string }[]
  /** Sales managers with their territories. Each gets a button that ticks these. */
  groups?: ManagerGroup[]
  /** The notice to change; without it a new one is made. */
  notice?: Notice | null
  /** The day that a new notice is for, unless somebody changes it. */
  date?: string | null
  /** Whether the person is a sales manager, who may put up notices for their own territories only. */
  mine?: boolean
}

/**
 * What became of a notice. `edited`: whether the notice existed before. `forWho`, `when`: its territories and its days, in words. `plural`: whether
 * it is on more than one calendar.
 */
export type NoticeResult =
  | { action: 'saved'; edited: boolean; title: string; forWho: string; when: string; plural: boolean }
  | { action: 'deleted'; title: string }
  | { action: 'cancel' }

/** The message in which the page says what the person has done in the dialog. */
export function noticeOutcome(result: Exclude<NoticeResult, { action: 'cancel' }>): string {
  if (result.action === 'deleted') return `Took "${result.title}" off the calendars.`
  const { edited, title, plural, forWho, when } = result
  return `${edited ? 'Updated' : 'Put'} "${title}" on the calendar${plural ? 's' : ''} for ${forWho}, ${when}.`
}

/** How many days a repeating notice may run at most. A longer one would still run when its next repetition begins. */
const maxDaysFor: Record<string, number> = { weekly: 7, biweekly: 14, monthly: 28 }
const repeatChoices = {
  '': 'Does not repeat',
  weekly: 'Every week',
  biweekly: 'Every 2 weeks',
  monthly: 'Every month, same day',
}

const notAllowed = 'this login may not change this notice'

const namesOf = (terrs: NoticeOptions['terrs'], ids: string[]) =>
  terrs
    .filter(({ id }) => ids.includes(id))
    .map(({ name }) => name)
    .join(', ')

/** The boxes for the notice's words and days. */
const fields = ({ notice, date }: NoticeOptions): Markup => html`<div class="fields">
  <label class="f wide">Notice <input name="title" value="${notice?.title}" placeholder="what the reps should see on the day"></label>
  <label class="f">First day <input name="from" type="date" value="${notice?.from_date ?? date ?? rnToday()}"></label>
  <label class="f">Last day <input name="to" type="date" value="${notice?.to_date ?? date ?? rnToday()}"></label>
  <label class="f wide">Details (optional, shown on hover)
    <input name="note" value="${notice?.note}" placeholder="where, what time, what to bring"></label>
  <label class="f">Repeats <select name="repeat">${Object.entries(repeatChoices).map(
    ([value, words]) =>
      html`<option value="${value}"${value === (notice?.repeat ?? '') && html` selected`}>${words}</option>`,
  )}</select></label>
  <label class="f" data-repeats>Until (optional) <input name="until" type="date" value="${notice?.repeat_until}"></label>
  <p class="sub wide" data-repeats>The same days come round again; editing or removing this notice does the whole series.</p>
</div>`

/** The boxes to tick for the territories that the notice is for. */
function territories({ terrs, groups = [], notice, mine }: NoticeOptions): Markup {
  /** The ids of the territories whose boxes are ticked at first. */
  const ticked = notice?.territory_ids ?? (mine ? terrs.map(({ id }) => id) : [])
  const tickBox = (words: string, value: string, on: boolean, name = 'terr') =>
    html`<label class="tick"><input type="checkbox" name="${name}" value="${value}"${on && html` checked`}> <span>${words}</span></label>`
  return html`
    ${mine ? html`<p class="sub">Your territories — untick any it is not for.</p>` : tickBox('Every territory', '', !notice?.territory_ids, 'all')}
    <div class="terrs">
      <div class="row">
        <button type="button" class="btn sm" data-tick="all">Tick all</button><button type="button" class="btn sm" data-tick="none">Untick all</button>
        ${groups.map(
          (
            { name, ids },
            i,
          ) => html`<button type="button" class="btn sm" data-tick="${i}" title="${namesOf(terrs, ids)}">
          ${name}${/s$/i.test(name) ? '’' : '’s'} territories</button>`,
        )}
      </div>
      <div class="ticks">${terrs.map(({ id, name }) => tickBox(name, id, ticked.includes(id)))}</div>
    </div>`
}

/** Opens the dialog for a notice, and answers what became of the notice. */
export function rnNoticeDialog(client: Client, given: NoticeOptions): Promise<NoticeResult> {
  const options = { ...given, terrs: given.terrs.toSorted((one, other) => one.name.localeCompare(other.name)) }
  /** `mine`: whether the person may put up notices only for their own territories. */
  const { notice, mine = false, groups = [] } = options
  /** The notice's id, made when the dialog opens. So a second press on Save, after a lost answer, finds the notice that the first press has made. */
  const id = notice?.id ?? crypto.randomUUID()
  const dialog = openDialog<NoticeResult>('rnNotice', {
    title: notice ? 'Edit notice' : 'New notice',
    result: { action: 'cancel' },
    content: html`<p class="sub">It appears at the top of each day it covers, on every calendar it is for.</p>
      ${fields(options)}<hr>${territories(options)}`,
    buttons: html`${notice && html`<button type="button" class="btn" name="remove">Remove</button><span class="spacer"></span>`}
      <button type="button" class="btn" name="cancel">Cancel</button>
      <button type="button" class="btn go" name="save">${notice ? 'Save the changes' : 'Put it on the calendars'}</button>`,
  })
  const { panel, part, say } = dialog
  /** The dialog's boxes. `all` is ticked if the notice is for every territory. */
  const [title, note, all, repeat] = [part('title'), part('note'), part('all'), part<HTMLSelectElement>('repeat')]
  const [from, to, until] = [part('from'), part('to'), part('until')]
  /** The boxes to tick for single territories. */
  const ticks = [...panel.querySelectorAll<HTMLInputElement>('[name=terr]')]
  /** Whether the notice is for every territory. */
  const forAll = () => !mine && all.checked

  function showFields(): void {
    for (const field of panel.querySelectorAll<HTMLElement>('[data-repeats]')) field.hidden = !repeat.value
    panel.querySelector<HTMLElement>('.terrs')!.hidden = forAll()
  }

  /** The row as it is typed into the form, or what is wrong with it, and in which box. */
  function readForm() {
    const tickedIds = ticks.filter(({ checked }) => checked).map(({ value }) => value)
    const row = {
      title: title.value.trim(),
      note: note.value.trim() || null,
      from_date: from.value,
      to_date: to.value || from.value,
      territory_ids: forAll() ? null : tickedIds,
      repeat: repeat.value || null,
      repeat_until: (repeat.value && until.value) || null,
    }
    /** How many days the notice may run at most; undefined if it doesn't repeat. */
    const maxDays = maxDaysFor[repeat.value]
    if (!row.title) return { why: 'What should the reps see?', where: title }
    if (!row.from_date) return { why: 'Which day does it start?', where: from }
    if (row.to_date < row.from_date) return { why: 'The last day is before the first.', where: to }
    if (row.territory_ids && !tickedIds.length) return { why: 'Tick at least one territory, or every territory.' }
    if (maxDays && daysFrom(row.from_date, row.to_date) >= maxDays) {
      return {
        why: `A notice that repeats ${RN_REPEAT_WORDS[repeat.value]} cannot run longer than ${maxDays} days, or it would overlap itself.`,
      }
    }
    if (row.repeat_until && row.repeat_until < row.from_date)
      return { why: 'The until date is before the first day.', where: until }
    return row
  }

  /** Saves the notice. Answers why that failed, or null. */
  async function write(row: object): Promise<string | null> {
    const rest = notice ? undefined : { distributor_id: options.distributorId }
    const answer = await saveRows(client, 'rn_calendar_events', [{ key: { id }, now: row, known: notice ?? {}, rest }])
    if (!answer.status) return noAnswer()
    if (answer.error?.code === 'deleted') return 'Somebody has taken this notice off the calendars.'
    return answer.error && (answer.error.message === NOT_ALLOWED ? notAllowed : answer.error.message)
  }

  async function save(): Promise<void> {
    say('')
    const row = readForm()
    if ('why' in row) {
      say(row.why)
      return row.where?.focus()
    }
    const why = await dialog.whileSaving(() => write(row))
    if (why) return say(why)
    const dayWords = [row.from_date, row.to_date].map(usDay)
    const repeatWords = rnRepeatWords(row)
    dialog.result = {
      action: 'saved',
      edited: !!notice,
      title: row.title,
      forWho: row.territory_ids ? namesOf(options.terrs, row.territory_ids) : 'every territory',
      when: [[...new Set(dayWords)].join(' – '), repeatWords].filter(Boolean).join(', '),
      plural: row.territory_ids?.length !== 1,
    }
    dialog.close()
  }

  async function remove({ id, title, note, from_date, to_date }: Notice): Promise<void> {
    if (!confirm(`Take "${title}" off the calendars?`)) return
    say('')
    const row = { key: { id }, now: null, known: { title, note, from_date, to_date } }
    const { error } = await dialog.whileSaving(() =>
      saveRows(client, 'rn_calendar_events', [row], undefined, REMOVE_AGAIN),
    )
    const why = error && (error.message === NOT_ALLOWED ? notAllowed : error.message)
    if (why) return say(whyNot('', why))
    dialog.result = { action: 'deleted', title }
    dialog.close()
  }

  followFirstDay(from, to)
  repeat.addEventListener('change', showFields)
  all?.addEventListener('change', showFields)
  for (const button of panel.querySelectorAll<HTMLElement>('[data-tick]')) {
    const which = button.dataset.tick!
    const group = groups[Number(which)]
    button.addEventListener('click', () => {
      for (const tick of ticks) tick.checked = group ? tick.checked || group.ids.includes(tick.value) : which === 'all'
    })
  }
  part('save').addEventListener('click', () => void save())
  if (notice) part('remove').addEventListener('click', () => void remove(notice))
  showFields()
  title.focus()
  return dialog.closed
}
