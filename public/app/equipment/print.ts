// The sheets for checking once a year which lent machines are really at the stores: a page for each store, on the letterhead.
import { readLetterhead, tell } from '../../page/index.ts'
import { rnEquipSheets, rnPaperStyle, type OnSite } from '../../paper/index.ts'
import { closeModal, openModal, rnToday, usDate } from '../../session/index.ts'
import { $, counted, draw, html } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { page } from '../state.ts'
import type { StoreMachines, TerritoryMachines } from './groups.ts'

const territoryName = ({ name }: TerritoryMachines) => name ?? '(unassigned)'

/** What is printed on the sheet of one store. */
const storeSheet = (territory: TerritoryMachines, { id, name, machines, cost }: StoreMachines): OnSite => {
  const { account_no, address, city, state, postal_code } = page.SETT_BY.get(id) ?? {}
  // The store's address.
  const place = { address, city, state: state?.trim().toUpperCase(), postal_code }
  return { territory: territoryName(territory), name, account_no, ...place, machines, cost }
}

/**
 * Shows the sheets to be printed. `key`: `all`, `t:` and a territory's id, or `a:` and a store's id. Returned machines are not printed, even if the
 * page lists them.
 */
export async function openEquipPrint(key: string, territories: TerritoryMachines[]): Promise<void> {
  // `kind`: `t:` for a territory, `a:` for a store, and anything else for all.
  const [kind, id] = [key.slice(0, 2), key.slice(2)]
  // The territories to print. A single store is looked for in all of them.
  const chosen = kind === 't:' ? territories.filter(territory => territory.id === id) : territories
  // A sheet for each store that has machines.
  const sheets = chosen.flatMap(territory =>
    territory.stores
      .filter(store => store.on > 0 && (kind !== 'a:' || store.id === id))
      .map(store => storeSheet(territory, store)),
  )
  // Names what was chosen to be printed: a territory, a store, or all.
  const coveredWords =
    kind === 't:'
      ? `Territory ${territoryName(chosen[0]!)}`
      : kind === 'a:'
        ? (sheets[0]?.name ?? '')
        : 'every territory'
  const today = rnToday()
  draw($('eqSheets'), html``)
  tell('eqPrintMsg', 'Reading the letterhead…', 'busy')
  $('eqPrint').hidden = true
  document.body.classList.add('rnPrintSheet')
  openModal('mEquipPrint', $('eqPrintClose'))
  if (!sheets.length) return tell('eqPrintMsg', 'Nothing on site here.', 'busy')
  const { dist, error } = await readLetterhead(page.ME?.distributor_id ?? '')
  if (error) return tell('eqPrintMsg', `Could not read the letterhead: ${error}`)
  rnPaperStyle()
  draw($('eqSheets'), rnEquipSheets(sheets, { ...dist, name: dist.name ?? page.ORG_NAME }, today, coveredWords))
  $('eqPrint').hidden = false
  const accounts = `${counted(sheets.length, 'account')}${sheets.length > 1 ? ' after the summary' : ''}`
  tell('eqPrintMsg', `${accounts} — on site only, as of ${usDate(today)}.`, 'busy')
}

/** The dialog that shows the sheets for the yearly check of machines, and prints them. */
export const checkSheets: HomeCard = {
  wire() {
    $('eqPrintClose').addEventListener('click', () => {
      closeModal('mEquipPrint')
      document.body.classList.remove('rnPrintSheet')
    })
    $('eqPrint').addEventListener('click', () => window.print())
  },
}
