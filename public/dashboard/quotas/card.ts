// The quota tracker: a year's goals, its weeks, and what it pays.
import { rnParam, rnViewUrl } from '../../session/index.ts'
import { $, html } from '../../theme/index.ts'
import { page, whenChanged } from '../state.ts'
import { note } from './note.ts'
import { loadOrg } from './org.ts'
import { wireSaving } from './save-week.ts'
import { loadTerritory } from './territory.ts'

async function mount(): Promise<void> {
  $('quotas').hidden = false
  try {
    await (page.ORG ? loadOrg() : loadTerritory(rnParam('y')))
  } catch (error) {
    note(html`<p>The quota tracker could not be read: ${error instanceof Error ? error.message : String(error)}</p>`)
  }
}

/** On paper the tracker stands alone. */
function print(): void {
  document.body.classList.add('printTrk')
  window.print()
  setTimeout(() => document.body.classList.remove('printTrk'), 500)
}

export function wireQuotas(): void {
  whenChanged(['scope'], mount)
  wireSaving()
  $('printQuotas').addEventListener('click', print)
  $<HTMLSelectElement>('year').addEventListener('change', ({ target }) =>
    location.assign(rnViewUrl({ y: (target as HTMLSelectElement).value })),
  )
}
