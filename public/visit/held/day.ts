// If this device's clock was wrong, a held call may have a wrong date, or a sale an uncertain time. Before the call is sent, the rep is asked for the
// right day or time.
import { rnAsksItsDay, rnAsksItsTime, rnDaysOf, rnOutbox, type HeldDocuments, type Job } from '../../data/index.ts'
import { askChoice, boxOf } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { html } from '../../theme/index.ts'
import { mdOf } from '../figures.ts'

/**
 * Asks on which day a held call was, or when the store signed, and corrects the date. `paper`: the documents that are held with the call. Answers
 * false when the rep gives no answer, or the device could not keep it.
 */
export async function askDay(job: Job, paper?: HeldDocuments): Promise<boolean> {
  const { account, visit_date: datedOn } = job.label
  const today = rnToday()
  const isSigned = paper?.payload.docs?.some(({ ink }) => ink)
  // Whether the rep is asked at what time the store signed, and whether the rep is asked on which day the call was.
  const asksTime = !!paper && rnAsksItsTime(paper)
  const asksDay = rnAsksItsDay(job)
  // The days on which the held work can have been done, latest first.
  const possible = rnDaysOf(job)
  // The date that the call has now is offered as well, unless it is in the future, or in a year like 1970, at which a clock without power starts.
  const own = datedOn < '2000' || datedOn > today ? [] : [datedOn]
  // The days that the rep can choose from.
  const days = new Set(asksDay ? [today, ...possible, ...own] : possible.filter(day => day >= datedOn))
  const title = asksDay ? `Which day was the call at ${account}?` : `When did ${account} sign?`
  const dated = html`It is dated <b>${mdOf(datedOn)}</b>, and today is <b>${mdOf(today)}</b>. ${
    paper && `Its documents${isSigned ? ', signed ones too,' : ''} get the same date.`
  }`
  const time = html`<label class="f">About what time did the store sign? The van's count depends on it. <input id="askTime" type="time"></label>`
  // Asks again, with a message (`missing`), until the time is there, too.
  for (let missing = ''; ; missing = 'Type the time, too.') {
    const day = await askChoice(
      title,
      html`<p>${asksDay ? dated : "This device's clock was wrong then."}</p>${asksTime && time}<p class="msg">${missing}</p>`,
      [...days].map(one => ({ answer: one, words: one === today ? `Today, ${mdOf(one)}` : mdOf(one), isCostly: true })),
      'Not now',
    )
    if (!day) return false
    const at = asksTime && boxOf('askTime').value
    if (!asksTime || at) return rnOutbox.moveToDay(job, day, at ? Date.parse(`${day}T${at}`) : undefined)
  }
}
