// Asks about part numbers on the cards that are not in the catalogue, and can save them there as short names.
import { client } from '../../page/index.ts'
import { exactPart } from '../../session/index.ts'
import { $, counted, draw, firstFew, html, type Markup } from '../../theme/index.ts'
import { noteProductSaved } from '../load.ts'
import { resolveProduct } from '../shelf/lines.ts'
import { isDistributor, page } from '../state.ts'
import { cardsToImport, isTakenWhole } from './cards.ts'
import { aliasOwner, scanUnknownParts, unknownTarget, type UnknownPart } from './parts.ts'
import { bulk } from './state.ts'

/** What can become of lines with an unknown part number, each with its words in the list. */
const ACTIONS: [UnknownPart['action'], string][] = [
  ['keep', 'Import it as it is'],
  ['point', 'It is this product…'],
  ['skip', 'Leave the line out'],
]

const partQuestion = ([key, entry]: [string, UnknownPart]): Markup => html`<tr data-part="${key}">
  <td><b class="mono">${entry.spelling}</b><small>${counted(entry.lines, 'line')} · ${firstFew(entry.accounts, 3)}</small></td>
  <td>${entry.ambiguous ? 'two products answer to it, so it resolves to neither' : 'nothing in the catalogue answers to it'}</td>
  <td class="below"><select aria-label="What to do with ${entry.spelling}">${ACTIONS.map(
    ([value, words]) => html`<option value="${value}"${value === entry.action && html` selected`}>${words}</option>`,
  )}</select>
    <div class="point"${entry.action !== 'point' && html` hidden`}>
      <input class="target" value="${entry.target}" placeholder="part number" autocomplete="off" spellcheck="false"
        aria-label="The product that ${entry.spelling} is">
      <label class="tick"${!isDistributor() && html` hidden`}><input type="checkbox"${entry.alias && html` checked`}>
        <span>also remember ${entry.spelling} as its short name</span></label>
      <p class="hint"></p>
    </div></td>
</tr>`

const questionsHtml = (unknown: Map<string, UnknownPart>): Markup => html`
  <p><b>${
    unknown.size === 1
      ? '1 part number on these cards is not in the catalogue.'
      : `${unknown.size} part numbers on these cards are not in the catalogue.`
  }</b>
    A line imported as it is still records what the account carries, but it has no price and will not reach a load ticket.</p>
  <table class="stacks" data-nosort><thead><tr><th>On the card</th><th>Why</th><th class="below">What to do</th></tr></thead>
    <tbody>${[...unknown].map(partQuestion)}</tbody></table>`

/** Draws the questions about unknown part numbers again, for the cards that are ticked now. */
export function drawUnknownParts(): void {
  const cards = cardsToImport(bulk.CARDS).filter(row => isTakenWhole(row, bulk.CARDS))
  bulk.UNKNOWN = scanUnknownParts(cards, bulk.UNKNOWN, resolveProduct, page.PRODUCT_LOOSE)
  const host = $('unknownParts')
  host.hidden = !bulk.UNKNOWN.size
  draw(host, host.hidden ? html`` : questionsHtml(bulk.UNKNOWN))
  for (const at of host.querySelectorAll<HTMLElement>('[data-part]')) paintHint(at)
}

/** The unknown part number that a row asks about. */
const partAt = (at: HTMLElement): UnknownPart => bulk.UNKNOWN.get(at.dataset.part!)!

/** Shows which product the typed part number stands for, and whether the Excel card's spelling may become that product's short name. */
function paintHint(at: HTMLElement): void {
  const entry = partAt(at)
  const [hint, tick] = [at.querySelector('.hint')!, at.querySelector<HTMLInputElement>('.tick input')!]
  const product = unknownTarget(entry, resolveProduct)
  // The product that has this spelling as its short name already.
  const aliasHolder = product && aliasOwner(entry.spelling, page.PRODUCTS)
  const isTaken = !!aliasHolder && aliasHolder.id !== product.id
  if (isTaken) tick.checked = entry.alias = false
  tick.disabled = !!entry.target && (!product || isTaken)
  const name = product && product.part_no + (product.description ? ` — ${product.description}` : '')
  hint.className = `hint ${!entry.target || (product && !isTaken) ? 'muted' : product ? 'gold' : 'bad'}`
  hint.textContent = !entry.target
    ? ''
    : !product
      ? 'No product answers to that.'
      : isTaken
        ? `${name}.  Cannot be its short name: ${aliasHolder.part_no} already answers to ${entry.spelling}.`
        : name
}

/**
 * Listens for answers about unknown part numbers. Called once each time the list of cards is drawn as a whole: the element around the questions stays
 * when they are redrawn.
 */
export function wireUnknownParts(): void {
  const host = $('unknownParts')
  host.addEventListener('input', ({ target }) => {
    const at = (target as Element).closest<HTMLElement>('[data-part]')!
    const entry = partAt(at)
    if (target instanceof HTMLSelectElement) {
      entry.action = target.value as UnknownPart['action']
      at.querySelector<HTMLElement>('.point')!.hidden = entry.action !== 'point'
    } else if ((target as HTMLInputElement).type === 'checkbox') entry.alias = (target as HTMLInputElement).checked
    else entry.target = (target as HTMLInputElement).value.trim()
    paintHint(at)
  })
}

/** Saves short names in the catalogue. Returns a text for each that was saved. */
export async function writePartAliases(): Promise<string[]> {
  const written: string[] = []
  for (const entry of bulk.UNKNOWN.values()) {
    const product = entry.alias && unknownTarget(entry, resolveProduct)
    if (!product || (aliasOwner(entry.spelling, page.PRODUCTS) ?? product).id !== product.id) continue
    // oxlint-disable-next-line fieldhand/one-way -- a short name that was ticked in the review
    const { data } = await client
      .from('rn_products')
      .update({ part_short: entry.spelling })
      .eq('id', product.id)
      .eq('distributor_id', page.ME!.distributor_id!)
      .select('id')
    // A login that may not change the catalogue gets no error, only no row.
    if (!data?.length) continue
    noteProductSaved()
    written.push(`${entry.spelling} → ${product.part_no}`)
    product.part_short = entry.spelling
    const key = exactPart(entry.spelling)
    // A new map, because `resolveProduct` keeps its answers for as long as the map is the same one.
    if (!page.PRODUCT_BY.has(key)) page.PRODUCT_BY = new Map(page.PRODUCT_BY).set(key, product)
  }
  return written
}
