// The boxes for headcounts show how many people are on the People card, until somebody types another number.
import type { Employee } from '../state.ts'
import { COUNTED } from './fields.ts'
import { controlOf } from './form.ts'
import { $ } from '../../theme/index.ts'

/** What the headcounts need to know of a person. */
type Counted = Pick<Employee, 'name' | 'kind' | 'retired_at'>

/** The people on the People card, saved or not. */
let roster: () => Counted[] = () => []
export const setRoster = (rows: () => Counted[]): void => {
  roster = rows
}

/** How many people of a group the People card lists, without those who are retired or have no name. */
const countListed = (kind: string | undefined) =>
  roster().filter(person => person.kind === kind && !person.retired_at && person.name?.trim()).length

/** Whether the box shows how many people are on the People card, because nobody has typed a number into it. */
const showsCount = (box: HTMLInputElement) => box.dataset.counts === 'yes'

/** Updates the boxes that show how many people are on the People card. */
export function syncCounts(): void {
  for (const { column, counts } of COUNTED) {
    const box = controlOf('f_', column)
    if (showsCount(box)) box.value = String(countListed(counts) || '')
  }
}

/** Says beside each box that its number is counted, or that another number of people is listed. */
export function renderCountHints(): void {
  for (const { column, counts } of COUNTED) {
    const box = controlOf('f_', column)
    const n = countListed(counts)
    const differs = !showsCount(box) && /^\d+$/.test(box.value.trim()) && Number(box.value) !== n
    const hint = $(`f_${column}_hint`)
    hint.textContent = showsCount(box) ? 'counted below' : differs ? `${n} listed below` : ''
    hint.classList.toggle('gold', differs)
  }
}

/** Called after somebody has typed in a box. One that was emptied shows again how many people are on the People card. */
function countTouched(box: HTMLInputElement): void {
  box.dataset.counts = box.value.trim() ? 'no' : 'yes'
  syncCounts()
  renderCountHints()
}

export function wireCounts(): void {
  for (const { column } of COUNTED) {
    const box = controlOf('f_', column)
    box.addEventListener('input', () => countTouched(box))
  }
}
