// Builds the incentive grid of an account that has none: with a column for each service, or with one for each amount that services pay.
import { client, insertRefusal, tell, withButtonOff } from '../../page/index.ts'
import { $, counted, firstFew, html, type Markup } from '../../theme/index.ts'
import { accountWith, settingsOf } from '../state.ts'
import { load } from './load.ts'
import { chosenColumns, type Proposal, type Shape } from './propose.ts'
import { COUNTED, spiff, type CountedGroup } from './state.ts'

export const GROUP_TITLE = { advisor: 'Advisors', technician: 'Technicians', parts: 'Parts' }
/** The words for the two ways to count: a column for each service, or one for each amount. */
const SHAPE_TEXT: Record<Shape, string> = { service: 'By service', band: 'By spiff amount' }

/** Whether to suggest a column for each service or one for each amount: what the account is set to, else what is usual for this group. */
function suggestedShape(group: CountedGroup): Shape {
  const mode = settingsOf(spiff.FOR ?? '')?.spiff_mode
  if (mode === 'band' || mode === 'product') return mode === 'band' ? 'band' : 'service'
  return group === 'advisor' ? 'service' : 'band'
}

/** The question how one group is to be counted. `offers`: the columns that either answer would make. */
const shapeChoices = (
  group: CountedGroup,
  offers: Proposal['offers'][CountedGroup],
) => html`<fieldset data-group="${group}">
  <legend>${GROUP_TITLE[group]}</legend>
  ${(['service', 'band'] as const).map(
    shape => html`<label class="tick">
      <input type="radio" name="shape_${group}" value="${shape}"${suggestedShape(group) === shape && html` checked`}>
      <span>${SHAPE_TEXT[shape]} — ${counted(offers[shape].length, 'column')}<small>${firstFew(
        offers[shape].map(({ name }) => name),
        7,
      )}</small></span></label>`,
  )}</fieldset>`

/** Says why the grid would get columns for tokens only. */
const nothingPaidNote = html`<p class="gold">No service here pays an incentive yet, so only tokens get a column. Type what each one pays on the Products / Pricing card first, under Pricing.</p>`

/** The question how to build the grid. It takes the grid's place while the account has no columns. */
export function seedPrompt({ offers, tokens, brands }: Proposal): Markup {
  const groups = COUNTED.filter(group => offers[group].service.length)
  if (!groups.length && !tokens.length) {
    return html`<h3>Build this grid</h3>
      <p class="sub">Nothing on this account's price list carries a spiff rate yet, so there is nothing to count. Set an advisor or technician incentive on the Products / Pricing card above and it appears here.</p>`
  }
  const tokenNames = firstFew(
    tokens.map(({ name }) => name),
    7,
  )
  return html`<div id="spBuild"><h3>Build this grid</h3>
    <p class="sub">How should this account be counted? You can change it later, and either way the rates are copied from its price list.</p>
    ${groups.length ? groups.map(group => shapeChoices(group, offers[group])) : nothingPaidNote}
    ${
      tokens.length > 0 &&
      html`<p class="sub">Technicians also get ${tokenNames}${
        brands.length > 0 && ` — this account carries ${brands.join(' and ')} parts`
      }.</p>`
    }
    <button type="button" id="spBuildGo" class="btn go" data-act="build">Build the grid</button></div>`
}

/** The id of each column that was sent, by its account and contents, so that sending the grid again makes no column twice. */
const sentColumnIds = new Map<string, string>()
function columnIdFor(contents: string): string {
  const id = sentColumnIds.get(contents) ?? crypto.randomUUID()
  sentColumnIds.set(contents, id)
  return id
}

/** Saves the grid's columns, for each group by service or by amount, as was chosen, and shows the grid. */
export async function buildGrid(): Promise<void> {
  const account = accountWith(spiff.FOR)
  if (!account || !spiff.SEED) return
  const shapeOf = (group: CountedGroup): Shape =>
    $('spBuild').querySelector<HTMLInputElement>(`[name=shape_${group}][value=band]`)?.checked ? 'band' : 'service'
  const columns = chosenColumns(spiff.SEED, { advisor: shapeOf('advisor'), technician: shapeOf('technician') })
  const rows = columns.map(({ ord, ...column }) => ({
    ...column,
    ord,
    id: columnIdFor([account.id, ...Object.values(column)].join('|')),
    distributor_id: account.distributor_id,
    account_id: account.id,
  }))
  const insert = () => client.from('rn_account_spiff_columns').insert(rows).select('id')
  const why = await withButtonOff('spBuildGo', 'Building…', async () => insertRefusal(await insert(), rows.length))
  if (why === null) sentColumnIds.clear()
  if (spiff.FOR !== account.id) return
  if (why !== null) return tell('spiffMsg', why)
  await load(account)
}
