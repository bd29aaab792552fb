// The dialog that asks for days off, always for the person who has signed in. The request goes to the people who approve time off.
import { isLive, noAnswer } from '../../data/index.ts'
import { boxOf, client, tell, typedIn } from '../../page/index.ts'
import { closeModal, daysFrom, followFirstDay, openModal, RN_REQ_WORDS, rnToday } from '../../session/index.ts'
import { $, assign, counted } from '../../theme/index.ts'
import { sayMissing, whileWriting } from '../form.ts'
import { say } from '../message.ts'
import { page } from '../state.ts'
import { fromTo, shortDay } from '../words.ts'
import { loadTimeOff } from './requests.ts'

/** The first and the last day off. */
interface DaysOff {
  from_date: string
  to_date: string
}

/**
 * The id of the request for time off, the days it was sent for, and whether an answer to it was lost. The id stays the same until the days change: when
 * an answer is lost and the button is pressed again, there is still only one request.
 */
let request = { id: '', days: '', isLost: false }

function openTimeOff(day: string | null = null): void {
  const today = rnToday()
  const first = day && day >= today ? day : today
  request = { id: '', days: '', isLost: false }
  $('offFor').textContent =
    `Sent to whoever approves time off for territory ${page.TERR!.name}. ` +
    'Nothing on the week moves until it is approved, and then Move calls… clears the days.'
  for (const id of ['offFrom', 'offTo']) assign(boxOf(id), { min: today, value: first })
  boxOf('offReason').value = ''
  tell('offMsg', '')
  openModal('mOff', $('offReason'))
}

const NOT_SENT = 'No connection — nothing was sent. A request is not held for later.'

/**
 * This person's requests for time off on these days that are waiting or approved. They are read anew each time: another tab may have sent one, or
 * somebody has decided.
 */
const openRequests = ({ from_date, to_date }: DaysOff) =>
  client
    .from('rn_time_off')
    .select('id, from_date, to_date, status')
    .eq('territory_id', page.TERR!.id)
    .eq('requested_by', page.ME!.id!)
    .in('status', ['requested', 'approved'])
    .lte('from_date', to_date)
    .gte('to_date', from_date)
    .order('from_date')

/** Sends the request for time off. Answers null, or why it was not sent. */
async function sendRequest(days: DaysOff): Promise<string | null> {
  /** The requests for these days that the person has sent already. */
  const before = await openRequests(days)
  if (!isLive(before)) return (before.status && before.error?.message) || (request.isLost ? noAnswer() : NOT_SENT)
  const [otherRequest] = before.data!
  if (otherRequest?.id === request.id) return null
  if (otherRequest) {
    void loadTimeOff('draw')
    const range = `${shortDay(otherRequest.from_date)}–${shortDay(otherRequest.to_date)}`
    return `You already have time off ${RN_REQ_WORDS[otherRequest.status]} covering ${range}.`
  }
  const { error, status } = await client
    .from('rn_time_off')
    .insert({
      id: request.id,
      distributor_id: page.ME!.distributor_id!,
      territory_id: page.TERR!.id,
      requested_by: page.ME!.id!,
      ...days,
      reason: typedIn('offReason') || null,
    })
    .select('id')
  // 23505: there is a row with this id. The browser has sent the request twice by itself, and the first one has arrived.
  if (!error || error.code === '23505') return null
  if (status) return error.message
  request.isLost = true
  /** Tells whether the request has arrived, although it had no answer. */
  const after = await openRequests(days)
  return after.data?.some(({ id }) => id === request.id) ? null : noAnswer()
}

async function askTimeOff(): Promise<void> {
  const from_date = boxOf('offFrom').value
  const to_date = boxOf('offTo').value || from_date
  if (!from_date) return sayMissing('offMsg', 'Which day does it start?', 'offFrom')
  if (to_date < from_date) return sayMissing('offMsg', 'The last day is before the first.', 'offTo')
  /** The first and the last day as one text, to notice when the next press is for other days. */
  const days = `${from_date} ${to_date}`
  if (request.days !== days) request = { id: crypto.randomUUID(), days, isLost: false }
  tell('offMsg', 'Sending…', 'busy')
  const why = await whileWriting('mOff', () => sendRequest({ from_date, to_date }))
  if (why) return tell('offMsg', why)
  closeModal('mOff')
  await loadTimeOff('draw')
  say(
    `Asked for ${counted(daysFrom(from_date, to_date) + 1, 'day')} off, ${fromTo(from_date, to_date)} — waiting for your manager. ` +
      'The calls on those days stay put until you move them.',
  )
}

export function wireTimeOff(): void {
  $('offBtn').addEventListener('click', () => openTimeOff(page.SEL))
  followFirstDay(boxOf('offFrom'), boxOf('offTo'))
  $('offSend').addEventListener('click', () => void askTimeOff())
  $('offCancel').addEventListener('click', async () => {
    closeModal('mOff')
    // A request that had no answer may have arrived all the same, so the requests are read again.
    if (request.days) await loadTimeOff('draw')
  })
}
