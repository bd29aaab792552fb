// Adds up the order on the summary after every change, and says whether the van holds enough for it.
import { tidy } from '../../session/index.ts'
import { $, counted, draw, html, type Markup } from '../../theme/index.ts'
import { isOem } from '../catalogue.ts'
import { usd } from '../figures.ts'
import { loadPaper } from '../paper/load.ts'
import { eachOf, netOf } from '../pricing.ts'
import { totals } from '../sheet/draw.ts'
import { isTooShort, shortBy } from '../sheet/van.ts'
import { page, type Line } from '../state.ts'
import { sumAction, type Short } from './action.ts'
import { sumLines } from './order.ts'

const sum = <T>(list: T[], of: (one: T) => number): number => list.reduce((all, one) => all + of(one), 0)

/** The lines that order more than the van holds, each with the number of units that the van lacks. */
export const shortLines = (lines: Line[] = page.LINES): Short[] =>
  lines.map(line => ({ part_no: line.part_no, by: shortBy(line) })).filter(({ by }) => by > 0)

/** For instance "3 lines", with the figure in bold. */
const figure = (n: number, what: string): Markup => html`<b>${tidy(n)}</b> ${what}${n !== 1 && 's'}`

/** For instance "A (short 2), B (short 1)". */
const withShortage = (shorts: Short[]) => shorts.map(({ part_no, by }) => `${part_no} (short ${tidy(by)})`).join(', ')

/** Says whether the van holds enough for the order. `tooShort`: the parts of which it lacks more than the distributor allows. */
function vanWords(shorts: Short[], tooShort: Short[]): string {
  if (tooShort.length) {
    return [
      `Van is short by more than the ${page.ALLOW_SHORT} allowed on ${withShortage(tooShort)} — Invoice is refused until less is ordered or the van's count is corrected.`,
      !page.MAY_COUNT && 'Ask your distributor to open a count.',
      !$('sumDeliver').hidden && 'Submit for delivery still works: the warehouse pulls it.',
    ]
      .filter(Boolean)
      .join(' ')
  }
  if (page.IS_NEW_VAN && !page.READONLY)
    return 'This van has never been loaded or counted. Do that under Inventory before the first sale, or its stock starts below zero.'
  if (!shorts.length) return ''
  const units = tidy(sum(shorts, ({ by }) => by))
  const parts = shorts.map(({ part_no }) => part_no).join(', ')
  return `Van is short ${units} across ${counted(shorts.length, 'line')} (${parts}) — ${allowedWords(shorts)}; you will be asked when you invoice.`
}

/** Says why the paper can be made although the van is short of these parts. */
function allowedWords(shorts: Short[]): string {
  if (page.ALLOW_SHORT === null) return 'what the distributor allows could not be read'
  // Only OEM parts can be short by more than is allowed here: with any other, `vanWords` has already said that the invoice is refused.
  if (shorts.some(({ by }) => by > page.ALLOW_SHORT!)) return 'which does not hold up an OEM slip'
  return `within the ${page.ALLOW_SHORT} the distributor allows`
}

/** Says on the summary what the van lacks, or what was rounded. Without notes the line is hidden. */
export function sayBlock(...notes: string[]): void {
  $('sumBlock').textContent = notes.filter(Boolean).join('   ')
  $('sumBlock').hidden = !$('sumBlock').textContent
}

/**
 * Adds up the summary. `rounded`: how many OEM lines were just rounded to whole cases. `isFresh`: the call's paper has just been read, so it isn't
 * read again.
 */
export function sumTotals(rounded = 0, isFresh = false): void {
  const [sales, returns] = [
    sumLines().filter(({ ordered }) => (ordered ?? 0) > 0),
    sumLines().filter(({ ordered }) => (ordered ?? 0) < 0),
  ]
  // What the store pays for the goods that go out: `billed` with the incentives, `net` without.
  const billed = sum(sales, line => (eachOf(line) ?? 0) * line.due)
  const net = sum(sales, line => (netOf(line) ?? eachOf(line) ?? 0) * line.due)
  draw(
    $('sItems'),
    figure(
      sum(sales, ({ ordered }) => ordered!),
      'item',
    ),
  )
  draw($('sSkus'), figure(sales.length, 'line'))
  $('sTotal').textContent = usd(billed)
  $('sNet').textContent = usd(net)
  $('sNetWrap').hidden = Math.abs(billed - net) < 0.005
  $('sRet').textContent = tidy(-sum(returns, ({ ordered }) => ordered!))
  $('sCredit').textContent = usd(-sum(returns, line => (eachOf(line) ?? 0) * line.ordered!))
  $('sRetWrap').hidden = !returns.length

  // Special orders that haven't arrived: their rows have an amount, but no document bills it yet.
  const awaited = sum(sales, line => (eachOf(line) ?? 0) * (line.ordered! - line.due))
  const oem = sales.filter(isOem)
  const unpriced = sales.filter(line => !isOem(line) && eachOf(line) === null)
  $('sumNote').textContent = [
    oem.length && `${counted(oem.length, 'OEM line')} → own OEM slip`,
    returns.length && `${counted(returns.length, 'line')} coming back → credit memo`,
    unpriced.length && `${counted(unpriced.length, 'line')} with no price`,
    awaited > 0 && `${usd(awaited)} of special orders not in the invoice total`,
  ]
    .filter(Boolean)
    .join(' · ')

  const shorts = shortLines()
  const tooShort = shorts.filter(isTooShort)
  $<HTMLButtonElement>('sumInvoice').disabled = tooShort.length > 0 && !page.PAPER.some(({ ordered_at }) => ordered_at)
  sumAction(tooShort)
  sayBlock(
    rounded ? `${counted(rounded, 'OEM line')} rounded to whole cases — OEM never goes out as individuals.` : '',
    vanWords(shorts, tooShort),
  )
  if (!isFresh) void loadPaper()
  totals()
}
