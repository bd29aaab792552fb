// The paper that a call stands on, and what of the call it fixes.
import {
  exactly,
  isInked,
  rnCanonRow,
  rnDocName,
  rnDocTitle,
  rnReturnTo,
  rnReturnUrl,
  tidy,
} from '../../session/index.ts'
import { isOem, isSpecial, keyOf } from '../catalogue.ts'
import { specialsOf } from '../requests/known.ts'
import { isThrowCall, page, type Line, type Paper } from '../state.ts'
import { isAgain, isSameKind, owed } from './owed.ts'

/** Somebody else works against it: who stocks, who drives, who has signed, or has the goods. */
export const inOthersHands = (doc: Paper): boolean =>
  isInked(doc) ||
  !!doc.warehouse_confirmed_at ||
  !!doc.delivered_at ||
  (!!doc.pulled_by && doc.pulled_by !== page.ME?.id)

const submitted = () => page.PAPER.filter(({ ordered_at }) => ordered_at)
const locked = () => submitted().filter(inOthersHands)
export const isLocked = (): boolean => locked().length > 0

type OrderOf = Pick<Line, 'ordered' | 'part_no'>

/** On which document an order of this line goes. */
export const kindOfLine = (line: OrderOf): string =>
  (line.ordered ?? 0) < 0 ? 'credit' : isOem(line) ? 'oem' : 'product'

/** Machines and promotion that are thrown away have paper of their own. */
function bookOf(line: OrderOf): string {
  const kind = isThrowCall() && kindOfLine(line) === 'product' && rnCanonRow(line.part_no)?.kind
  return kind || 'product'
}
const isFor = (doc: Paper, line: OrderOf) =>
  doc.kind === kindOfLine(line) && (doc.product_kind ?? 'product') === bookOf(line)
const holds = (docs: Paper[], line: OrderOf) => docs.some(doc => isFor(doc, line))
export const lockedFor = (line: OrderOf): boolean => holds(locked(), line)
/** A second set that was made by consent keeps what it was raised with. */
const follows = (doc: Paper) => !isAgain(doc, page.PAPER)
export const submittedFor = (line: Line): boolean => submitted().some(doc => follows(doc) && carries(doc, line))
/** The document that carries it, whatever its kind. */
export const paperOf = ({ id, part_no }: Pick<Line, 'id' | 'part_no'>): Paper | undefined =>
  page.PAPERBY.get(id ?? '') ?? page.PAPERBY.get(keyOf(part_no))

/** Still the rep's to change. */
export const isFree = (doc: Paper): boolean =>
  (doc.ordered_at ? doc.kind !== 'credit' : doc.status === 'draft') && !inOthersHands(doc)
export const freePaper = (): boolean => page.PAPER.some(isFree)

/** Paper that is out of the rep's hands bills some of it. */
export const isFixed = (line: Line): boolean =>
  page.BILLED.some(
    one =>
      ((line.id && one.visit_line_id === line.id) || keyOf(one.part_no) === keyOf(line.part_no)) &&
      page.PAPER.some(doc => doc.id === one.invoice_id && isFor(doc, line) && inOthersHands(doc)),
  )

const free = () => page.PAPER.filter(doc => isFree(doc) && !isAgain(doc, page.PAPER))

/** The paper that a save writes anew. Of two of a kind nobody can tell which is meant, unless a driver brings one of them. */
export function ownPaper(): Paper[] {
  const all = free()
  const isLike = (doc: Paper) => (other: Paper) => isSameKind(other, doc) && !other.ordered_at === !doc.ordered_at
  return all.filter(doc => all.filter(isLike(doc)).length === 1)
}

/** A draft that never goes to the warehouse: a delivery of its kind is still to be pulled, or all that it bills lies on the van. */
export const staysWithRep = (doc: Paper): boolean =>
  !doc.ordered_at &&
  follows(doc) &&
  (free().some(other => other.ordered_at && isSameKind(other, doc)) ||
    !owedOf(page.LINES, [doc], true).some(({ line, isAwaited }) => !isAwaited && isFor(doc, line)))

/** The paper that a press writes anew. */
const writtenBy = (forDelivery: boolean): Paper[] =>
  ownPaper().filter(doc => (forDelivery ? !staysWithRep(doc) : !doc.ordered_at))

export interface Owed {
  line: Line
  /** Below nothing it comes back. */
  qty: number
  /** Still to be asked for, not billed. */
  isAwaited: boolean
}

/** Of each line what no paper bills, but for paper that is written `anew`. `specials`: of parts that no van carries only what is here is to be billed. */
function beyondPaper(lines: Line[], anew: Paper[] = [], specials?: ReturnType<typeof specialsOf>) {
  const uncounted = new Set([...anew, ...page.PAPER.filter(doc => isAgain(doc, page.PAPER))].map(({ id }) => id))
  // A part may be billed under another number than the sheet's.
  const keys = new Map(lines.flatMap(({ id, part_no }) => (id ? [[id, keyOf(part_no)]] : [])))
  return owed(
    lines.map(line => ({ part: keyOf(line.part_no), ordered: line.ordered! })),
    page.BILLED.filter(({ invoice_id }) => !uncounted.has(invoice_id)).map(one => ({
      part: keys.get(one.visit_line_id ?? '') ?? keyOf(one.part_no),
      qty: Number(one.qty_asked ?? one.qty),
    })),
    specials,
  )
}

/**
 * What is ordered beyond paper and requests. `lines`: all of some parts. `anew`: paper that doesn't count, because it will be written anew.
 * `forDelivery`: what a driver can bring, or what the rep himself has. `arrived`: what has come in for the store.
 */
export function owedOf(lines = page.LINES, anew: Paper[] = [], forDelivery?: boolean, arrived = page.ARRIVED): Owed[] {
  const all = lines.filter(line => line.ordered)
  const left = beyondPaper(all, anew, specialsOf(all, forDelivery, anew, arrived))
  return all.flatMap((line, i) => {
    const { bill, ask } = left[i]!
    return [
      { line, qty: bill, isAwaited: false },
      { line, qty: ask, isAwaited: true },
    ].filter(({ qty }) => qty)
  })
}

/** Of what is ordered of a part, how many only others hand over: a driver those in the building, the rep those on his van. */
export function leftTo({ part_no }: Pick<Line, 'part_no'>, forDelivery: boolean): number {
  const lines = page.LINES.filter(line => keyOf(line.part_no) === keyOf(part_no) && (line.ordered ?? 0) > 0)
  const [all, own] = [undefined, forDelivery].map(by =>
    owedOf(lines, writtenBy(forDelivery), by).reduce((sum, { qty, isAwaited }) => sum + (isAwaited ? 0 : qty), 0),
  )
  return exactly(all! - own!)
}

/** A delivery brings nothing that lies on the van. */
const carries = (doc: Paper, line: Line): boolean =>
  isFor(doc, line) && !(doc.ordered_at && isSpecial(line) && leftTo(line, true))

/** What the next press makes paper of, and what it asks the distributor for. What a save writes onto the rep's own paper is neither. */
export function toRaise(forDelivery: boolean): { billed: Owed[]; asked: Owed[] } {
  const all = owedOf(page.LINES, writtenBy(forDelivery), forDelivery)
  // Beside a delivery that is still to be pulled the rep bills what that can't bring.
  const isHeld = ({ line }: Owed) => free().some(doc => (forDelivery ? isFor(doc, line) : carries(doc, line)))
  return {
    billed: all.filter(one => !one.isAwaited && !isHeld(one)),
    asked: all.filter(one => one.isAwaited),
  }
}

/** A × 3, B × 1 */
export const partsInWords = (all: Owed[]): string =>
  all.map(({ line, qty }) => `${line.part_no} × ${tidy(Math.abs(qty))}`).join(', ')

const lineWords: Record<string, string> = { product: 'product', oem: 'OEM', credit: 'returned' }

/** product and OEM */
export const linesOf = (kinds: Iterable<string>): string =>
  [...new Set(kinds)].map(kind => lineWords[kind]).join(' and ')

interface Standing {
  text: string
  strong: string
}

/** What the sheet says of its paper under the store's name. */
export function paperStanding(): Standing | null {
  const [all, fixed] = [submitted(), locked()]
  const docs = fixed.length ? fixed : all.filter(follows)
  if (!docs.length) return null
  const names = docs.map(rnDocTitle).join(' and ')
  const have = docs.length > 1 ? 'have been' : 'has been'
  if (!fixed.length) {
    const pulling = all.some(({ pulled_at }) => pulled_at)
      ? ' and you are pulling it'
      : ', and nobody has pulled it yet'
    return {
      text: `${names} ${have} submitted${pulling}, so the order can still be changed here — `,
      strong: 'what you save is written onto the paper',
    }
  }
  const signed = fixed.every(isInked)
  const state = signed ? 'signed' : fixed.some(doc => doc.pulled_at && !isInked(doc)) ? 'pulled' : 'submitted'
  const it = fixed.length > 1 ? 'them' : 'it'
  const kinds = fixed.map(({ kind }) => kind)
  const free = linesOf(['product', 'oem'].filter(kind => !kinds.includes(kind)))
  return {
    text: `${names} ${have} ${state}, so the ${linesOf(kinds)} lines are fixed — ${
      signed ? `the customer signed for ${it}` : `somebody else is working against ${it}`
    }. Counts can still be changed${free ? `, and the ${free} lines are still yours to change and invoice` : ''}. `,
    strong: 'To add to the fixed lines, start a new order.',
  }
}

/** A document as questions name it: invoice MS-000012 (ordered, pulled). What somebody has signed for is signed, submitted or not. */
export const docNamed = (doc: Pick<Paper, 'kind' | 'document_no' | 'status' | 'signed_at' | 'pulled_at'>): string =>
  `${rnDocName(doc)} (${doc.signed_at ? 'signed' : doc.status}${doc.pulled_at ? ', pulled' : ''})`

/** Leads to a document; Back there comes to where this call began. */
export function goToDoc(id: string, note = '', account = page.ACCOUNT?.id): void {
  const from = rnReturnUrl() ?? `visit.html?t=${page.TERR?.id}`
  const call = `visit.html?t=${page.TERR?.id}&a=${account}&from=${encodeURIComponent(from)}`
  rnReturnTo(
    `invoice.html?i=${id}&t=${page.TERR?.id}&from=${encodeURIComponent(from)}&v=${encodeURIComponent(call)}`,
    note,
  )
}
