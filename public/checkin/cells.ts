// Cells that several tables of the sheet share.
import { html, type Markup } from '../theme/index.ts'
import { money, usDate } from './figures.ts'

/** A narrow screen leaves the year out. */
export const yrSpan = (date: string): Markup => html`${date.slice(0, -5)}<span class="yr">${date.slice(-5)}</span>`

/** The day, and beneath it that of the call, when it was another one. */
export const dateCell = ({ date, called }: { date: string | null, called: string | null }): Markup =>
  html`${yrSpan(usDate(date))}${called && called !== date && html`<small>called ${yrSpan(usDate(called))}</small>`}`

/** Incentive paid out, and beneath it what the manufacturers paid. */
export const paidCell = (ordinary: number | undefined, oem: number | undefined): Markup | string =>
  (!ordinary && !oem ? '' : html`${money(ordinary)}${!!oem && html`<small>+ ${money(oem)} OEM</small>`}`)
