// Voids a document that isn't a draft any more. The other open documents of its call are deleted or voided with it, because the goods of a call go
// out in one delivery.
import { whyNot } from '../../data/index.ts'
import { askKeptOn, client, withButtonOff } from '../../page/index.ts'
import { isHanded, isInked, paymentWords, rnDocName, rnKindWord } from '../../session/index.ts'
import { $, capital, html, rnConfirm, type Markup } from '../../theme/index.ts'
import { page, type Doc } from '../state.ts'
import { readCall, settleVisit, type Sibling } from './call.ts'
import { CHANGED, deleteOrVoid, isVoidedHere } from './clear.ts'
import { isLeft, readAgain, say, withDocLocked, type SayArguments } from './open.ts'

/** A document that is to be voided, and the others of its call. */
export interface ToVoid {
  /** The document that is to be voided, as it was last read. */
  doc: Sibling
  /** The call's other open documents, which are deleted or voided together with `doc`. */
  open: Sibling[]
  /** The call's signed documents other than `doc`. They stay, because their goods were handed over. */
  signed: Sibling[]
}

/** What became of the documents that were to be voided. */
interface TakenBack {
  /** Why the document could not be voided; null when it is void. */
  why: string | null
  /** The call's other documents that were deleted or voided, as they were before. */
  gone: Sibling[]
  /** The call's other documents that could not be deleted or voided, in words, and why. */
  kept: string[]
}

const nameAndStatus = (doc: Sibling) => `the ${rnDocName(doc)} (${doc.status})`
const listOf = (docs: Sibling[]) => docs.map(nameAndStatus).join(', ')

/** Names documents that were deleted or voided along with another one, in words that follow it; false if there are none. */
export const goneWords = (gone: Sibling[]): string | false =>
  gone.length > 0 &&
  `, and ${gone.map(doc => `${doc.status === 'draft' ? 'deleted' : 'voided'} ${nameAndStatus(doc)}`).join(', ')}`

/** Names the purchase orders of documents that are void or deleted now: the paper that replaces them begins without any. */
export const poWords = (docs: Sibling[]): string =>
  docs.map(({ kind, customer_po: po }) => (po ? ` The ${rnKindWord(kind)}'s PO was ${po}.` : '')).join('')

/**
 * Reads the document and the others of its call again before they are voided. If that fails, or if the document has changed, answers the reason as a
 * text instead. `undo`: the rep isn't asked, so only drafts that nobody has signed go along. A delivery stays: the warehouse may have pulled it.
 */
export async function docsToVoid(
  doc: Pick<Doc, 'id' | 'visit_id' | 'status'>,
  undo: boolean,
): Promise<ToVoid | string> {
  const { data, error } = await readCall(doc)
  if (error) return error.message
  const others = data.filter(({ id, status }) => id !== doc.id && status !== 'void')
  const stays = (one: Sibling) => one.status === 'signed' || (undo && isInked(one))
  /** The document as it is in the database now. */
  const now = data.find(({ id }) => id === doc.id)
  if (!now || now.status === 'draft' || (now.status !== doc.status && !isVoidedHere(now))) return CHANGED
  return {
    doc: now,
    open: others.filter(one => !stays(one) && (!undo || one.status === 'draft')),
    signed: others.filter(stays),
  }
}

/** Voids the document, and after that deletes or voids the call's open documents. */
export async function takeBack({ doc, open }: ToVoid): Promise<TakenBack> {
  const back: TakenBack = { why: await deleteOrVoid(doc), gone: [], kept: [] }
  for (const one of back.why === null ? open : []) {
    const why = await deleteOrVoid(one, doc.id)
    if (why === null) back.gone.push(one)
    else
      back.kept.push(why === CHANGED ? `${nameAndStatus(one)} — it changed under you` : `${nameAndStatus(one)}: ${why}`)
  }
  return back
}

/**
 * Says which documents in `open` somebody has signed or paid for: a sentence for each, for the question before they are voided. If the payments could
 * not be read, answers the error as a text instead.
 */
async function signedOrPaidWords(open: Sibling[]): Promise<string[] | string> {
  if (!open.length) return []
  const ids = open.map(({ id }) => id)
  const { data, error } = await client
    .from('rn_payments')
    .select('invoice_id, amount, method, reference')
    .in('invoice_id', ids)
  if (error) return error.message
  return open.flatMap(doc => {
    const taken = paymentWords(data.filter(({ invoice_id }) => invoice_id === doc.id))
    const is = [isInked(doc) && 'signed', taken && `paid with ${taken}`].filter(Boolean).join(' and ')
    return is ? `${capital(nameAndStatus(doc))} is ${is}.` : []
  })
}

/**
 * The question before a document is voided. `agreed`: a sentence for each of the call's other open documents that is signed or paid for. `carry`:
 * whether the rep takes over the delivery.
 */
function voidQuestion({ doc, open, signed }: ToVoid, agreed: string[], carry: boolean): string {
  const word = rnKindWord(doc.kind)
  /** The end of the sentence that says that the void document is kept. */
  const stays = `${
    doc.signed_at || doc.signed_on_paper ? ' — signature and all' : ''
  } — nothing is deleted, and a void document cannot be un-voided. Raise a replacement if one is needed.`
  return [
    ...(carry
      ? [
          'Take this delivery yourself?',
          `The submitted ${word} is voided and the call goes back to an open order you are carrying: Build a load counts it against the van, and you raise the invoice off the visit when you hand the goods over.`,
          'A driver can’t bring this order after that.',
          `The voided paper stays on file${stays}`,
        ]
      : [`Void this ${word}?`, `It stays on file as void${stays}`]),
    [doc, ...open].some(({ status, pulled_at }) => status === 'ordered' && pulled_at) &&
      'It is pulled already, and may be on the driver’s truck: its boxes go back to the warehouse.',
    doc.kind === 'product' &&
      doc.status !== 'ordered' &&
      `The goods go back into the ${doc.ordered_at ? "warehouse's" : "territory's"} inventory as their own return movements.`,
    doc.ordered_at &&
      doc.status !== 'ordered' &&
      'Does the store keep the goods? Submit the replacement for delivery, too. Have it signed and completed before the warehouse packs goods for it.',
    doc.kind === 'credit' &&
      "The returned goods come back OFF the territory's inventory, reversing the credit's movements.",
    open.length > 0 &&
      `This call's other paper goes with it: ${listOf(open)} — one call, one delivery, voided together.`,
    ...agreed,
    signed.length > 0 &&
      `${listOf(signed)} is signed — the goods were handed over — and stays. Void it from its own page if that handover is being undone too.`,
  ]
    .filter(Boolean)
    .join('\n\n')
}

/** Marks the call as the rep's to deliver. Its document is voided before that, because the warehouse has the order until then. */
async function carryCall(visit: string): Promise<SayArguments> {
  const { error } = await client.rpc('rn_call_carry', { p_visit: visit })
  if (!error)
    return [
      ' The call is yours to carry: it is an open order again, and Suggest on Build a load counts it against the van.',
      'ok',
    ]
  return [
    html` <b>But the call could not be marked as carried by you: ${error.message}</b>
    <button type="button" class="btn sm" data-carry="${visit}">Try again</button>`,
    'busy',
  ]
}

/** Says that the call is open again, with a link to it. False if it isn't open, or if that can't be read. */
export async function reopenedWords({ visit_id, account_id, territory_id }: Doc): Promise<Markup | false> {
  return (
    (await settleVisit(visit_id)) === 'open' &&
    html` The call is open again: <a href="visit.html?a=${account_id}&t=${territory_id ?? page.TERR?.id}">back to
    the visit</a> to correct it and raise the paper again.`
  )
}

/** Names the documents that could not be deleted or voided; false if there are none. */
export const keptWords = ({ kept }: Pick<TakenBack, 'kept'>): Markup | false =>
  kept.length > 0 && html` <b>Could not clear ${kept.join('; ')}.</b>`

/** Names the signed documents of the call that were left alone, with links to them. */
export const signedStayWords = (signed: Sibling[]): Markup | false =>
  signed.length > 0 &&
  html` <b>${signed.map(
    (one, i) =>
      html`${i > 0 && ', '}<a href="invoice.html?t=${page.TERR?.id}&i=${one.id}" data-doc="${one.id}">${i > 0 ? nameAndStatus(one) : capital(nameAndStatus(one))}</a>`,
  )} stays</b> — the goods were signed for.`

/** Answers what to tell the rep when a document was not voided. If it has changed meanwhile, it is read again first. */
async function refusalMessage(doc: Doc, why: string): Promise<SayArguments> {
  if (why === CHANGED) await readAgain(doc)
  return [why === CHANGED ? why : whyNot('Could not void', why)]
}

async function voidAndSay(doc: Doc, paper: ToVoid, carry: boolean, undo: boolean): Promise<SayArguments> {
  /** What became of the documents that were to be voided. */
  const back = await takeBack(paper)
  if (back.why) return refusalMessage(doc, back.why)
  /** What to tell the rep about the delivery that they have taken over. */
  const [carried, carriedTone] = carry && doc.visit_id ? await carryCall(doc.visit_id) : []
  /** What to tell the rep about money that was taken on the documents that were to be voided. */
  const [money, tone] = await askKeptOn(
    doc.account_id,
    [doc, ...paper.open].map(({ id }) => id),
  )
  const [opened] = await Promise.all([!carry && reopenedWords(doc), readAgain(doc)])
  /** What to tell the rep if the store may have a copy, which still looks valid. Whoever presses Undo is still at the store. */
  const copy =
    !undo && [paper.doc, ...paper.open].some(isHanded) && ' If the store has a copy, tell them that it’s void.'
  return [
    html`${undo && 'Undone. '}Voided${goneWords(back.gone)}.${copy}${money}${carried}${opened}${(carry || opened) && poWords([paper.doc, ...back.gone])}${keptWords(back)}${signedStayWords(paper.signed)}`,
    back.kept.length || carriedTone === 'busy' ? 'busy' : tone,
  ]
}

/**
 * Voids a document together with the call's other open ones, after a question. `undo`: the rep has just pressed Undo, and isn't asked again. `carry`:
 * the rep takes the delivery over from the driver.
 */
export async function voidDoc(doc: Doc, { carry = false, undo = false } = {}): Promise<void> {
  /** The document and the others of its call, or in words why it can't be voided. */
  const paper = await docsToVoid(doc, undo)
  if (!undo && isLeft(doc)) return
  if (typeof paper === 'string') return say(...(await refusalMessage(doc, paper)))
  /** Says which of the call's other open documents are signed or paid for: a sentence for each, or the error as a text. */
  const agreed = undo ? [] : await signedOrPaidWords(paper.open)
  if (!undo && isLeft(doc)) return
  if (typeof agreed === 'string') return say(...(await refusalMessage(doc, agreed)))
  if (undo || (await rnConfirm(voidQuestion(paper, agreed, carry))))
    say(...(await withDocLocked(() => voidAndSay(doc, paper, carry, undo))))
}

export function wireVoid(): void {
  $('voidDoc').addEventListener('click', () => void withButtonOff('voidDoc', null, () => voidDoc(page.SHOWING!)))
  $('carryDoc').addEventListener(
    'click',
    () => void withButtonOff('carryDoc', null, () => voidDoc(page.SHOWING!, { carry: true })),
  )
  $('docMsg').addEventListener('click', event => {
    const visit = (event.target as Element).closest<HTMLElement>('[data-carry]')?.dataset.carry
    if (visit) void withDocLocked(() => carryCall(visit)).then(said => say(...said))
  })
}
