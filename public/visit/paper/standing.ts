// The paper that a call stands on, and what of the call it fixes.
import { isInked, rnDocName, rnDocTitle, rnReturnTo, rnReturnUrl, tidy } from '../../session/index.ts'
import { isOem, keyOf } from '../catalogue.ts'
import { page, type Billed, type Line, type Paper } from '../state.ts'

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

const holds = (docs: Paper[], line: OrderOf) => docs.some(({ kind }) => kind === kindOfLine(line))
export const lockedFor = (line: OrderOf): boolean => holds(locked(), line)
export const submittedFor = (line: Line): boolean => holds(submitted(), line)
/** The document that carries it, whatever its kind. */
export const paperOf = ({ id, part_no }: Pick<Line, 'id' | 'part_no'>): Paper | undefined =>
  page.PAPERBY.get(id ?? '') ?? page.PAPERBY.get(keyOf(part_no))
/** Its paper is out of the rep's hands. */
export function isPaperFixed(line: OrderOf): boolean {
  const docs = page.PAPER.filter(({ kind }) => kind === kindOfLine(line))
  return docs.length > 0 && !docs.some(isFree)
}
/** Its stock has left the van with the document. */
export const isOnPaper = (line: OrderOf): boolean => holds(page.PAPER, line)

/** Still the rep's to change. */
export const isFree = (doc: Paper): boolean =>
  (doc.ordered_at ? doc.kind !== 'credit' : doc.status === 'draft') && !inOthersHands(doc)
export const freePaper = (): boolean => page.PAPER.some(isFree)

/** What these lines order beyond all that the call's paper bills: A 3, B 1. */
export const beyondPaper = (lines: Line[]): string =>
  lines
    .flatMap(({ id, part_no, ordered }) => {
      const isOf = (one: Billed) => one.visit_line_id === id || keyOf(one.part_no) === keyOf(part_no)
      const billed = page.BILLED.filter(one => isOf(one) && Number(one.qty) < 0 === ordered! < 0)
      const more = Math.abs(ordered!) - billed.reduce((sum, { qty }) => sum + Math.abs(Number(qty)), 0)
      return more > 0 ? `${part_no} × ${tidy(more)}` : []
    })
    .join(', ')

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
  const docs = fixed.length ? fixed : all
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
