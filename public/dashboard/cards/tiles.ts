// The tiles at the head of the page. Most show the sum of all chosen weeks.
import { rnToday, totOf } from '../../session/index.ts'
import { $, counted, draw, html } from '../../theme/index.ts'
import { muted, number, statsHtml, usd, type Stat } from '../figures.ts'
import { countedSlips, slipSales, weekSales, type Sale } from '../sales.ts'
import { spanLabel } from '../span.ts'
import { page, whenChanged, type Slip } from '../state.ts'
import { oemWords, valueOrDash } from '../words.ts'

/**
 * The figures for the tiles: these sales, together with the old runsheets of the weeks on the screen. `count`: how many OEM slips there are, in
 * words.
 */
export function salesStats(sales: Sale[], slips: Slip[], count = ''): Stat[] {
  /** `CARDS`: the calls on the old runsheets in the chosen weeks (`WEEKS`). */
  const { WEEKS, CARDS } = page
  /** The regular sales without the incentives, which go to the stores' people. */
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
      about: html`V&amp;O net ${usd(totOf(sales, 'oemNet'))} · ${count}priced from the price list${oemWords(slips)}`,
    },
  ]
}

function revenueStat(): Stat {
  const { SOLD } = page
  return {
    label: 'Revenue',
    value: !SOLD ? muted('reading…') : SOLD.error === null ? usd(totOf(SOLD.rows, 'revenue')) : muted('—'),
    about: `sold off the shelves × each store's service price, ${rnToday().slice(0, 4)}`,
  }
}

function tileStats(): Stat[] {
  /** `DATA`: what was sold in the chosen weeks (`WEEKS`). `OEMV`: what each OEM slip is worth. */
  const { WEEKS, DATA, OEMV } = page
  const slips = countedSlips(page)
  const sales = [...weekSales(DATA.weeks.filter(({ is_internal }) => !is_internal)), ...slipSales(slips, OEMV)]
  return [
    revenueStat(),
    ...salesStats(sales, slips, `${counted(slips.length, 'OEM slip')}, `).map(stat =>
      valueOrDash('the documents and calls', stat),
    ),
    valueOrDash('the documents and calls', {
      label: 'Calls',
      value: number(totOf(DATA.weeks, 'calls')),
      about: `visits recorded, ${spanLabel(WEEKS)}`,
    }),
    valueOrDash('the documents and calls', {
      label: 'Not yet completed',
      value: number(totOf(DATA.weeks, 'waiting')),
      about: 'documents on these weeks still unsigned or unsubmitted',
    }),
  ]
}

export const wireTiles = (): void => whenChanged(['period', 'sold'], () => draw($('tiles'), statsHtml(tileStats())))
