// The search keeps the picker's list whole and jumps within it.
import { typedIn } from '../../../page/index.ts'
import { $ } from '../../../theme/index.ts'
import { billOf, nameOf } from '../../parts.ts'

let FIND_AT = 0

function matches(text: string): HTMLElement[] {
  const rows = [...$('lpBody').children] as HTMLElement[]
  const spellings = ({ dataset: { part = '' } }: HTMLElement) => [part, billOf(part)].map(words => words.toLowerCase())
  const begins = rows.filter(row => spellings(row).some(words => words.startsWith(text)))
  const known = new Set(begins)
  const names = (row: HTMLElement) => [...spellings(row), nameOf(row.dataset.part!).toLowerCase()]
  const holds = rows.filter(row => !known.has(row) && names(row).some(words => words.includes(text)))
  return [...begins, ...holds]
}

/** Rows turn out higher or lower than they were taken for once they come near: it takes a few frames until they stand. */
function toTop(row: Element, frames = 8): void {
  if (!row.matches('.found')) return
  $('lpRows').scrollTop += row.getBoundingClientRect().top - $('lpHead').getBoundingClientRect().bottom
  if (frames) requestAnimationFrame(() => toTop(row, frames - 1))
}

/** Finds afresh (0), or goes on to the next match (1) or the one before (-1). */
export function findInPicker(step: -1 | 0 | 1, scroll = true): void {
  $('lpBody').querySelector('.found')?.classList.remove('found')
  const text = typedIn('lpFind').toLowerCase()
  const all = text ? matches(text) : []
  FIND_AT = step && all.length ? (FIND_AT + step + all.length) % all.length : 0
  $('lpHits').textContent = !text ? '' : all.length ? `${FIND_AT + 1} of ${all.length}` : 'none'
  const row = all[FIND_AT]
  if (!row) return
  row.classList.add('found')
  if (scroll) toTop(row)
}
