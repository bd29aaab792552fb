// Opens the page for the person who has signed in, and computes the stock order at once.
import { client, noAccess, readTerritories, readWarehouse, startLater } from '../page/index.ts'
import { rnLoadCanon, rnLoadWeekEnd, rnNav, rnRoleLabel, weekDay, type Profile } from '../session/index.ts'
import { $, assign, draw, html } from '../theme/index.ts'
import { page, paintPct, worksInWarehouse } from './state.ts'
import { suggest } from './suggest.ts'
import { suggestWithUnsaved } from './unsaved.ts'
import { loadOpen } from './waiting.ts'
import { weeks } from './weeks.ts'

function drawSubtitle(): void {
  const orderWords = html`Everything the warehouse needs on the shelf to fill every territory's loads for the next three weeks, through
    ${weekDay(page.WEEKS[2]!.end)}, plus the special orders waiting`
  draw(
    $('orderSub'),
    page.WH
      ? html`${orderWords}, less what ${page.WH.name || 'the warehouse'} holds.`
      : html`${orderWords}. <span class="gold">No warehouse stock location is set up, so nothing is taken off for what is already on the shelf.</span>`,
  )
}

export async function comeIn({ role, territory_id, distributor_id }: Partial<Profile>): Promise<void> {
  rnNav('app.html', role, null, territory_id)
  // The page that the links Home and Back lead to.
  const home = worksInWarehouse() ? 'warehouse.html' : 'app.html?v=orginv'
  draw($('crumb'), html`<a href="${home}">Home</a> › Stock order`)
  const [mayBuild, territories, warehouse] = await Promise.all([
    client.rpc('rn_can', { cap: 'build_stock_order' }, { get: true }),
    readTerritories(),
    readWarehouse(),
    rnLoadWeekEnd(client, distributor_id),
    rnLoadCanon(client),
  ])
  if (mayBuild.error) return startLater('what your login may do', mayBuild.error.message)
  if (!mayBuild.data) {
    return noAccess(
      html`<p>The stock order is the distributor's, built across every territory, for a role ticked Build the stock order on the
      Users matrix. Your login is <b>${rnRoleLabel(role) || 'unknown'}</b>.</p><p><a class="btn" href="${home}">Back</a></p>`,
      'Not this login',
    )
  }
  // Without the territories the order would be too short, and without the warehouse's stock too long. So it isn't computed if either can't be read.
  const unread = territories.error ?? warehouse.error
  if (unread) return startLater('the territories and the warehouse', unread.message)
  assign(page, { TERRS: territories.data!, WH: warehouse.data, WEEKS: weeks() })
  if (page.WH) $<HTMLAnchorElement>('receiveLink').href = `stock.html?w=${page.WH.id}`
  paintPct()
  drawSubtitle()
  // Placed orders that are still to arrive show above the new one. The new one waits for them, so that it doesn't move down under a finger.
  const waitingRead = loadOpen().finally(() => {
    $('orderCard').hidden = false
  })
  await Promise.all([waitingRead, suggestWithUnsaved(suggest, waitingRead)])
}
