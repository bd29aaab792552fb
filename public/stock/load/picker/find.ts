// The search in the picker, which is the list of parts to add to a load ticket. It jumps from match to match, and hides no rows.
import { typedIn } from '../../../page/index.ts'
import { $ } from '../../../theme/index.ts'
import { billOf, nameOf } from '../../parts.ts'

/** Which of the matches is highlighted, by its number. */
let FIND_AT = 0

/** The matching rows: first those whose part number begins with the text, then those that have it anywhere in their number or name. */
function matches(text: string): HTMLElement[] {
  const rows = [...$('lpBody').children] as HTMLElement[]
  const spellings = ({ dataset: { part = '' } }: HTMLElement) => [part, billOf(part)].map(words => words.toLowerCase())
  const beginning = rows.filter(row => spellings(row).some(words => words.startsWith(text)))
  const beginningSet = new Set(beginning)
  const names = (row: HTMLElement) => [...spellings(row), nameOf(row.dataset.part!).toLowerCase()]
  const containing = rows.filter(row => !beginningSet.has(row) && names(row).some(words => words.includes(text)))
  return [...beginning, ...containing]
}

/** Scrolls to a row. The rows around it get their real heights only as they come into view, so this is repeated for a few frames. */
function scrollToTop(row: Element, frames = 8): void {
  if (!row.matches('.found')) return
  $('lpRows').scrollTop += row.getBoundingClientRect().top - $('lpHead').getBoundingClientRect().bottom
  if (frames) requestAnimationFrame(() => scrollToTop(row, frames - 1))
}

/** Goes to the first match (0), the next one (1) or the previous one (-1). */
export function findInPicker(step: -1 | 0 | 1, scroll = true): void {
  $('lpBody').querySelector('.found')?.classList.remove('found')
  const text = typedIn('lpFind').toLowerCase()
  const all = text ? matches(text) : []
  FIND_AT = step && all.length ? (FIND_AT + step + all.length) % all.length : 0
  $('lpHits').textContent = !text ? '' : all.length ? `${FIND_AT + 1} of ${all.length}` : 'none'
  const row = all[FIND_AT]
  if (!row) return
  row.classList.add('found')
  if (scroll) scrollToTop(row)
}
