// The Print button of a page on which a search box hides lines.
import { $ } from '../theme/index.ts'
import { boxOf } from './controls.ts'

/** Wires the Print button. The search box is emptied first, and `render` draws the lines again: the totals on the paper count all of them. */
export function wirePrint(button: string, searchBox: string, render: () => void): void {
  const showAll = () => {
    if (!boxOf(searchBox).value) return
    boxOf(searchBox).value = ''
    render()
  }
  addEventListener('beforeprint', showAll)
  $(button).addEventListener('click', () => {
    // The Android app prints without a `beforeprint`.
    showAll()
    window.print()
  })
}
