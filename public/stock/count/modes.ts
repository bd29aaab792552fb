// The count sheet is used to count the stock, to send goods to another van, and to receive them from the supplier. Here are the words for each use,
// and what the sheet's last column says.
import { html, type Markup } from '../../theme/index.ts'
import { tidy, toThousandth } from '../figures.ts'
import type { CountMode } from '../state.ts'

/** The words for one use of the count sheet. */
interface Mode {
  title: string
  /** The explanation under the title. */
  sub: Markup
  /** The headings of three columns: the expected quantity, the box to type into, and what `outcome` makes of both. */
  heads: [string, string, string]
  /** The words after the two totals below the sheet, each in the singular and in the plural. */
  totals: [counted: [string, string], added: [string, string]]
  /** The words on the button that posts the sheet. */
  post: string
  /** What the sheet is called in the path above the title. */
  crumb: string
  /** What the sheet is called in the question “Post this … before you leave?” */
  word: string
  /** What the last column says about a typed figure. */
  outcome: (expected: number, typed: number) => string
}

/** For instance “+3” or “-0.5”. */
export const withSign = (difference: number): string => `${difference > 0 ? '+' : ''}${tidy(difference)}`

/** The words for each use of the count sheet. */
export const MODES: Record<CountMode, Mode> = {
  count: {
    title: 'Count inventory',
    sub: html`Type what you actually have. <b>Leave a line blank if you did not count it</b> — blank means untouched, not zero.`,
    heads: ['Expected', 'Counted', 'Difference'],
    totals: [
      ['counted', 'counted'],
      ['net unit', 'net units'],
    ],
    post: 'Post the count',
    crumb: 'Count',
    word: 'count',
    outcome: (expected, typed) => withSign(toThousandth(typed - expected)),
  },
  transfer: {
    title: 'Transfer to another territory',
    sub: html`Type how many of each part <b>leave this van for the other one</b>. Leave a line blank if none of it goes. Both vans move in one step, once the other rep signs.`,
    heads: ['On hand', 'Sending', 'After'],
    totals: [
      ['line', 'lines'],
      ['unit sent', 'units sent'],
    ],
    post: 'Post the transfer',
    crumb: 'Transfer',
    word: 'transfer',
    outcome: (expected, typed) => tidy(expected - typed),
  },
  receive: {
    title: 'Receive stock',
    sub: html`Type how many of each part <b>arrived from the supplier</b>. Leave a line blank if nothing came for it.`,
    heads: ['On hand', 'Arrived', 'After'],
    totals: [
      ['line', 'lines'],
      ['unit arrived', 'units arrived'],
    ],
    post: 'Post the receipt',
    crumb: 'Receive',
    word: 'receipt',
    outcome: (expected, typed) => tidy(expected + typed),
  },
  order: {
    title: 'Receive the stock order',
    sub: html`Each line starts at what was asked for. <b>Correct any line that came up short</b>, or type 0 for one that did not come at all.
      Posting puts what arrived on the shelf, and every approved special order whose part arrived goes onto its rep's load ticket or out with a delivery.`,
    heads: ['Asked', 'Arrived', 'Short'],
    totals: [
      ['line', 'lines'],
      ['unit arrived', 'units arrived'],
    ],
    post: 'Post the receipt',
    crumb: 'Receive the stock order',
    word: 'receipt',
    outcome(expected, typed) {
      const surplus = toThousandth(typed - expected)
      return surplus < 0 ? `${tidy(-surplus)} short` : surplus > 0 ? `+${tidy(surplus)} over` : ''
    },
  },
}
