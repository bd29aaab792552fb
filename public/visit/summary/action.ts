// The summary's main button says what a press will do next.
import { isInked, rnDocName, rnKindWord } from '../../session/index.ts'
import { $, counted } from '../../theme/index.ts'
import { isBesideOlder } from '../paper/owed.ts'
import { inOthersHands, kindOfLine, toRaise } from '../paper/status.ts'
import { isAwaited } from '../requests/arrivals.ts'
import { countHint } from '../sheet/van.ts'
import { isDriven, page } from '../state.ts'
import { sumLines } from './order.ts'

/** A part that the van lacks, and how many units. */
export interface Short {
  part_no: string
  by: number
}

/** What a button says, and its tooltip. */
interface Label {
  words: string
  title: string
}

const paperWords = 'Turn what was ordered into paper — OEM lines onto their own OEM slip'

/** What the main button says, and its tooltip. `tooShort`: the parts of which the van lacks more than the distributor allows. */
function labelOf(tooShort: Short[]): Label {
  if (tooShort.length) {
    const parts = tooShort.map(({ part_no }) => part_no).join(', ')
    const title = `The van is short by more than the ${page.ALLOW_SHORT} the distributor allows on ${parts} — order less, or ${countHint()}`
    return { words: 'Generate invoice', title }
  }
  // `billed`: what new documents would bill. `asked`: what would be requested from the distributor.
  const { billed, asked } = toRaise(false)
  const kinds = billed.map(({ line }) => kindOfLine(line))
  if (kinds.length) {
    const docs = [...new Set(kinds)].map(
      kind => `${rnKindWord(kind)} (${counted(kinds.filter(one => one === kind).length, 'line')})`,
    )
    return {
      words: `Generate ${docs.join(' + ')}`,
      title: `${paperWords}${page.PAPER.length ? '; what already stands on this call is left as it is' : ''}`,
    }
  }
  const openDocs = page.PAPER.filter(
    doc => doc.status !== 'signed' && !doc.pulled_at && (isInked(doc) || !inOthersHands(doc)),
  )
  // The document that a press opens.
  const next = openDocs.find(({ status }) => status === 'draft') ?? openDocs[0]
  if (next) {
    const more = openDocs.length > 1 ? ` · then ${openDocs.length - 1} more` : ''
    if (isInked(next))
      return {
        words: `Submit ${rnDocName(next)}${more}`,
        title: 'It is signed. Submit, on its own page, is the last step.',
      }
    const words = `Sign ${rnDocName(next)}${more}`
    return next.status === 'draft' && !$('sumDeliver').hidden
      ? {
          words: `${words} here instead`,
          title:
            'Sign it at the counter and hand it over yourself — it never goes to the warehouse. Submit for delivery sends it to be pulled.',
        }
      : {
          words,
          title: `Every document this order needs already stands; this one is not signed yet. ${
            isBesideOlder(next, page.PAPER)
              ? 'Changes on the sheet are not written onto it.'
              : 'Changes on the sheet are written onto it first.'
          }`,
        }
  }
  if (asked.length) {
    return {
      words: `Request ${counted(asked.length, 'special order')}`,
      title: 'No van carries it: the distributor is asked for it, and nothing is invoiced until it has arrived',
    }
  }
  if (page.PAPER.length) {
    return {
      words: 'Generate new invoice…',
      title: 'Every document on this call is signed or pulled — a new invoice is a later delivery on the same call',
    }
  }
  return {
    words: 'Generate invoice',
    title: 'Turn what was ordered into an invoice — OEM lines onto their own OEM slip',
  }
}

/** The parts that were last given to `sumAction`: the van is short of them by more than the distributor allows. */
let SUM_OVER: Short[] = []

/**
 * Writes onto the summary's main button what a press will do. `tooShort`: the parts of which the van is short by more than the distributor allows; if
 * it is left out, those given last.
 */
export function sumAction(tooShort = SUM_OVER): void {
  SUM_OVER = tooShort
  const orderedLines = sumLines().filter(line => line.ordered && !isAwaited(line))
  const button = $<HTMLButtonElement>('sumInvoice')
  const { words, title } = labelOf(tooShort)
  if (button.textContent !== words) button.textContent = words
  button.title = title
  const isImported = page.VISIT?.source === 'import'
  $('sumWh').hidden =
    page.READONLY ||
    isImported ||
    isDriven() ||
    page.PAPER.length > 0 ||
    !orderedLines.some(({ ordered }) => ordered! > 0)
  button.classList.toggle('go', $('sumDeliver').hidden && !button.disabled)
}
