// A wrong clock has dated a call on a day that can't be, or on one of several, or a sale at a time that nobody can tell. Before it is sent, whoever
// made it says when it was.
import { rnAsksItsDay, rnAsksItsTime, rnDaysOf, rnOutbox, type HeldDocuments, type Job } from '../../data/index.ts'
import { askChoice, boxOf } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { html } from '../../theme/index.ts'
import { mdOf } from '../figures.ts'

/** `paper`: what waits with it. Answers false when nobody has said so, or the device did not take it. */
export async function settleDay(job: Job, paper?: HeldDocuments): Promise<boolean> {
  const { account, visit_date: was } = job.label
  const today = rnToday()
  const isSigned = paper?.payload.docs?.some(({ ink }) => ink)
  const isTimed = !!paper && rnAsksItsTime(paper)
  const asksDay = rnAsksItsDay(job)
  const possible = rnDaysOf(job)
  // No book holds a year like 1970, and no call has been on a day to come.
  const own = was < '2000' || was > today ? [] : [was]
  const days = new Set(asksDay ? [today, ...possible, ...own] : possible.filter(day => day >= was))
  const title = asksDay ? `Which day was the call at ${account}?` : `When did ${account} sign?`
  const dated = html`It is dated <b>${mdOf(was)}</b>, and today is <b>${mdOf(today)}</b>. ${
    paper && `Its documents${isSigned ? ', signed ones too,' : ''} get the same date.`
  }`
  const time = html`<label class="f">About what time did the store sign? The van's count depends on it. <input id="askTime" type="time"></label>`
  for (let missing = ''; ; missing = 'Type the time, too.') {
    const day = await askChoice(
      title,
      html`<p>${asksDay ? dated : "This device's clock was wrong then."}</p>${isTimed && time}<p class="msg">${missing}</p>`,
      [...days].map(one => ({ answer: one, words: one === today ? `Today, ${mdOf(one)}` : mdOf(one), costs: true })),
      'Not now',
    )
    if (!day) return false
    const at = isTimed && boxOf('askTime').value
    if (!isTimed || at) return rnOutbox.date(job, day, at ? Date.parse(`${day}T${at}`) : undefined)
  }
}
