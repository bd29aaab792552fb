// The count sheet: a row for each part, with a box to type into.
import { boxOf, tell, tellSum, wireArrows, wireGridKeys, wireWheel } from '../../page/index.ts'
import { numberIn, rnKeypad, sum } from '../../session/index.ts'
import { $, assign, draw, html, type Markup, rnBackLayerLeft, rnBackLayerOpened } from '../../theme/index.ts'
import { tidy, toThousandth } from '../figures.ts'
import { billOf, containsOf, nameOf, prodOf } from '../parts.ts'
import { changed, page, type CountMode, type CountRow } from '../state.ts'
import { show, whenLeaving } from '../views.ts'
import { MODES, withSign } from './modes.ts'

/** Shows a message on the count sheet. */
export const say = (words: string, tone?: 'ok' | 'busy'): void => tell('countMsg', words, tone)

/** What the last column says about the typed figure, and whether that differs from the expected one. */
function outcome({ expected, counted }: CountRow): { words: string; differs: boolean } {
  const typed = numberIn(counted)
  return {
    words: typed === null ? '' : MODES[page.COUNT_MODE].outcome(expected, typed),
    differs: typed !== null && toThousandth(typed - expected) !== 0,
  }
}

function row(line: CountRow, i: number): Markup {
  const { part_no, expected, counted } = line
  const [bill, contains, { words, differs }] = [billOf(part_no), containsOf(part_no), outcome(line)]
  return html`<tr data-i="${i}">
    <td class="mono">${bill}</td><td>${nameOf(part_no)}</td><td class="contains" title="${contains}">${contains}</td><td class="n">${tidy(expected)}</td>
    <td class="n"><input data-number inputmode="decimal" autocomplete="off" class="num" value="${counted}"
      aria-label="${MODES[page.COUNT_MODE].heads[1]}: ${bill}"></td>
    <td class="n diff${differs && ' gold'}">${words}</td></tr>`
}

export function renderCount(): void {
  const sought = boxOf('q').value.trim().toLowerCase()
  const names = (part: string) => [part, billOf(part), prodOf(part)?.part_short ?? '', nameOf(part)]
  const shown = page.ROWS.map((line, i) => ({ line, i })).filter(
    ({ line }) => !sought || names(line.part_no).some(name => name.toLowerCase().includes(sought)),
  )
  draw($('countRows'), html`${shown.map(({ line, i }) => row(line, i))}`)
  $('countTable').hidden = !shown.length
  $('countNone').hidden = shown.length > 0
  $('countNone').textContent = sought ? 'No line here matches that.' : 'Nothing is listed yet. Add a line below.'
  rnKeypad.claim($('countRows'))
  countTotals()
}

/** Draws the totals below the sheet. */
function countTotals(): void {
  const isCount = page.COUNT_MODE === 'count'
  // For a count, the differences from the expected figures; otherwise the typed quantities above 0.
  const typed = page.ROWS.flatMap(({ expected, counted }) => {
    const figure = numberIn(counted)
    return figure === null || (!isCount && figure <= 0) ? [] : [isCount ? toThousandth(figure - expected) : figure]
  })
  const [counted, added] = MODES[page.COUNT_MODE].totals
  tellSum('cDone', typed.length, ...counted)
  tellSum('cDiff', typed.filter(difference => difference !== 0).length, 'line differs', 'lines differ')
  tellSum('cNet', sum(typed), ...added)
  if (isCount) $('cNet').textContent = withSign(sum(typed))
}

function takeTyped(box: HTMLInputElement): void {
  const line = page.ROWS[Number(box.closest('tr')!.dataset.i)]!
  line.counted = box.value
  const cell = box.closest('tr')!.querySelector('.diff')!
  const { words, differs } = outcome(line)
  cell.textContent = words
  cell.classList.toggle('gold', differs)
  countTotals()
}

/** Opens the count sheet for one of its uses. `away`: sentences about goods that are on their way, for the person who counts. */
export function openSheet(mode: CountMode, rows: CountRow[], away: string[] = []): void {
  const { title, sub, heads, post, crumb } = MODES[mode]
  assign(page, { COUNT_MODE: mode, ROWS: rows })
  $('countTitle').textContent = title
  draw($('countSub'), html`${sub}${away.map(words => html`<br><span class="gold">${words}</span>`)}`)
  for (const [i, id] of ['cHExp', 'cHVal', 'cHDiff'].entries()) $(id).textContent = heads[i]!
  $('cDiffWrap').hidden = mode !== 'count'
  $('xferToWrap').hidden = mode !== 'transfer'
  // No parts can be added to a stock order. If other parts came with it, they are received on a sheet of their own.
  $('addStrip').hidden = mode === 'order'
  $('countPost').textContent = post
  const here = page.WH ? page.LOC!.name || 'Warehouse' : `Territory ${page.TERR!.name} inventory`
  draw($('crumbCount'), html`<a href="app.html">Home</a> › <a href="#" class="toHand">${here}</a> › ${crumb}`)
  boxOf('addPart').value = ''
  tell('addMsg', '')
  say('')
  renderCount()
  show('count')
  rnBackLayerOpened()
}

/** Closes the sheet, and shows the stock. */
export function exitCount(): void {
  // The stock order may have been received on another device while its sheet was open, so the list of waiting orders is read again.
  if (page.ORDER_DOC) void changed('waiting')
  assign(page, { ROWS: [], ORDER_DOC: null })
  show('hand')
}

export function wireSheet(): void {
  $('countRows').addEventListener('input', ({ target }) => takeTyped(target as HTMLInputElement))
  wireGridKeys($('countRows'))
  wireWheel($('countRows'))
  wireArrows($('countRows'))
  $('q').addEventListener('input', renderCount)
  // When another view takes the sheet's place, the sheet's entry in the browser's history is removed.
  whenLeaving('count', () => void rnBackLayerLeft())
}
