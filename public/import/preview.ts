// What the workbook in hand would do: its tabs, the sums, and what to look at twice.
import { $, draw, html, type Markup } from '../theme/index.ts'
import { clearLog } from './log.ts'
import { BASELINE_FROM, type Parsed } from './read.ts'
import { page } from './state.ts'
import { OEM_TAB, type Tab } from './tabs.ts'
import { warningsOf } from './warnings.ts'

export function sayOfApply(message: string, tone: 'ok' | 'bad' | 'busy' = 'bad'): void {
  $('applyMsg').textContent = message
  $('applyMsg').className = `msg ${tone}`
}

/** Takes "Apply" away; what is asked for cannot be written, or not yet. */
export function showImpossible(why: string, tone?: 'busy'): void {
  $<HTMLButtonElement>('apply').disabled = true
  sayOfApply(why, tone)
}

const parts = (n: number) => `${n} part${n === 1 ? '' : 's'}`

function sentenceOf({ kind, n, onFile, typed }: Tab): Markup | string {
  if (kind === 'off') return 'not imported'
  if (kind === 'history') return 'an earlier year — kept as history, never loaded'
  if (kind === 'skipped') return 'no part-number column — nothing to read'
  if (kind === 'oem') return `corporate OEM pricing for ${parts(n)} — applied to every list that carries them`
  return html`${kind === 'matrix' ? 'pricing matrix' : 'price list'}, ${parts(n)} — ${
    onFile ? 'updates the list on file' : html`<b class="gold">a NEW price list — no list on file has this name</b>`}${
    typed && ` (the tab says “${typed}”; read as the list on file)`}`
}

export function showTabs(): void {
  const focused = document.activeElement?.id
  const line = (tab: Tab, i: number) => {
    const never = tab.kind === 'history' || tab.kind === 'skipped'
    return html`<li><label class="tick${never && ' never'}"><input type="checkbox" id="tab${i}" data-tab="${tab.raw}"${
      never ? html` disabled` : tab.kind !== 'off' && html` checked`}><span><b>${tab.name}</b> — ${sentenceOf(tab)}</span></label></li>`
  }
  const withoutOem = page.PARSED?.withPricing && page.TABS.some(({ kind, raw }) => kind === 'off' && raw.trim() === OEM_TAB)
  draw($('tabs'), html`
    <div class="row"><h3>Tabs in this workbook</h3><span class="muted">${page.BOOK?.file.name}</span><span class="spacer"></span>
      <span class="nowrap"><button type="button" id="tickAll" class="btn quiet sm">tick all</button><button type="button" id="untickAll" class="btn quiet sm">untick all</button></span></div>
    <p class="note">An unticked tab is not read at all — nothing on its list changes.</p>
    <ul>${page.TABS.map(line)}</ul>
    ${withoutOem && html`<p class="gold">${OEM_TAB} is unticked: an OEM part on a ticked list takes that sheet's own price wherever it differs from the corporate price in force. Tick it to keep OEM pricing as it is.</p>`}`)
  // A keyboard goes on where it was.
  if (focused) document.getElementById(focused)?.focus()
}

function sums({ products, lists, withPricing, priceFrom, seenCols }: Parsed): [what: Markup | string, count: Markup | string | number][] {
  const members = [...lists.values()].flatMap(list => [...list.values()])
  const kits = [...products.values()].filter(product => product.is_kit)
  const plan = page.PRICE_PLAN
  return [
    ['Price lists', lists.size],
    ['Products', products.size],
    [html`<span class="part">of which kits</span>`, kits.length],
    ['Kit components', kits.reduce((sum, kit) => sum + kit.components.length, 0)],
    ['List memberships', members.length],
    ['OEM parts tagged', [...products.values()].filter(product => product.oem).length],
    ['Pricing', withPricing ? html`<span class="pill gold">included</span> ${members.filter(({ price }) => price !== null).length} of ${members.length} priced`
      : html`<span class="pill">not read</span>`],
    ...withPricing ? [['These prices take effect', html`${priceFrom} ${priceFrom === BASELINE_FROM
      ? html`<span class="pill gold">baseline — overwrites in place</span>` : html`<span class="pill">supersedes; earlier prices kept</span>`}`] as [string, Markup]] : [],
    ...withPricing && plan
      ? [['of those, actually changing', `${plan.changed} changing · ${plan.brandNew} new to a list · ${plan.unchanged} unchanged`] as [string, string]] : [],
    ['Columns this sheet fills', [...seenCols].join(', ') || '—'],
  ]
}

export function showPreview(parsed: Parsed): void {
  showTabs()
  const warnings = warningsOf(parsed)
  draw($('summary'), html`
    <table data-nosort><thead><tr><th>What</th><th>Count</th></tr></thead>
      <tbody>${sums(parsed).map(([what, count]) => html`<tr><td>${what}</td><td>${count}</td></tr>`)}</tbody></table>
    ${warnings.length > 0 && html`<div class="warnings">${warnings.map(warning => html`<p>· ${warning}</p>`)}</div>`}`)
  $('preview').hidden = false
  clearLog()
  $<HTMLButtonElement>('apply').disabled = false
  sayOfApply('')
  if (!parsed.lists.size) showImpossible('Tick at least one price list tab.', 'busy')
}

/** Nothing can be applied, and why. */
export function showProblem(why: string): void {
  draw($('tabs'), html``)
  draw($('summary'), html`<p class="msg">${why}</p>`)
  $('preview').hidden = false
  clearLog()
  showImpossible('')
}
