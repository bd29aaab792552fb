// Shows what an import of the chosen workbook would write: how many lists, products and prices, with warnings.
import { boxOf, tell } from '../../page/index.ts'
import { $, draw, grouped, html, type Markup } from '../../theme/index.ts'
import { clearLog } from '../apply/log.ts'
import { isDated } from '../apply/rows.ts'
import { page, whenChanged } from '../state.ts'
import { BASELINE_FROM, type Parsed } from '../workbook/read.ts'
import { unchosenTwins } from './twins.ts'
import { warningsOf } from './warnings.ts'

/** Disables "Apply", and says why. */
export function showImpossible(why: string, tone?: 'busy'): void {
  boxOf('apply').disabled = true
  tell('applyMsg', why, tone)
}

/** A line of the summary: what was counted, and the result. */
type Sum = [what: Markup | string, count: Markup | string | number]

function sums(parsed: Parsed): Sum[] {
  /** `seenCols`: what the workbook has columns for. `notes`: what was noticed while it was read. */
  const { products, lists, withPricing, priceFrom, seenCols, notes } = parsed
  /** The parts of all lists. A part that is on several lists counts on each. */
  const members = [...lists.values()].flatMap(list => [...list.values()])
  const kits = [...products.values()].filter(product => product.is_kit)
  /** How many parts of the lists have a price. */
  const priced = members.filter(({ price }) => typeof price === 'number').length
  /** The price lists, by the heading of the column that their prices are read from. */
  const columns = grouped([...notes.prices], ([, { read }]) => read)
  columns.delete(null)
  /** What becomes of the prices on file. */
  const effect =
    priceFrom === BASELINE_FROM
      ? html`<span class="pill gold">baseline — overwrites in place</span>`
      : html`<span class="pill">supersedes; earlier prices kept</span>`
  const plan = page.PRICE_PLAN
  const pricing: Sum[] = !withPricing
    ? [['Pricing', html`<span class="pill">not read</span>`]]
    : [
        ['Pricing', html`<span class="pill gold">included</span> ${priced} of ${members.length} priced`],
        [
          'Prices are read from',
          [...columns].map(([column, some]) => `“${column}” (${some.map(([list]) => list).join(', ')})`).join(' · ') ||
            '—',
        ],
        ['These prices take effect', html`${priceFrom} ${effect}`],
        ...(plan && isDated(parsed)
          ? [
              [
                'of those, actually changing',
                `${plan.changed} changing · ${plan.brandNew} new to a list · ${plan.unchanged} unchanged`,
              ] satisfies Sum,
            ]
          : []),
      ]
  return [
    ['Price lists', lists.size],
    ['Products', products.size],
    [html`<span class="part">of which kits</span>`, kits.length],
    ['Kit components', kits.reduce((sum, kit) => sum + kit.components.length, 0)],
    ['List memberships', members.length],
    ['OEM parts tagged', [...products.values()].filter(product => product.oem).length],
    ...pricing,
    ['Columns this sheet fills', [...seenCols].join(', ') || '—'],
  ]
}

function showPreview(): void {
  const parsed = page.PARSED!
  const warnings = warningsOf(parsed, page.PRICE_PLAN)
  draw(
    $('summary'),
    html`
    <table data-nosort><thead><tr><th>What</th><th>Count</th></tr></thead>
      <tbody>${sums(parsed).map(([what, count]) => html`<tr><td>${what}</td><td>${count}</td></tr>`)}</tbody></table>
    ${warnings.length > 0 && html`<div class="warnings">${warnings.map(warning => html`<p>· ${warning}</p>`)}</div>`}`,
  )
  $('preview').hidden = false
  clearLog()
  boxOf('apply').disabled = false
  tell('applyMsg', '')
  if (!parsed.lists.size) showImpossible('Tick at least one price list tab.', 'busy')
  else if (unchosenTwins(parsed).length) showImpossible('First say which parts the numbers above are.', 'busy')
}

/** Shows why nothing can be imported, in place of the preview. */
export function showProblem(why: string): void {
  draw($('tabs'), html``)
  draw($('summary'), html`<p class="msg">${why}</p>`)
  $('preview').hidden = false
  clearLog()
  showImpossible('')
}

export function wirePreview(): void {
  whenChanged(['workbook'], showPreview)
}
