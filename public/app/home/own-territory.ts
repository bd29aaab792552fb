// An admin or manager who also runs a territory finds it at the top of the distributor's Home.
import { $ } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { mayReadAllStores } from '../people/reach.ts'
import { page, whenChanged } from '../state.ts'
import { accountsLine, territoryGrid } from './territory.ts'

/** Draws a territory's tiles, with its calls of today above them. */
const drawGrid = territoryGrid('mineTiles')

function drawOwn(): void {
  const territory = page.TERRS.find(({ id }) => id === page.ME?.territory_id)
  $('mineCard').hidden = !territory
  $('orgTitle').textContent = territory
    ? `${page.ORG_NAME || 'The distributor'} — ${mayReadAllStores() ? 'every territory' : 'your territories'}`
    : 'Home'
  if (!territory) return
  const accounts = page.ACCT_BY.get(territory.id) ?? []
  $('mineTitle').textContent = `Territory ${territory.name} — yours`
  $('mineSub').textContent = accountsLine(accounts)
  drawGrid(territory, accounts)
}

export const ownTerritory: HomeCard = { wire: () => whenChanged(['distributor'], drawOwn) }
