// The promo budget: what a territory wrote off, gave away or used as equipment, against the share of its sales that it may spend on that.
import { batches, rnFetchAll } from '../../data/index.ts'
import { client, newest } from '../../page/index.ts'
import { money, rnCompleted, rnToday, rnVoid, sum, usDay } from '../../session/index.ts'
import { $, draw, html, type Markup } from '../../theme/index.ts'
import type { RecordCard } from '../record/cards.ts'
import { isInternal, page, type Account } from '../state.ts'
import { budgetOf, fiscalStart, monthsFrom, type Budget, type Spending } from './months.ts'

/** "2026-08" as "Aug 2026". */
const monthName = (key: string) =>
  new Date(`${key}-15T12:00:00`).toLocaleDateString('en-US', { month: 'short', year: 'numeric' })

/** Reads the settings of the promo budget. `share`: its part of the sales, as a fraction. `start`: the first day of the fiscal year. */
async function readSettings() {
  const { data } = await client
    .from('rn_distributor_settings')
    .select('promo_budget_show, promo_budget_pct, fiscal_year_start')
    .eq('distributor_id', page.ME!.distributor_id!)
    .maybeSingle()
  return {
    isShown: data?.promo_budget_show !== false,
    share: Number(data?.promo_budget_pct ?? 0.04),
    start: fiscalStart(data?.fiscal_year_start, rnToday()),
  }
}

/** A query for documents with their totals. */
const documentSummaries = () => client.from('rn_invoice_summary')

/**
 * Reads the documents since `start`. Those of stores, by their day of delivery, are the sales. Those of the accounts for write-offs, promotions and
 * equipment, by their date, are what was `spent`.
 */
async function readDocuments(account: Account, start: string) {
  // The accounts for write-offs, promotions and equipment, the open one included. All others are stores.
  const internalIds = [...new Set([account.id, ...page.ACCTS.map(({ id }) => id).filter(isInternal)])]
  const storeIds = page.ACCTS.map(({ id }) => id).filter(id => !internalIds.includes(id))
  // The documents of the accounts for write-offs, promotions and equipment, and in batches those of the stores.
  const [spent, ...sales] = await Promise.all([
    rnFetchAll(() =>
      documentSummaries()
        .select('id, account_id, document_no, kind, status, cost_total, doc_date, voided_at')
        .in('account_id', internalIds)
        .gte('doc_date', start),
    ),
    ...batches(storeIds, 120).map(some =>
      rnFetchAll(() =>
        documentSummaries()
          .select('id, kind, status, cost_total, signed_at, signed_on_paper, delivered_at, voided_at')
          .in('account_id', some)
          .gte('delivered_at', new Date(`${start}T00:00:00`).toISOString()),
      ),
    ),
  ])
  return {
    spent,
    sales: sales.flatMap(({ data }) => data),
    error: [spent, ...sales].find(({ error }) => error)?.error ?? null,
  }
}

/** Reads for what purpose each document gave goods away. A document whose purpose can't be read counts as a write-off. */
async function readPurposes(ids: string[]): Promise<Map<string, string | null>> {
  const answers = await Promise.all(
    batches(ids).map(some => rnFetchAll(() => client.from('rn_invoices').select('id, product_kind').in('id', some))),
  )
  return new Map(answers.flatMap(({ data }) => data).map(({ id, product_kind }) => [id, product_kind]))
}

/** Whether the page still shows this account's record. */
const isOpen = ({ id }: Account) => page.CURRENT?.id === id

/** Reads what the promo budget is worked out from; null if the distributor doesn't show the budget. */
async function readBudget(account: Account) {
  const settings = await readSettings()
  if (!settings.isShown) return null
  if (isOpen(account) && $('cardPromo').hidden) {
    $('cardPromo').hidden = false
    $('promoSub').textContent = 'Reading…'
    $('promoCnt').textContent = ''
    $('promoBody').replaceChildren()
  }
  const documents = await readDocuments(account, settings.start)
  // The documents for what was written off, given away or used as equipment, without drafts and void ones.
  const issuedDocs = documents.spent.data.filter(doc => !rnVoid(doc) && doc.status !== 'draft')
  return {
    ...settings,
    ...documents,
    issuedDocs,
    purposes: documents.error ? new Map<string, string>() : await readPurposes(issuedDocs.map(({ id }) => id)),
  }
}

const loadPromoBudget = newest(readBudget, (read, account) => {
  if (!isOpen(account)) return
  $('cardPromo').hidden = !read
  if (!read) return
  // `spent`: all documents for what was written off, given away or used as equipment; `issuedDocs`: those that are neither drafts nor void;
  // `purposes`: what each of these was for, by the document's id.
  const { share, start, spent, sales, issuedDocs, purposes, error } = read
  if (error) {
    $('promoSub').textContent = ''
    draw($('promoBody'), html`<p class="msg">Could not read the budget: ${error.message}</p>`)
    return false
  }
  const kindOf = (id: string): Spending['kind'] =>
    ({ promo: 'promo', equipment: 'equipment' } as const)[purposes.get(id) ?? ''] ?? 'writeoffs'
  const budget = budgetOf(
    monthsFrom(start, rnToday()),
    sales
      .filter(doc => rnCompleted(doc) && doc.kind !== 'oem')
      .map(doc => ({ month: rnToday(doc.delivered_at!).slice(0, 7), amount: Number(doc.cost_total ?? 0) })),
    issuedDocs.map(doc => ({
      month: doc.doc_date.slice(0, 7),
      amount: Number(doc.cost_total ?? 0),
      kind: kindOf(doc.id),
    })),
    share,
  )
  drawBudget(budget, share, start, spent.data.filter(doc => !rnVoid(doc) && doc.status === 'draft').length)
})

/** What the budget is spent on, with the headings of the columns. */
const kindWords = { writeoffs: 'Write-offs', promo: 'Promo', equipment: 'Equipment' }
const budgetKinds = ['writeoffs', 'promo', 'equipment'] as const

function drawBudget(budget: Budget, share: number, start: string, drafts: number): void {
  const percent = `${Number((share * 100).toFixed(2))}%`
  // `isCut`: whether months before the first figure were left out.
  const { months, isCut, sales: totalSales, spent: totalSpent } = budget
  $('promoCnt').textContent = `· ${money(totalSpent)} of ${money(budget.budget)} used`
  $('promoSub').textContent =
    `${percent} of territory ${page.TERR?.name}'s V&O sales since ${usDay(start)}, the start of the fiscal year, against the V&O value of ` +
    'what was written off, handed out as promo or used as equipment parts through this account. Set on Home › Settings.' +
    (isCut
      ? ` Fieldhand's own sales start in ${monthName(months[0]!.key)}; the months before were billed outside it.`
      : '')
  const leftCell = (amount: number): Markup => html`<td class="n${amount < 0 && ' bad'}">${money(amount)}</td>`
  const spentCell = (words: string, amount: number) =>
    html`<td class="n below" data-label="${words}">${amount ? money(amount) : '—'}</td>`
  draw(
    $('promoBody'),
    html`<div class="scroll"><table class="stacks" data-nosort>
    <thead><tr><th>Month</th><th class="n">V&amp;O sales</th><th class="n">Budget (${percent})</th><th class="n below">Write-offs</th><th class="n below">Promo</th>
      <th class="n below">Equipment</th><th class="n">Left, running</th></tr></thead>
    <tbody>${months.map(
      row => html`<tr><td>${monthName(row.key)}</td><td class="n">${money(row.sales)}</td><td class="n">${money(row.sales * share)}</td>
      ${budgetKinds.map(kind => spentCell(kindWords[kind], row[kind]))}${leftCell(row.left)}</tr>`,
    )}</tbody>
    <tfoot><tr><td><b>So far</b></td><td class="n">${money(totalSales)}</td><td class="n">${money(budget.budget)}</td>
      ${budgetKinds.map(kind => spentCell(kindWords[kind], sum(months.map(row => row[kind]))))}${leftCell(budget.left)}</tr></tfoot></table></div>
    ${drafts > 0 && html`<p class="muted">${drafts === 1 ? '1 draft is' : `${drafts} drafts are`} on this account and not counted until issued.</p>`}`,
  )
}

export const budgetCard: RecordCard = {
  async read(account) {
    $('cardPromo').hidden = true
    if (isInternal(account.id)) await loadPromoBudget(account)
  },
}
