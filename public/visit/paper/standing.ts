// The paper that a call stands on, and what of the call it fixes.
import { isInked, rnDocName, rnDocTitle, rnReturnTo, rnReturnUrl } from '../../session/index.ts'
import { isOem } from '../catalogue.ts'
import { page, type Line, type Paper } from '../state.ts'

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
/** Its stock has left the van with the document. */
export const isOnPaper = (line: OrderOf): boolean => holds(page.PAPER, line)

/** Paper that is still the rep's to change. */
export const freePaper = (): boolean =>
  page.PAPER.some(doc => (doc.ordered_at ? !inOthersHands(doc) : doc.status === 'draft'))

const lineWords: Record<string, string> = { product: 'product', oem: 'OEM', credit: 'returned' }

export interface Standing {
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
  const kinds = [...new Set(fixed.map(({ kind }) => kind))]
  const free = ['product', 'oem'].filter(kind => !kinds.includes(kind)).map(kind => lineWords[kind])
  return {
    text: `${names} ${have} ${state}, so the ${kinds.map(kind => lineWords[kind]).join(' and ')} lines are fixed — ${
      signed ? `the customer signed for ${it}` : `somebody else is working against ${it}`
    }. Counts can still be changed${
      free.length ? `, and the ${free.join(' and ')} lines are still yours to change and invoice` : ''
    }. `,
    strong: 'To add to the fixed lines, start a new order.',
  }
}

/** A document as questions name it: invoice MS-000012 (ordered, pulled). */
export const docNamed = ({
  kind,
  document_no,
  status,
  pulled_at,
}: Pick<Paper, 'kind' | 'document_no' | 'status' | 'pulled_at'>): string =>
  `${rnDocName({ kind, document_no })} (${status}${pulled_at ? ', pulled' : ''})`

/** Leads to a document; Back there comes to where this call began. */
export function goToDoc(id: string, note = '', account = page.ACCOUNT?.id): void {
  const from = rnReturnUrl() ?? `visit.html?t=${page.TERR?.id}`
  const call = `visit.html?t=${page.TERR?.id}&a=${account}&from=${encodeURIComponent(from)}`
  rnReturnTo(
    `invoice.html?i=${id}&t=${page.TERR?.id}&from=${encodeURIComponent(from)}&v=${encodeURIComponent(call)}`,
    note,
  )
}
