// A wrong clock has dated a call on a day that can't be, or on one of several. Before it is sent, whoever made it says which day it was.
import { rnDaysOf, rnOutbox, type HeldDocuments, type HeldVisit } from '../../data/index.ts'
import { askChoice } from '../../page/index.ts'
import { rnToday } from '../../session/index.ts'
import { html } from '../../theme/index.ts'
import { mdOf } from '../figures.ts'

/** `paper`: what waits with it. Answers false when nobody has said so, or the device did not take it. */
export async function settleDay(call: HeldVisit, paper?: HeldDocuments): Promise<boolean> {
  const was = call.payload.head.visit_date
  const today = rnToday()
  const isSigned = paper?.payload.docs?.some(({ ink }) => ink)
  // No book holds a year like 1970.
  const days = new Set([today, ...rnDaysOf(call), ...(was < '2000' ? [] : [was])])
  const answer = await askChoice(
    `Which day was the call at ${call.label.account}?`,
    html`It is dated <b>${mdOf(was)}</b>, and today is <b>${mdOf(today)}</b>. ${
      paper && `Its documents${isSigned ? ', signed ones too,' : ''} get the same date.`
    }`,
    [...days].map(day => ({ answer: day, words: day === today ? `Today, ${mdOf(day)}` : mdOf(day), costs: true })),
    'Not now',
  )
  return !!answer && rnOutbox.date(call, answer)
}
