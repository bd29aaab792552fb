// The list of the workbook's tabs. Somebody can untick those that are not to be imported.
import { $, counted, draw, html, type Markup } from '../../theme/index.ts'
import { page, whenChanged } from '../state.ts'
import { OEM_TAB, type Tab } from '../workbook/tabs.ts'
import { readAgain } from './file.ts'
import { askTwins, chooseOnFile } from './twins.ts'

const partsWords = (n: number) => `${n} part${n === 1 ? '' : 's'}`

/** What is read from the tab "OEM Master". `n`: how many parts it has. */
function oemSentence(n: number): string {
  const { oem, withPricing } = page.PARSED!
  const figures = [...oem.values()].flatMap(({ price, incentive }) => [price, incentive])
  if (!withPricing) return `the manufacturer bills ${partsWords(n)} — their prices are not imported`
  return figures.some(figure => typeof figure === 'number')
    ? `corporate OEM pricing for ${partsWords(n)} — applied to every list that carries them`
    : `the manufacturer bills ${partsWords(n)} — no prices found, under “Dealer cost from …” or “Price”`
}

function sentenceOf({ kind, n, onFile, typed }: Tab): Markup | string {
  if (kind === 'off') return 'not imported'
  if (kind === 'history') return 'an earlier year — kept as history, never loaded'
  if (kind === 'skipped') return 'no part-number column — nothing to read'
  if (kind === 'overview') return 'an overview — its parts are read from the price list tabs'
  if (kind === 'oem') return oemSentence(n)
  /** Whether the tab changes a list on file, or makes a new one. */
  const fate = onFile
    ? 'updates the list on file'
    : html`<b class="gold">a NEW price list — no list on file has this name</b>`
  return html`${kind === 'matrix' ? 'pricing matrix' : 'price list'}, ${partsWords(n)} — ${fate}${
    typed && ` (the tab says “${typed}”; read as the list on file)`
  }`
}

/** Whether a tab can't be imported, so that nobody can tick it. */
const isNever = ({ kind }: Tab) => ['history', 'skipped', 'overview'].includes(kind)

function lineOf(tab: Tab, i: number): Markup {
  const never = isNever(tab)
  const state = never ? html` disabled` : tab.kind !== 'off' && html` checked`
  return html`<li><label class="tick${never && ' never'}">
    <input type="checkbox" id="tab${i}" data-tab="${tab.raw}"${state}><span><b>${tab.name}</b> — ${sentenceOf(tab)}</span>
  </label></li>`
}

/**
 * Asks whether the manufacturer still bills parts that are marked so in the catalogue, but are missing on the workbook's tab of such parts. If not,
 * stores are billed for them, also on slips that are still open.
 */
function askUntag(parts: string[]): Markup {
  const [are, them] = parts.length === 1 ? ['is', 'it'] : ['are', 'them']
  return html`<p class="gold"><b>${counted(parts.length, 'part')} that the manufacturer bills ${are} not on ${OEM_TAB}</b>:
    ${parts.join(', ')}</p>
    <label class="tick"><input type="checkbox" id="untag"${page.UNTAGS && html` checked`}><span>Bill the stores for ${them} from now on,
      also on slips that are still open. Unticked, the manufacturer still bills ${them}.</span></label>`
}

function showTabs(): void {
  /** The control in the list that has the focus. A date that is being typed above keeps it: `focus()` would cut the typing short. */
  const focusedId = $('tabs').querySelector(':focus')?.id
  /** Parts that the manufacturer bills, as the catalogue says, but that the workbook's tab of such parts lacks. */
  const untagged = page.PARSED?.notes.untagged ?? []
  /** Whether prices are imported, but not those of the tab "OEM Master". */
  const withoutOem =
    page.PARSED?.withPricing && page.TABS.some(({ kind, raw }) => kind === 'off' && raw.trim() === OEM_TAB)
  draw(
    $('tabs'),
    html`
    <div class="row"><h3>Tabs in this workbook</h3><span class="muted">${page.BOOK?.file.name}</span><span class="spacer"></span>
      <span class="nowrap"><button type="button" id="tickAll" class="btn quiet sm">tick all</button><button
        type="button" id="untickAll" class="btn quiet sm">untick all</button></span></div>
    <p class="note">An unticked tab is not read at all — nothing on its list changes.</p>
    <ul>${page.TABS.map(lineOf)}</ul>
    ${
      page.TABS.some(({ kind }) => kind === 'skipped') &&
      html`<p class="note">Part numbers are read from the column headed “Part number”, “Proper Part Number”, “Item” or “SKU”.</p>`
    }
    ${
      withoutOem &&
      html`<p class="gold">${OEM_TAB} is unticked: an OEM part on a ticked list takes that sheet's own price
      wherever it differs from the corporate price in force. Tick it to keep OEM pricing as it is.</p>`
    }
    ${untagged.length > 0 && askUntag(untagged)}
    ${page.PARSED && askTwins(page.PARSED)}`,
  )
  // Drawing the list again has removed the control that had the focus. The new control in its place gets the focus.
  if (focusedId) document.getElementById(focusedId)?.focus()
}

export function wireTabs(): void {
  const changeAndRead = (change: () => unknown) => {
    change()
    readAgain()
  }
  whenChanged(['workbook'], showTabs)
  $('tabs').addEventListener('change', event => {
    const tick = event.target as HTMLInputElement
    const { twin } = tick.dataset
    if (twin !== undefined)
      return changeAndRead(() => (tick.value ? page.MEANT.set(twin, tick.value) : page.MEANT.delete(twin)))
    if (tick.id === 'untag') return changeAndRead(() => (page.UNTAGS = tick.checked))
    changeAndRead(() => page.TAB_OFF[tick.checked ? 'delete' : 'add'](tick.dataset.tab!))
  })
  $('tabs').addEventListener('click', event => {
    const { id } = event.target as HTMLElement
    if (id === 'tickAll') changeAndRead(() => page.TAB_OFF.clear())
    if (id === 'allOnFile') changeAndRead(() => chooseOnFile(page.PARSED!))
    if (id !== 'untickAll') return
    changeAndRead(() => {
      for (const tab of page.TABS) if (!isNever(tab)) page.TAB_OFF.add(tab.raw)
    })
  })
}
