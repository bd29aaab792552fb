// The bar above the list of accounts that says how many calls have an impossible date. In its table each of them is corrected or deleted.
import { amendRow, forIds, isLive, momentAfter, NO_SIGNAL, rnFetchAll, sayValueNow, whyNot } from '../../data/index.ts'
import { client, deleteRefusal, newest, tell, type Tone } from '../../page/index.ts'
import { rnToday, rnVisitDateCheck } from '../../session/index.ts'
import { $, counted, draw, html, rnConfirm } from '../../theme/index.ts'
import { readCalls } from '../list/calls.ts'
import { distributorRules } from '../load.ts'
import { accountWith, page, whenChanged } from '../state.ts'
import { doubtRow, doubtsAmong, dUS, type Doubt, type Visit } from './doubts.ts'

/** The calls in the table: those whose date or week ending can't be true. */
let DATECHK: Doubt[] = []

const say = (words: string, tone?: Tone) => tell('checkMsg', words, tone)

/** Reads the calls whose date or week ending is unusual. `doubtsAmong` then leaves out those that may be right all the same. */
async function readDoubtfulVisits() {
  await distributorRules
  return forIds(
    page.ACCTS.map(({ id }) => id),
    some =>
      rnFetchAll(() =>
        client
          .from('rn_doubtful_visits')
          .select('id, account_id, visit_date, week_ending, updated_at')
          .in('account_id', some),
      ),
  )
}

/** Reads the calls that are dated wrong, and draws the bar that tells of them. If the reading fails, the bar stays as it was. */
const loadDateChecks = newest(readDoubtfulVisits, ({ data, error }) => {
  if (error) return false
  DATECHK = doubtsAmong(data as Visit[], id => accountWith(id)?.name ?? 'this account', rnToday())
  renderDateChecks()
})

const isTableOpen = () => !$('checks').hidden

function renderDateChecks(): void {
  $('dateChecks').hidden = !DATECHK.length
  draw(
    $('checkCount'),
    html`<b>${counted(DATECHK.length, 'visit')} in this territory</b>
    have a date that cannot be right — most often a year typed wrong on the runsheet.`,
  )
  $('review').textContent = isTableOpen() ? 'Hide' : 'Review'
  draw($<HTMLTableElement>('checks').tBodies[0]!, html`${isTableOpen() && DATECHK.map(doubtRow)}`)
}

/** Takes a call that was corrected or deleted out of the table. `words` tell the person what was done. */
async function takeOffList(id: string, words: string): Promise<void> {
  DATECHK = DATECHK.filter(({ visit }) => visit.id !== id)
  renderDateChecks()
  say(words, 'ok')
  await readCalls()
}

/** Gives a call another date and week ending, unless these can't be true either. */
async function fixVisitDate(
  { id, updated_at, ...known }: Visit,
  visit_date: string,
  week_ending: string | null,
): Promise<void> {
  const stillWrong = rnVisitDateCheck(visit_date, week_ending)
  if (stillWrong) return say(`${dUS(visit_date)} under ${dUS(week_ending)} still cannot be right: ${stillWrong.why}.`)
  // A new `updated_at` makes the correction count as a save of the call. Without it, a count sheet that is open elsewhere would put the wrong date
  // back.
  const along = { updated_at: momentAfter(updated_at) }
  const row = { key: { id }, now: { visit_date, week_ending }, known, along }
  const answer = await amendRow(client, 'rn_visits', row, (field, stands) =>
    sayValueNow(field === 'visit_date' ? 'the date' : 'the week', dUS(stands as string | null)),
  )
  if (answer.error) return say(whyNot('Not saved', answer.error.message))
  if (!answer.data?.length) return say('Not saved: the visit could not be changed from this login.')
  await takeOffList(id, `Saved: ${dUS(visit_date)} under week ending ${dUS(week_ending)}.`)
}

async function deleteVisit({ visit: { id, visit_date }, accountName }: Doubt): Promise<void> {
  const paperAnswer = await client.from('rn_invoices').select('id').eq('visit_id', id).limit(1)
  if (!isLive(paperAnswer)) return say(`Not deleted: ${paperAnswer.error?.message ?? NO_SIGNAL}`)
  if (paperAnswer.data!.length)
    return say('This call has paper on it, so it is not deleted — correct its date instead.')
  const { count: lineCount } = await client
    .from('rn_visit_lines')
    .select('id', { count: 'exact', head: true })
    .eq('visit_id', id)
  const question = `Delete the call dated ${dUS(visit_date)} at ${accountName}, and its ${counted(lineCount ?? 0, 'line')}?`
  if (!(await rnConfirm(`${question}\n\nOnly for a call that never happened. It cannot be undone.`))) return

  const table = () => client.from('rn_visits')
  // oxlint-disable-next-line fieldhand/one-way -- deletes a whole call after a question
  const answer = await table().delete().eq('id', id).select('id')
  const why = await deleteRefusal(answer, 1, () => table().select('id').eq('id', id))
  if (why !== null)
    return say(
      answer.error
        ? whyNot('Not deleted', answer.error.message)
        : 'Not deleted: the visit could not be deleted from this login.',
    )
  await takeOffList(id, 'Deleted.')
}

/** Handles a press in the table: on proposed dates, on Save for dates that were typed, or on Delete. */
async function pressInRow(button: HTMLButtonElement): Promise<void> {
  const row = button.closest<HTMLElement>('[data-id]')!
  const doubt = DATECHK.find(({ visit }) => visit.id === row.dataset.id)!
  // The proposed dates that a button gives to the call. The buttons Save and Delete have none.
  const { date, week } = button.dataset
  const typed = (box: string) => row.querySelector<HTMLInputElement>(box)!.value
  button.disabled = true
  if (date) await fixVisitDate(doubt.visit, date, week || null)
  else if (button.matches('[data-delete]')) await deleteVisit(doubt)
  else if (typed('.date')) await fixVisitDate(doubt.visit, typed('.date'), typed('.week') || null)
  else say('Type the date the call was made.')
  button.disabled = false
}

export function wireDateChecks(): void {
  whenChanged(['read'], () => void loadDateChecks())
  $('review').addEventListener('click', () => {
    $('checks').hidden = isTableOpen()
    renderDateChecks()
  })
  $('checks').addEventListener('click', event => {
    const button = (event.target as Element).closest('button')
    if (button) void pressInRow(button)
  })
}
