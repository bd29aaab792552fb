// The distributor's Home: a tile for each part of the business, with a figure that shows whether there is something to do.
import { tell } from '../../page/index.ts'
import { rnIsAdmin } from '../../session/index.ts'
import { $, withAnd } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { hasNoTerritories, mayReadAllStores, mayReadStores } from '../people/reach.ts'
import { areStoresUnread, notRetired, page, whenChanged } from '../state.ts'
import { badgeWriter, drawTiles } from '../tiles.ts'
import { DISTRIBUTOR_TILES } from './domains.ts'
import { gridWords } from './sums.ts'

function drawDistributorTiles(): void {
  const isAdmin = rnIsAdmin(page.ME?.role)
  drawTiles(
    $('orgTiles'),
    DISTRIBUTOR_TILES.filter(({ admin }) => isAdmin || !admin).map(tile => ({
      ...tile,
      text: (!mayReadAllStores() && tile.textForSome) || tile.text,
    })),
  )
  $('testData').hidden = !isAdmin
  $('orgNone').hidden = !hasNoTerritories()
  $('orgSub').textContent =
    `Everything across ${mayReadAllStores() ? 'every territory' : 'your territories'}. Open one to work in it.`
  writeFigures()
}

/** Says what could not be read: nobody should take a blank tile for one with nothing to report. */
function sayUnread(): void {
  const unread = [
    page.FAILED.has('territories') && !page.TERRS.length && 'the territories',
    areStoresUnread() && 'the accounts',
    page.FAILED.has('profiles') && !page.PROFS.length && 'the people',
    page.IS_ROLLUP_UNREAD && !page.ROLLUP && 'the figures',
  ].filter(what => typeof what === 'string')
  tell('orgUnread', unread.length ? `Could not read ${withAnd(unread)}, so those tiles are blank.` : '')
}

/** Writes the figures that are known so far into the tiles. */
function writeFigures(): void {
  sayUnread()
  // How many stores there are, without retired ones.
  const accounts = notRetired([...page.ACCT_BY.values()].flat()).length
  // Whether the signed-in person is a manager without territories: there are no figures of theirs to show.
  const isWithoutTerritories = hasNoTerritories()
  const badgeWords = gridWords({
    territories: page.TERRS.length,
    reached: page.TERRS.filter(({ id }) => mayReadStores(id)).length,
    accounts: areStoresUnread() || isWithoutTerritories ? null : accounts,
    people: page.PROFS.length,
    waiting: page.WAITING,
    rollup: isWithoutTerritories ? null : page.ROLLUP,
    twice: page.TWICE.length,
    // Everybody can read which check-ins are turned in, so those of other people's territories are left out here.
    week:
      isWithoutTerritories || !page.WEEK
        ? null
        : { ...page.WEEK, turnedIn: page.WEEK.turnedIn.filter(mayReadStores).length },
  })
  const writeBadge = badgeWriter($('orgTiles'))
  for (const [key, text] of Object.entries(badgeWords)) writeBadge(key, text)
  if (page.TEXTS !== null) writeBadge('orgshop', page.TEXTS ? `${page.TEXTS} of 3 written` : 'nothing written yet')
}

/** The tiles on the distributor's Home, with their figures. */
export const distributorGrid: HomeCard = {
  wire() {
    whenChanged(['distributor'], drawDistributorTiles)
    whenChanged(['people', 'rollup', 'unread', 'waiting', 'texts'], writeFigures)
  },
}
