// The quota tracker: a year's goals, its weeks, and the bonuses that the sales have earned.
import { boxOf, withViewLocked } from '../../page/index.ts'
import { rnParam } from '../../session/index.ts'
import { $, afterPrint, html } from '../../theme/index.ts'
import { page, whenChanged } from '../state.ts'
import { note } from './note.ts'
import { loadOrg } from './org.ts'
import { wirePlan } from './plan/dialog.ts'
import { wireSaving } from './save-week.ts'
import { loadTerritory } from './territory.ts'
import { wireWorkbook } from './workbook/bring-in.ts'

async function openTracker(): Promise<void> {
  $('quotas').hidden = false
  const { ORG, TERR, MYTERRS } = page
  // A territory that isn't the login's own has no tracker: its documents can't be read, so its goals would seem missed, or never entered.
  if (!ORG && !MYTERRS.some(({ id }) => id === TERR!.id))
    return note(html`<p>Territory ${TERR!.name} is not yours, so its sales and quotas are not shown here.</p>`)
  try {
    await (ORG ? loadOrg() : loadTerritory(rnParam('y')))
  } catch (error) {
    note(html`<p>The quota tracker could not be read: ${error instanceof Error ? error.message : String(error)}</p>`)
  }
}

/** Prints the tracker without the rest of the page. */
function printTracker(): void {
  document.body.classList.add('printTrk')
  afterPrint(() => document.body.classList.remove('printTrk'))
  window.print()
}

/** Shows another year, and keeps it in the address for a reload. */
function chooseYear(year: string): void {
  const address = new URL(location.href)
  address.searchParams.set('y', year)
  history.replaceState(history.state, '', address)
  void withViewLocked('quotaBody', () => loadTerritory(year))
}

export function wireQuotas(): void {
  whenChanged(['scope'], openTracker)
  for (const wire of [wireSaving, wirePlan, wireWorkbook]) wire()
  $('printQuotas').addEventListener('click', printTracker)
  $('year').addEventListener('change', () => chooseYear(boxOf('year').value))
}
