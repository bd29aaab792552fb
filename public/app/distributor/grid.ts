// The distributor's Home: each domain of the business, with the figure that says whether it needs somebody.
import { rnIsAdmin } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import type { Card } from '../card.ts'
import { reaches, reachesNone } from '../people/reach.ts'
import { areStoresUnread, notRetired, page, whenChanged } from '../state.ts'
import { badgesOf, drawTiles } from '../tiles.ts'
import { DOMAINS } from './domains.ts'
import { gridWords } from './sums.ts'

function drawDomains(): void {
  const isAdmin = rnIsAdmin(page.ME?.role)
  drawTiles(
    $('orgTiles'),
    DOMAINS.filter(({ admin }) => isAdmin || !admin),
  )
  $('testData').hidden = !isAdmin
  $('orgNone').hidden = !reachesNone()
  writeFigures()
}

/** Every figure that is known now. */
function writeFigures(): void {
  const accounts = notRetired([...page.ACCT_BY.values()].flat()).length
  const blind = reachesNone()
  const words = gridWords({
    territories: page.TERRS.length,
    reached: page.TERRS.filter(({ id }) => reaches(id)).length,
    accounts: areStoresUnread() || blind ? null : accounts,
    people: page.PROFS.length,
    waiting: page.WAITING,
    rollup: blind ? null : page.ROLLUP,
    twice: page.TWICE.length,
    week: blind ? null : page.WEEK,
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
