// The grids of the Incentives card: a row for each person, a column for each service, amount or token. All figures come from the card's record,
// `spiff`, and none from the boxes.
import { money, rnMidday, rnToday, sum, tidy, toCents } from '../../session/index.ts'
import { html, type Markup } from '../../theme/index.ts'
import type { Employee } from '../state.ts'
import { headingOf } from './headings.ts'
import {
  colMethod,
  countKey,
  isCounted,
  isNoFigure,
  shareKey,
  spiff,
  textAt,
  valueAt,
  type Column,
  type CountedGroup,
  type Group,
  type Payee,
} from './state.ts'
import { allocated, unallocated, type Totals } from './totals.ts'

/** What a count earns, as text: a dash where nothing was counted, `$0.00` for a count that earns nothing. */
export const earned = (count: number, amount: number): string => (count ? money(amount) : '—')
export const moneyOrDash = (amount: number): string => (toCents(amount) ? money(amount) : '—')

/** Whether the grid shows each person's cash and card money in columns of their own: only if this group is paid in both ways. */
function hasCashAndCard(group: CountedGroup): boolean {
  const saved = spiff.LINES.filter(line => line.staff_group === group && line.column_id)
  const methods = [...spiff.COLS[group].map(column => colMethod(column, group)), ...saved.map(({ method }) => method)]
  return new Set(methods.map(method => method === 'cash')).size > 1
}

/** A cell with a figure. The text is in a `span` of fixed size: when it changes, the browser lays out nothing around it. */
const figureCell = (text: string, title?: string): Markup =>
  html`<td class="n"${title && html` title="${title}"`}><span>${text}</span></td>`

/** The date of somebody's last pay is highlighted after so many days. */
const LONG_AGO_DAYS = 45

/** What is under a person's name: the last day of the week for which they were last paid. */
export function paidUnder({ id }: Payee): Markup {
  const last = spiff.LAST_PAID.get(id)
  if (!last) return html`<i>not yet paid</i>`
  const days = Math.round((rnMidday(rnToday()).getTime() - rnMidday(last).getTime()) / 86_400_000)
  const day = `${last.slice(5, 7)}/${last.slice(8, 10)}/${last.slice(2, 4)}`
  return days > LONG_AGO_DAYS ? html`<span class="gold">${day} · ${days} days</span>` : html`${day}`
}

/** The button that takes a person off the account's grid, or brings somebody retired back. */
function retireButton({ id, name, retired_at }: Employee): Markup {
  const who = name || 'them'
  return retired_at
    ? html`<button type="button" class="btn quiet sm" data-act="back" data-person="${id}" title="Put ${who} back on this account's grid">bring back</button>`
    : html`<button type="button" class="btn quiet sm" data-act="retire" data-person="${id}"
        title="Take ${who} off this account's grid -- their payouts keep their name, and they can be brought back">retire</button>`
}

/** Beside a person's name: what a commission report says that they earned. `amounts`: what the grid pays them, by column. */
export function reportNote(group: CountedGroup, person: string, amounts: number[]): Markup | false {
  const stated = spiff.DMS_SAID.get(person)
  if (stated === undefined) return false
  // Reports have no tokens.
  const total = sum(amounts.filter((_, i) => !isCounted(spiff.COLS[group][i]!)))
  const hasTokens = total !== sum(amounts)
  const differs = Math.abs(stated - total) > 0.005
  const title = differs
    ? `The report says ${money(stated)}; this grid pays ${money(total)} at its own rates${hasTokens ? ', without tokens' : ''}`
    : 'Agrees with the report'
  return html`<span class="pill${differs && ' gold'}" title="${title}">report ${money(stated)}</span>`
}

/** The cell with a person's name. `said`: what a commission report says that the person earned. */
const nameCell = (person: Employee, said: Markup | false = false) => html`<th scope="row">
  <span class="who">${person.name || '(unnamed)'}</span> <small>${paidUnder(person)}</small>${retireButton(person)} <span class="said">${said}</span></th>`

const personRow = (person: Employee, cells: Markup, said?: Markup | false) =>
  html`<tr data-id="${person.id}" class="${person.retired_at && 'retired'}">${nameCell(person, said)}${cells}</tr>`

/** Whether a box reads 0. Only such a box is muted: a text that is no number, such as 12+3, has to be found and corrected. */
export const isZero = (key: string): boolean => valueAt(key) === 0 && !isNoFigure(textAt(key))

/** A box for a count or an amount. `key`: where `spiff.COUNTS` holds the text of the box. */
const inputCell = (key: string, label: string): Markup =>
  html`<td><input type="text" inputmode="decimal" autocomplete="off" class="num${isZero(key) && ' nil'}" data-key="${key}" value="${textAt(key)}" aria-label="${label}"></td>`

/** The tooltip of a column's heading; null where the column can't be changed. */
function headingTitle(column: Column): string | null {
  if (column.kind === 'token' && column.colour) {
    const ask = spiff.TOKEN_REQ.get(column.colour)
    return ask
      ? `${money(ask.new_value)} a token was asked for and is waiting for approval — ${money(column.rate)} is paid until then. Click to change the ask.`
      : 'Click to change what this token is worth at this account — the change waits for approval'
  }
  return column.locked ? null : 'Click to rename this column, change its rate, or remove it'
}

function headingCell(column: Column, span: number): Markup {
  const { id, payout_type: payoutType, locked, kind, colour } = column
  const name = headingOf(column)
  // A request for another value of this token that waits for approval.
  const request = kind === 'token' ? spiff.TOKEN_REQ.get(colour ?? '') : undefined
  // The car maker that pays for this column; blank for the ordinary spiff.
  const maker = payoutType === 'Spiff' ? '' : payoutType
  const words = html`<span class="name">${name || html`<i>untitled</i>`}${locked && ' ·'}</span>
    <span class="${locked && 'muted'}">${money(column.rate)}</span>
    <span class="${request ? 'gold' : ''}">${request ? `asked ${money(request.new_value)}` : maker}</span>`
  const title = headingTitle(column)
  return html`<th scope="col" class="col${maker && (maker === 'GM' ? ' gm' : ' maker')}"${span > 1 && html` colspan="${span}"`} data-column="${id}">${
    title === null
      ? html`<div>${words}</div>`
      : html`<button type="button" data-act="column" title="${title}">${words}</button>`
  }</th>`
}

/** Whether the grid shows beside each count what it pays. */
export const showsMoneyBesideCounts = (group: CountedGroup): boolean => group === 'technician'

const groupNames = { advisor: 'advisors', technician: 'technicians' }

/** The table of one group, with a box for each person's count in each column. */
export function gridOf(group: CountedGroup, totals: Totals): Markup {
  const [people, columns] = [spiff.PEOPLE[group], spiff.COLS[group]]
  if (!people.length)
    return html`<p class="muted">No ${groupNames[group]} on this account yet — add them on the People card above.</p>`
  // Whether each count has its money beside it; and whether cash and card money have columns of their own.
  const [withMoney, hasBothWays] = [showsMoneyBesideCounts(group), hasCashAndCard(group)]
  const headings = columns.map(headingOf)
  const cellsOf = (person: Employee, i: number) => {
    const { counts, amounts, cash, total } = totals.rows[i]!
    return html`${columns.map(
      (column, j) =>
        html`${inputCell(countKey(person.id, column.id), `${headings[j]} of ${person.name}`)}${
          withMoney && figureCell(earned(counts[j]!, amounts[j]!))
        }`,
    )}${hasBothWays && html`${figureCell(moneyOrDash(cash), 'Counted into their hand at the shelf')}${figureCell(moneyOrDash(total - cash), 'Goes onto their Wisely card through the bank file')}`}${figureCell(money(total))}`
  }
  const totalHeadings = hasBothWays ? ['Cash', 'Card', 'Total'] : ['Total']
  const widths = [
    'var(--who)',
    columns.length && `repeat(${columns.length}, ${withMoney ? 'var(--count) var(--money)' : 'var(--col)'})`,
    `repeat(${totalHeadings.length}, var(--sum))`,
  ]
  return html`<table class="${withMoney && 'pairs'}" style="--columns: ${widths.filter(Boolean).join(' ')}" data-nosort>
    <thead>
      <tr><th>Name</th>${columns.map(column => headingCell(column, withMoney ? 2 : 1))}${totalHeadings.map(end => html`<th class="n">${end}</th>`)}</tr>
      ${withMoney && columns.length > 0 && html`<tr><td></td>${columns.map(() => html`<th class="n">#</th><th class="n">$</th>`)}${totalHeadings.map(() => html`<td></td>`)}</tr>`}
    </thead>
    <tbody>${people.map((person, i) => personRow(person, cellsOf(person, i), reportNote(group, person.id, totals.rows[i]!.amounts)))}</tbody>
    <tfoot><tr><th scope="row">Counted</th>${footTexts(group, totals).map(text => figureCell(text))}</tr></tfoot>
  </table>`
}

/** The texts of the row below a grid: the sums of its columns, and behind them the totals. */
export function footTexts(group: CountedGroup, { columns, cash, total }: Totals): string[] {
  const below = columns.flatMap(({ count, money: amount }) =>
    showsMoneyBesideCounts(group) ? [tidy(count), money(amount)] : [tidy(count)],
  )
  return [...below, ...(hasCashAndCard(group) ? [money(cash), money(total - cash)] : []), money(total)]
}

/** The table of the parts people: what each one gets of ordinary incentives (Spiff), and of car makers' money (OEM), in dollars. */
export function partsGrid(): Markup {
  const given = allocated()
  const cells = ({ id, name }: Employee) =>
    html`${inputCell(shareKey(id, 'spiff'), `Spiff of ${name}`)}${inputCell(shareKey(id, 'oem'), `OEM of ${name}`)}`
  return html`<table style="--columns: var(--who) repeat(2, var(--sum))" data-nosort>
    <thead><tr><th>Name</th><th class="n">Spiff</th><th class="n">OEM</th></tr></thead>
    <tbody>${spiff.PEOPLE.parts.map(person => personRow(person, cells(person)))}</tbody>
    <tfoot><tr><th scope="row">Allocated</th>${figureCell(money(given.spiff))}${figureCell(money(given.oem))}</tr></tfoot>
  </table>`
}

/** Says how much of the parts people's money is still to be given out, or by how much too much was given. */
export function partsHint(): string {
  // What is left to give out of each kind of the parts people's money; negative where more was given out.
  const gaps = unallocated()
  const words = (['spiff', 'oem'] as const).flatMap(pot => {
    const left = gaps[pot]
    const name = pot === 'oem' ? 'OEM' : 'spiff'
    if (!left) return []
    return left > 0 ? `${money(left)} ${name} not yet allocated.` : `${money(-left)} ${name} over the pot.`
  })
  return words.join(' ') || 'Allocated in full.'
}

/** How many people of a group are on the grid. */
export const peopleCount = (group: Group): number => spiff.PEOPLE[group].length
