// The card of machines that went out on loan in the period, with a row for each territory that has lent any.
import { scopeWords } from '../../page/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import { money, totOf } from '../figures.ts'
import { agreementsIntro } from '../loans/card.ts'
import { noneWords } from '../period/reading.ts'
import { page, whenChanged, type OrgEntry } from '../state.ts'
import { terrLink, totalsLabel } from './cells.ts'

/** What a territory has lent. `signed`: how many of its agreements are signed. */
const loansOf = (entry: OrgEntry) => ({
  entry,
  agreements: entry.d.agree.length,
  machines: entry.d.machines.length,
  value: totOf(entry.d.machines, 'cost'),
  signed: entry.d.agree.filter(({ signed_at }) => signed_at).length,
})

const rowHtml = ({ entry, agreements, machines, value, signed }: ReturnType<typeof loansOf>) => html`<tr>
  <td>${terrLink(entry)}</td>
  <td class="n">${agreements}</td>
  <td class="n">${machines}</td>
  <td class="n">${money(value)}</td>
  <td class="n">${signed}</td>
</tr>`

function tableHtml(raised: ReturnType<typeof loansOf>[]): Markup {
  return html`<div class="scroll"><table id="orgEq">
    <thead><tr>
      <th>Territory</th><th class="n">Agreements</th><th class="n">Machines</th><th class="n">Value</th><th class="n">Signed</th>
    </tr></thead>
    <tbody>${raised.map(rowHtml)}</tbody>
    <tfoot><tr>
      <td>${totalsLabel()}</td>
      <td class="n">${totOf(raised, 'agreements')}</td>
      <td class="n">${totOf(raised, 'machines')}</td>
      <td class="n">${money(totOf(raised, 'value'))}</td>
      <td class="n">${totOf(raised, 'signed')}</td>
    </tr></tfoot>
  </table></div>`
}

function orgEquipCard(entries: OrgEntry[]): Markup {
  const raised = entries.map(loansOf).filter(({ agreements }) => agreements)
  return html`<h2>Equipment agreements raised — ${scopeWords(page)}</h2>
    ${agreementsIntro(page.PER!, 'seven', page.WEEK)}
    ${raised.length ? tableHtml(raised) : html`<p class="muted">${noneWords(page.UNREAD, ['agree'], 'None raised in this period.')}</p>`}`
}

export const wireOrgLoans = (): void =>
  whenChanged(['org'], () => draw($('equipCard'), html`${page.ORGDATA && orgEquipCard(page.ORGDATA)}`))
