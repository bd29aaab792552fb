// Submits documents in turn, offers to take that back, and shows the rep what comes next.
import { client } from '../../page/index.ts'
import { rnDocName, rnKindWord, rnOfferUndo, rnReturnTo, rnViewUrl } from '../../session/index.ts'
import { $, counted, html } from '../../theme/index.ts'
import { readCall, settleVisit } from '../doc/call.ts'
import { acting, again, openDoc, say } from '../doc/open.ts'
import { load } from '../list/read.ts'
import { owed, recordPayment, type Unpaid } from '../sign/record.ts'
import { page, type Doc, type Line } from '../state.ts'
import { originUrl, toList } from '../way.ts'
import { wireCheck } from './check.ts'
import { issueDoc, type HeldBack } from './issue.ts'

/** Answers the document, or what held it back. */
async function submitOne(id: string): Promise<Doc | HeldBack> {
  let [doc, lines]: [Doc | null, Line[] | null] = [page.SHOWING, page.LINES]
  if (doc?.id !== id) {
    const answers = await Promise.all([
      client.from('rn_invoices').select('*').eq('id', id).single(),
      client.from('rn_invoice_lines').select('*').eq('invoice_id', id).order('sort'),
    ])
    const error = answers[0].error ?? answers[1].error
    const named = page.ROWS.find(row => row.id === id)
    if (error)
      return { why: `Could not submit ${named ? `the ${rnDocName(named)}` : 'the other document'}: ${error.message}` }
    ;[doc, lines] = [answers[0].data, answers[1].data]
  }
  return (await issueDoc(doc!, lines!)) ?? doc!
}

/** The first document that is held back says why, on its own page, and those behind it wait. `remark` is said with whatever comes of it. */
async function inTurn(ids: string[], remark: string): Promise<void> {
  const done: Doc[] = []
  for (const id of ids) {
    const one = await submitOne(id)
    if ('why' in one) return holdBack(id, one, done, remark)
    done.push(one)
  }
  offerUndo(done)
  await afterSubmit(done[0]!, remark)
}

/** Once a document is on file nobody looks for its money: what is still owed goes first. */
async function settleOwed(): Promise<Unpaid | null> {
  const doc = page.SHOWING
  const taking = doc && owed.get(doc.id)
  if (!taking) return null
  const unpaid = await recordPayment(doc, taking)
  if (!unpaid?.again) owed.delete(doc.id)
  await again(doc)
  return unpaid
}

export async function submitAll(ids: string[], remark = ''): Promise<void> {
  if ($('v-doc').inert) return
  say('')
  await acting(async () => {
    const unpaid = await settleOwed()
    if (unpaid?.isUnheard) say(unpaid.why)
    else await inTurn(ids, remark || (unpaid?.why ?? ''))
  })
}

async function holdBack(id: string, { why, moved }: HeldBack, done: Doc[], remark: string): Promise<void> {
  if (done.length) offerUndo(done)
  if (page.SHOWING?.id !== id) await Promise.all([load(), openDoc(id)])
  else if (moved) await again({ id })
  say(html`${why}${remark && html` <span class="gold">${remark}</span>`}`)
}

function offerUndo(docs: Doc[]): void {
  const [first, ...more] = docs as [Doc, ...Doc[]]
  const numbers = docs.flatMap(({ document_no }) => document_no ?? []).join(', ')
  const label = more.length
    ? `Submitted ${docs.length} documents${numbers && `: ${numbers}`}.`
    : `Submitted ${rnDocName(first)}.`
  rnOfferUndo(
    label,
    rnViewUrl({ t: page.TERR?.id ?? first.territory_id, i: first.id, more: more.map(({ id }) => id).join(',') }),
  )
}

/** On a throw-away call there are several invoices, each for goods of its own. */
const goodsOf = ({ kind, product_kind }: Pick<Doc, 'kind' | 'product_kind'>) => `${kind} ${product_kind ?? 'product'}`

/** To the call's other paper, back to where the call began, or to the list. */
async function afterSubmit(doc: Doc, remark: string): Promise<void> {
  const [visit, { data, error }] = await Promise.all([settleVisit(doc.visit_id), readCall(doc)])
  const others = data?.filter(({ id }) => id !== doc.id) ?? []
  const twin = others.find(
    one => ['draft', 'issued'].includes(one.status) && !one.delivered_at && goodsOf(one) !== goodsOf(doc),
  )
  const remarked = remark && html` <span class="gold">${remark}</span>`
  if (twin) {
    await Promise.all([load(), openDoc(twin.id)])
    const next = `Now the ${rnKindWord(twin.kind)} from the same call.`
    return say(
      html`Submitted. Signed and on file. Email a copy is on the document if the store wants one. ${next}${remarked}`,
      'ok',
    )
  }
  const copies = others.filter(one => one.status === 'draft' && goodsOf(one) === goodsOf(doc)).length
  const settled = visit === 'complete' ? ' All of this call’s paper is settled — the visit is complete.' : ''
  // With the other paper unread, nobody knows that there is nothing left to do here.
  const origin = error || copies ? null : originUrl()
  if (origin) return rnReturnTo(origin, `Submitted and signed.${settled}${remark && ` ${remark}`}`)

  toList()
  await load()
  const warning = `This call also has ${counted(copies, `other ${rnKindWord(doc.kind)}`)} still in draft — almost certainly a duplicate. Open it and delete it.`
  say(html`Submitted and signed.${copies ? html` <span class="gold">${warning}</span>` : settled}${remarked}`, 'ok')
}

export function wireSubmit(): void {
  wireCheck()
  $('issueDoc').addEventListener('click', () => {
    if (page.SHOWING) void submitAll([page.SHOWING.id])
  })
}
