// The figures of the whole span, at the head of the page.
import { rnCompleted, rnToday, rnVoid, totOf } from '../../session/index.ts'
import { $, counted, draw, html } from '../../theme/index.ts'
import { muted, number, statsHtml, usd, type Stat } from '../figures.ts'
import { countedDocs, salesOf } from '../sales.ts'
import { spanLabel } from '../span.ts'
import { page, whenChanged, type Doc } from '../state.ts'
import { known, oemWords } from '../words.ts'

/** What these documents and the old Runsheets of the span come to: a territory's, or an account's. */
export function salesStats(docs: Doc[], slips = ''): Stat[] {
  const { WEEKS, CARDS, OEMV } = page
  const sales = salesOf(docs, OEMV)
  const net = usd(totOf(sales, 'regNet') + totOf(CARDS, 'net'))
  return [
    {
      label: 'Regular sales',
      value: usd(totOf(sales, 'reg') + totOf(CARDS, 'inv')),
      about: `V&O net ${net} · ${CARDS.length ? 'the runsheets, then ' : ''}completed documents, ${spanLabel(WEEKS)}`,
    },
    {
      label: 'OEM sales',
      value: usd(totOf(sales, 'oem')),
      about: html`V&amp;O net ${usd(totOf(sales, 'oemNet'))} · ${slips}priced from the price list${oemWords(docs)}`,
    },
  ]
}

function revenue(): Stat {
  const { SOLD } = page
  return {
    label: 'Revenue',
    value: !SOLD ? muted('reading…') : SOLD.error === null ? usd(totOf(SOLD.rows, 'revenue')) : muted('—'),
    about: `sold off the shelves × each store's service price, ${rnToday().slice(0, 4)}`,
  }
}

function stats(): Stat[] {
  const { WEEKS, DATA } = page
  const docs = countedDocs(page)
  const slips = docs.filter(({ kind }) => kind === 'oem').length
  return [
    revenue(),
    ...salesStats(docs, `${counted(slips, 'OEM slip')}, `).map(stat => known('the documents', stat)),
    known('the calls', {
      label: 'Calls',
      value: number(DATA.vis.length),
      about: `visits recorded, ${spanLabel(WEEKS)}`,
    }),
    known('the documents', {
      label: 'Not yet completed',
      value: number(DATA.inv.filter(doc => !rnCompleted(doc) && !rnVoid(doc)).length),
      about: 'documents on these weeks still unsigned or unsubmitted',
    }),
  ]
}

export const wireTiles = (): void => whenChanged(['period', 'sold'], () => draw($('tiles'), statsHtml(stats())))
