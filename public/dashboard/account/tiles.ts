// The figures above one account's cards.
import { rnCompleted, rnMidday, rnToday, rnVoid, sum, totOf, usDate } from '../../session/index.ts'
import { counted } from '../../theme/index.ts'
import { salesStats } from '../cards/tiles.ts'
import { number, usd, type Stat } from '../figures.ts'
import { afterCards } from '../runsheets.ts'
import { docSales, slipSales } from '../sales.ts'
import { spanLabel } from '../span.ts'
import { page } from '../state.ts'
import type { Figures } from './read.ts'
import { totals, type Part } from './sold.ts'

const daysSince = (date: string): number =>
  Math.round((rnMidday(rnToday()).getTime() - rnMidday(date).getTime()) / 86_400_000)

function lastCallStat({ visits, next }: Figures): Stat {
  const lastCallDay = visits
    .map(({ visit_date }) => visit_date)
    .sort()
    .at(-1)
  return {
    label: 'Last call',
    value: lastCallDay ? usDate(lastCallDay) : '—',
    about: lastCallDay
      ? `${counted(daysSince(lastCallDay), 'day')} ago · ${next ? `next planned ${usDate(next)}` : 'nothing planned'}`
      : 'never called in the app',
  }
}

/** The tile for the pot: incentives that were billed to the store, and not paid out to its people yet. */
function potStat({ pot: { collected, paid } }: Figures): Stat {
  const [collectedSum, paidSum] = [sum([collected.spiff, collected.oem]), sum([paid.spiff, paid.oem])]
  const hasOem = collected.oem !== 0 || paid.oem !== 0
  return {
    label: 'Incentive pot',
    value: usd(collectedSum - paidSum),
    about: [
      `${usd(collectedSum)} collected, ${usd(paidSum)} paid by bank`,
      hasOem && `OEM ${usd(collected.oem - paid.oem)}`,
      collected.outsideN > 0 && `${counted(collected.outsideN, 'document')} paid before Fieldhand left out`,
    ]
      .filter(Boolean)
      .join(' · '),
  }
}

/** The tiles of one account. `parts`: what sold off its shelf this year. */
export function accountStats(found: Figures, parts: Part[]): Stat[] {
  /** `CARDS`: the calls on the old runsheets in the chosen weeks (`WEEKS`). `OEMV`: what each OEM slip is worth. */
  const { WEEKS, CARDS, OEMV } = page
  const isShown = ({ week_ending }: { week_ending: string | null }) => WEEKS.includes(week_ending ?? '')
  /** The completed documents of the weeks that show, without those whose sales are on the old runsheets. */
  const docs = found.docs.filter(doc => rnCompleted(doc) && isShown(doc)).filter(afterCards(CARDS))
  /** `revenue`: what the store took for services with these parts. `unpriced`: how many of them sold without a price. */
  const { revenue, unpriced } = totals(parts)
  /** How many documents still have to be signed or handed over. */
  const waiting = found.docs.filter(doc => !rnCompleted(doc) && !rnVoid(doc)).length
  const spanWords = spanLabel(WEEKS)
  return [
    {
      label: 'Revenue',
      value: usd(revenue),
      about: `sold off the shelf × the store's service price, ${found.year}${unpriced ? ` · ${counted(unpriced, 'part')} unpriced` : ''}`,
    },
    ...salesStats([...docSales(docs), ...slipSales(docs, OEMV)], docs),
    { label: 'Calls', value: number(found.visits.filter(isShown).length), about: `visits recorded, ${spanWords}` },
    lastCallStat(found),
    potStat(found),
    {
      label: 'Equipment on loan',
      value: number(found.machines.length),
      about: found.machines.length
        ? `${usd(totOf(found.machines, 'cost'))} at cost, on the day it went out`
        : 'no machines on the register',
    },
    {
      label: 'Waiting',
      value: number(waiting + found.orders),
      about: `${counted(waiting, 'document')} not completed · ${counted(found.orders, 'special order')} open`,
    },
  ]
}
