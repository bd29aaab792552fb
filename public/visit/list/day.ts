// A clock that was ahead has dated a call on a day that is still to come. Before it is sent, whoever made it says which day it was.
import { rnOutbox, rnTrueNow, type HeldDocument, type HeldDocuments, type HeldVisit } from '../../data/index.ts'
import { askChoice } from '../../page/index.ts'
import { rnBookedWeek, rnToday } from '../../session/index.ts'
import { html } from '../../theme/index.ts'
import { mdOf } from '../figures.ts'

/** What was dated with the call follows it to its day, and into that day's week. A week that somebody typed stays. */
function redated<Dated extends object>(row: Dated, was: string, day: string): Dated {
  const dated = row as Record<string, unknown>
  const name = ['visit_date', 'doc_date', 'received_on'].find(one => dated[one] === was)
  if (!name) return row
  const isBooked = !dated.week_ending || dated.week_ending === rnBookedWeek(was)
  return { ...row, [name]: day, ...(isBooked && { week_ending: rnBookedWeek(day) }) }
}

const redatedPaper = ({ head, payment, submit, ...doc }: HeldDocument, was: string, day: string): HeldDocument => ({
  ...doc,
  head: redated(head, was, day),
  payment: payment && redated(payment, was, day),
  submit: submit && redated(submit, was, day),
})

/** `paper`: what waits with it. Answers false when nobody has said so, or the device did not take it. */
export async function settleDay({ id, label, payload }: HeldVisit, paper?: HeldDocuments): Promise<boolean> {
  const was = payload.head.visit_date
  const today = rnToday(rnTrueNow())
  const isSigned = paper?.payload.docs?.some(({ ink }) => ink)
  const answer = await askChoice(
    `Which day was the call at ${label.account}?`,
    html`It is dated <b>${mdOf(was)}</b>, and today is <b>${mdOf(today)}</b>. ${
      paper && `Its documents${isSigned ? ', signed ones too,' : ''} get the same date.`
    }`,
    [
      { answer: 'today', words: `Today, ${mdOf(today)}`, costs: true },
      { answer: 'then', words: mdOf(was), costs: true },
    ],
    'Not now',
  )
  if (!answer) return false
  // Another tab may have changed either meanwhile.
  const [call, docs] = [await rnOutbox.get(id), paper && (await rnOutbox.get(paper.id))]
  if (call?.kind !== 'visit-save') return false
  if (answer === 'then') return !!(await rnOutbox.update({ ...call, isSure: true }))
  // The paper first: cut off in between, the call asks again.
  if (docs?.kind === 'invoice') {
    const redatedDocs = docs.payload.docs?.map(doc => redatedPaper(doc, was, today))
    const dated = { label: { ...docs.label, visit_date: today }, payload: { ...docs.payload, docs: redatedDocs } }
    if (!(await rnOutbox.update({ ...docs, ...dated }))) return false
  }
  const { head, saves } = call.payload
  const dated = {
    head: redated(head, was, today),
    saves: saves?.map(save => ({ ...save, head: redated(save.head, was, today) })),
  }
  return !!(await rnOutbox.update({
    ...call,
    label: { ...call.label, visit_date: today },
    payload: { ...call.payload, ...dated },
  }))
}
