// What a call's documents mean for its order: which lines are fixed, which can still change, and what is still to be billed.
import {
  isInked,
  rnCanonRow,
  rnDocName,
  rnDocTitle,
  rnReturnTo,
  rnReturnUrl,
  tidy,
  toThousandth,
} from '../../session/index.ts'
import { isOem, isSpecial, keyOf } from '../catalogue.ts'
import { specialsOf } from '../requests/arrivals.ts'
import { isThrowCall, page, type Line, type Paper } from '../state.ts'
import { isShowing } from '../views.ts'
import { isBesideOlder, isSameKind, owed } from './owed.ts'

/** Whether somebody else relies on the document: it is signed, handed over, checked by the warehouse, or pulled by another person. */
export const inOthersHands = (doc: Paper): boolean =>
  isInked(doc) ||
  !!doc.warehouse_confirmed_at ||
  !!doc.delivered_at ||
  (!!doc.pulled_by && doc.pulled_by !== page.ME?.id)

/** The documents that were submitted for delivery. */
const submittedDocs = () => page.PAPER.filter(({ ordered_at }) => ordered_at)
/** The documents that were submitted for delivery, and that can't change any more: they are signed for instance, or pulled by somebody else. */
const lockedDocs = () => submittedDocs().filter(inOthersHands)
/** Whether the call has a document that was submitted for delivery and can't be changed any more. */
export const isLocked = (): boolean => lockedDocs().length > 0

type OrderedPart = Pick<Line, 'ordered' | 'part_no'>

/** The kind of document that bills a line. */
export const kindOfLine = (line: OrderedPart): string =>
  (line.ordered ?? 0) < 0 ? 'credit' : isOem(line) ? 'oem' : 'product'

/** The `product_kind` of the document that bills a line: written-off machines and promotional goods have documents of their own. */
function bookedKind(line: OrderedPart): string {
  const kind = isThrowCall() && kindOfLine(line) === 'product' && rnCanonRow(line.part_no)?.kind
  return kind || 'product'
}
/** Whether a document is of the kind that bills the line. */
const canBill = (doc: Paper, line: OrderedPart) =>
  doc.kind === kindOfLine(line) && (doc.product_kind ?? 'product') === bookedKind(line)
const canAnyBill = (docs: Paper[], line: OrderedPart) => docs.some(doc => canBill(doc, line))
/**
 * Whether a line can't be changed: the document for its kind of goods was submitted for delivery, and is signed by now, for instance, or pulled by
 * somebody else.
 */
export const lockedFor = (line: OrderedPart): boolean => canAnyBill(lockedDocs(), line)
/** Whether saves may change a document. They never change one that the rep has made beside an older one, for the same goods. */
const isChangedBySaves = (doc: Paper) => !isBesideOlder(doc, page.PAPER)
/** Whether the line belongs on a document that was submitted for delivery. Unless the line is locked (`lockedFor`), saves write its changes there. */
export const submittedFor = (line: Line): boolean =>
  submittedDocs().some(doc => isChangedBySaves(doc) && canTake(doc, line))
/** The document that bills a line, of whatever kind. */
export const paperOf = ({ id, part_no }: Pick<Line, 'id' | 'part_no'>): Paper | undefined =>
  page.PAPERBY.get(id ?? '') ?? page.PAPERBY.get(keyOf(part_no))

/** Whether the rep can still change the document. */
export const isChangeable = (doc: Paper): boolean =>
  (doc.ordered_at ? doc.kind !== 'credit' : doc.status === 'draft') && !inOthersHands(doc)
/** Whether the call has a document that the rep can still change. */
export const freePaper = (): boolean => page.PAPER.some(isChangeable)

/** Whether one of these documents bills some of this line. */
const isBilledOn = (docs: Paper[], line: Line): boolean =>
  page.BILLED.some(
    one =>
      ((line.id && one.visit_line_id === line.id) || keyOf(one.part_no) === keyOf(line.part_no)) &&
      docs.some(doc => doc.id === one.invoice_id && canBill(doc, line)),
  )
/** Whether a document that the rep can't change any more bills some of this line. */
export const isFixed = (line: Line): boolean => isBilledOn(page.PAPER.filter(inOthersHands), line)

/**
 * The documents that can still change. A second document that the rep has chosen to make for the same goods is left out, because saves never change
 * it.
 */
const changeableDocs = () => page.PAPER.filter(doc => isChangeable(doc) && !isBesideOlder(doc, page.PAPER))
/** Whether a document that can still change bills some of this line. */
export const isOnOpenPaper = (line: Line): boolean => isBilledOn(changeableDocs(), line)

/**
 * The documents that a save updates. If the call has two of the same kind, neither is updated, because nobody can tell which one is meant. But a
 * document that was submitted for delivery, and one that wasn't, are told apart.
 */
export function paperForSaves(): Paper[] {
  const all = changeableDocs()
  const isLike = (doc: Paper) => (other: Paper) => isSameKind(other, doc) && !other.ordered_at === !doc.ordered_at
  return all.filter(doc => all.filter(isLike(doc)).length === 1)
}

/**
 * Whether a draft stays with the rep when the order is submitted for delivery: the call has an open delivery of the same kind, which takes the goods,
 * or a driver can bring nothing of what the draft bills.
 */
export const staysWithRep = (doc: Paper): boolean =>
  !doc.ordered_at &&
  isChangedBySaves(doc) &&
  (changeableDocs().some(other => other.ordered_at && isSameKind(other, doc)) ||
    !owedOf(page.LINES, [doc], true).some(({ line, isToRequest }) => !isToRequest && canBill(doc, line)))

/** The documents that a press updates: on Submit for delivery (`forDelivery`), or on Invoice. */
const paperToUpdate = (forDelivery: boolean): Paper[] =>
  paperForSaves().filter(doc => (forDelivery ? !staysWithRep(doc) : !doc.ordered_at))

/** Units of a line that no document bills yet. */
export interface Owed {
  line: Line
  /** Negative for goods that come back. */
  qty: number
  /** To be requested as a special order, not billed. */
  isToRequest: boolean
}

/**
 * How many units of each line are still to be billed or requested. Documents in `toUpdate` don't count, because they will be updated. `specials`:
 * what has arrived or was requested of the parts that no van carries.
 */
function unbilledOf(lines: Line[], toUpdate: Paper[] = [], specials?: ReturnType<typeof specialsOf>) {
  // The ids of documents whose lines don't count as billed.
  const uncounted = new Set(
    [...toUpdate, ...page.PAPER.filter(doc => isBesideOlder(doc, page.PAPER))].map(({ id }) => id),
  )
  // The parts' keys by the ids of the call's lines. A part may be billed under another number than the sheet's. So what is billed is found by the id
  // of its line, if it has one.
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
 * What is ordered, and neither billed nor requested. `lines`: all of the call or, to ask about a few parts only, all that order these parts.
 * `toUpdate`: documents that don't count, because they will be updated. `forDelivery`: true for what a driver can bring, false for what the rep has;
 * without it, both. `arrived`: special orders that have arrived for the store.
 */
export function owedOf(
  lines = page.LINES,
  toUpdate: Paper[] = [],
  forDelivery?: boolean,
  arrived = page.ARRIVED,
): Owed[] {
  const all = lines.filter(line => line.ordered)
  // For each line, how many units are still to be billed (`bill`), and how many to be requested (`ask`).
  const left = unbilledOf(all, toUpdate, specialsOf(all, forDelivery, toUpdate, arrived))
  return all.flatMap((line, i) => {
    const { bill, ask } = left[i]!
    return [
      { line, qty: bill, isToRequest: false },
      { line, qty: ask, isToRequest: true },
    ].filter(({ qty }) => qty)
  })
}

/** How many units of a line no document bills yet. 0 if the line has gone off the order meanwhile. */
export function unbilledUnits(line: Line): number {
  const lines = page.LINES.filter(({ ordered }) => ordered)
  return unbilledOf(lines)[lines.indexOf(line)]?.bill ?? 0
}

/**
 * How many ordered units of a part the paper that is being made can't bill, because somebody else hands them over. For a delivery (`forDelivery`)
 * that is the rep, with what is on the van; for the rep's own paper it is the driver, with what is in the warehouse.
 */
export function unitsHandedOverByOther({ part_no }: Pick<Line, 'part_no'>, forDelivery: boolean): number {
  const lines = page.LINES.filter(line => keyOf(line.part_no) === keyOf(part_no) && (line.ordered ?? 0) > 0)
  // The units that any paper could bill, and those that the paper being made can bill.
  const [allUnits, ownUnits] = [undefined, forDelivery].map(by =>
    owedOf(lines, paperToUpdate(forDelivery), by).reduce(
      (sum, { qty, isToRequest }) => sum + (isToRequest ? 0 : qty),
      0,
    ),
  )
  return toThousandth(allUnits! - ownUnits!)
}

/** Whether a line can go on a document. A special order that the rep hands over from the van can't go on a delivery. */
const canTake = (doc: Paper, line: Line): boolean =>
  canBill(doc, line) && !(doc.ordered_at && isSpecial(line) && unitsHandedOverByOther(line, true))

/**
 * What the next press on Invoice, or on Submit for delivery (`forDelivery`), makes new documents for (`billed`), and what it requests from the
 * distributor (`asked`). What a save adds to existing documents is neither.
 */
export function toRaise(forDelivery: boolean): { billed: Owed[]; asked: Owed[] } {
  const all = owedOf(page.LINES, paperToUpdate(forDelivery), forDelivery)
  // No new document is needed for a line that can go on an open one. Beside a delivery, the rep bills what the delivery can't bring.
  const isTaken = ({ line }: Owed) =>
    changeableDocs().some(doc => (forDelivery ? canBill(doc, line) : canTake(doc, line)))
  return {
    billed: all.filter(one => !one.isToRequest && !isTaken(one)),
    asked: all.filter(one => one.isToRequest),
  }
}

/** For instance "A × 3, B × 1". */
export const partsInWords = (all: Owed[]): string =>
  all.map(({ line, qty }) => `${line.part_no} × ${tidy(Math.abs(qty))}`).join(', ')

/** What the lines are called, by the kind of the document that bills them. */
const lineWords: Record<string, string> = { product: 'product', oem: 'OEM', credit: 'returned' }

/** What lines of these kinds are called, for instance "product and OEM" in "The product and OEM lines are …". */
export const kindsInWords = (kinds: Iterable<string>): string =>
  [...new Set(kinds)].map(kind => lineWords[kind]).join(' and ')

/** A sentence whose second part, `strong`, is in bold. */
interface PaperStatus {
  text: string
  strong: string
}

/**
 * Says under the store's name how far the documents are that were submitted for delivery, and which lines can still be changed. Null if there are
 * none.
 */
export function paperStatus(): PaperStatus | null {
  // The documents that were submitted for delivery, and those of them that can't be changed any more.
  const [all, fixed] = [submittedDocs(), lockedDocs()]
  const docs = fixed.length ? fixed : all.filter(isChangedBySaves)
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
  // The kinds of lines that the rep can still change, in words.
  const freeKinds = kindsInWords(['product', 'oem'].filter(kind => !kinds.includes(kind)))
  return {
    text: `${names} ${have} ${state}, so the ${kindsInWords(kinds)} lines are fixed — ${
      signed ? `the customer signed for ${it}` : `somebody else is working against ${it}`
    }. Counts can still be changed${freeKinds ? `, and the ${freeKinds} lines are still yours to change and invoice` : ''}. `,
    strong: 'To add to the fixed lines, start a new order.',
  }
}

/**
 * A document as questions name it: invoice MS-000012 (ordered, pulled). Once somebody has signed it, it is called signed, even before its last
 * step, Submit.
 */
export const docNamed = (doc: Pick<Paper, 'kind' | 'document_no' | 'status' | 'signed_at' | 'pulled_at'>): string =>
  `${rnDocName(doc)} (${doc.signed_at ? 'signed' : doc.status}${doc.pulled_at ? ', pulled' : ''})`

/**
 * Opens a document on its own page, and tells that page the way back: into this call, and to where the call was opened from. From the Visits list, both
 * lead back there.
 */
export function goToDoc(id: string, note = '', account = page.ACCOUNT?.id): void {
  const list = `visit.html?t=${page.TERR?.id}`
  // `from`: the address from which the call was opened. `call`: the call's own.
  const from = (!page.LIST_SEEN && rnReturnUrl()) || list
  const call = isShowing('pick') ? list : `${list}&a=${account}&from=${encodeURIComponent(from)}`
  rnReturnTo(
    `invoice.html?i=${id}&t=${page.TERR?.id}&from=${encodeURIComponent(from)}&v=${encodeURIComponent(call)}`,
    note,
  )
}
