// The distributor's Home: each domain of the business, with the figure that says whether it needs somebody.
import { rnIsAdmin } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import type { Card } from '../card.ts'
import { areStoresUnread, page, whenChanged } from '../state.ts'
import { badgesOf, drawTiles } from '../tiles.ts'
import { DOMAINS } from './domains.ts'
import { gridWords } from './sums.ts'

function drawDomains(): void {
  const isAdmin = rnIsAdmin(page.ME?.role)
  drawTiles($('orgTiles'), DOMAINS.filter(({ admin }) => isAdmin || !admin))
  $('testData').hidden = !isAdmin
  writeFigures()
}

/** Every figure that is known now. */
function writeFigures(): void {
  const accounts = [...page.ACCT_BY.values()].reduce((sum, stores) => sum + stores.length, 0)
  const words = gridWords({
    territories: page.TERRS.length, accounts: areStoresUnread() ? null : accounts, people: page.PROFS.length,
    waiting: page.WAITING, rollup: page.ROLLUP, week: page.WEEK,
  })
  const write = badgesOf($('orgTiles'))
  for (const [key, text] of Object.entries(words)) write(key, text)
  if (page.TEXTS !== null) write('orgshop', page.TEXTS ? `${page.TEXTS} of 3 written` : 'nothing written yet')
}

export const distributorGrid: Card = {
  wire() {
    whenChanged(['distributor'], drawDomains)
    whenChanged(['people', 'rollup', 'waiting', 'texts'], writeFigures)
  },
}
