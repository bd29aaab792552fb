// Submit, the last step of documents, records that their goods were handed over. The rep answers all questions first, then everything goes in one
// request. If the database finds that the van lacks other goods than the rep has agreed to, the rep is asked again, and the request is sent again.
import { rnSign, type CallPaper, type ShortLine, type Signature } from '../../data/index.ts'
import { client, handOver } from '../../page/index.ts'
import { assign } from '../../theme/index.ts'
import { isWriteoff, page } from '../state.ts'
import { confirmSubmit } from './check.ts'
import { belowZeroQuestion } from './van.ts'

/**
 * Submits documents, and saves their signature if it is new. The rep is asked first if the van lacks goods, or if goods are written off. `papers`:
 * the documents with all that is saved together with them. Answers null when the rep goes back from a question: then nothing was written.
 */
export async function submit(papers: CallPaper[], { docs, ...signature }: Signature) {
  /** The document on screen, with what was read together with it. */
  const shown = page.PAPER!
  /** `short`: the goods that the van lacks. `stops`: whether it lacks more than the distributor allows. */
  const { doc, short, stops } = shown
  /** Each document, together with what is sent for it. */
  const toSend = papers.map((paper, i) => ({ paper, sent: docs[i]! }))
  const [first] = toSend as [(typeof toSend)[0]]

  /** Asks the rep whether to submit. A note that is typed in that dialog is sent, too. Answers false if the rep goes back. */
  async function ask(one: (typeof toSend)[0], question: string): Promise<boolean> {
    const note = await confirmSubmit(one.paper, question)
    if (note === null) return false
    if (isWriteoff() && note !== (one.paper.notes ?? '')) {
      one.paper = { ...one.paper, notes: note || null }
      one.sent = { ...one.sent, notes: note || null }
    }
    return true
  }

  // The goods that the van lacks, and that the rep agrees to submit all the same. If the van lacked more than the distributor allows when the
  // document was read, the rep isn't asked here: the database knows what the van holds now, and refuses if that is still so.
  let agreedShort: ShortLine[] = stops ? [] : short
  for (const one of toSend) {
    const question = one === first && agreedShort.length ? belowZeroQuestion(agreedShort) : ''
    if ((question || isWriteoff()) && !(await ask(one, question))) return null
  }
  // If this press also signs the documents, they are handed over now. A document that was signed before keeps the time of its handover, if it has
  // one.
  const handed = signature.ink ? { delivered_at: null, delivered_by: null } : doc
  /** The id under which this page remembers the time of the handover until there is an answer: that of the signature, or else of the document. */
  const handoverId = signature.ink?.ink_id ?? doc.ink_id ?? doc.id
  for (;;) {
    const sent = toSend.map(one => one.sent)
    const answer = await handOver(handoverId, handed, page.ME!.id!, handover =>
      rnSign(client, { ...signature, docs: sent, submit: { ...handover, short: agreedShort } }),
    )
    if (!answer.data?.short) return answer
    const { short: lacks, allowed, stops: isStopped } = answer.data
    assign(shown, { short: lacks, allowed, stops: isStopped })
    if (isStopped) return answer
    agreedShort = lacks
    if (!(await ask(first, belowZeroQuestion(agreedShort)))) return null
  }
}
