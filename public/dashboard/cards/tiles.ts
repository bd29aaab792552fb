// The figures of the whole span, at the head of the page.
import { rnCompleted, rnToday, rnVoid, totOf } from '../../session/index.ts'
import { $, counted, draw, html } from '../../theme/index.ts'
import { muted, number, statsHtml, usd, type Stat } from '../figures.ts'
import { countedDocs, salesOf } from '../sales.ts'
import { spanLabel } from '../span.ts'
import { page, whenChanged } from '../state.ts'
import { known, oemWords } from '../words.ts'

function revenue(): Stat {
  const { SOLD } = page
  return {
    label: 'Revenue',
    value: !SOLD ? muted('reading…') : SOLD.error === null ? usd(totOf(SOLD.rows, 'revenue')) : muted('—'),
    about: `sold off the shelves × each store's service price, ${rnToday().slice(0, 4)}`,
  }
}

function stats(): Stat[] {
  const { WEEKS, DATA, CARDS, OEMV } = page
  const docs = countedDocs(page)
  const sales = salesOf(docs, OEMV)
  const span = spanLabel(WEEKS)
  const slips = counted(sales.filter(({ isOem }) => isOem).length, 'OEM slip')
  return [
    revenue(),
    {
      label: 'Regular sales',
      value: known('the documents', usd(totOf(sales, 'reg') + totOf(CARDS, 'inv'))),
      about: `V&O net ${usd(totOf(sales, 'regNet') + totOf(CARDS, 'net'))} · ${CARDS.length ? 'the runsheets, then ' : ''}completed documents, ${span}`,
    },
    {
      label: 'OEM sales',
      value: known('the documents', usd(totOf(sales, 'oem'))),
      about: html`V&amp;O net ${usd(totOf(sales, 'oemNet'))} · ${slips}, priced from the price list${oemWords(docs)}`,
    },
    { label: 'Calls', value: known('the calls', number(DATA.vis.length)), about: `visits recorded, ${span}` },
    {
      label: 'Not yet completed',
      value: known('the documents', number(DATA.inv.filter(doc => !rnCompleted(doc) && !rnVoid(doc)).length)),
      about: 'documents on these weeks still unsigned or unsubmitted',
    },
  ]
}

export const wireTiles = (): void => whenChanged(['period', 'sold'], () => draw($('tiles'), statsHtml(stats())))
