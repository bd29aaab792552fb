// Opens the page for the person who has signed in, and offers the territories on which they may work.
import { boxOf, client, noAccess, startLater, tell } from '../page/index.ts'
import { rnCanWork, rnMyTerritories, rnNav, rnParam, rnToday, type Profile } from '../session/index.ts'
import { $, draw, html } from '../theme/index.ts'
import { loadTerritory } from './load.ts'
import { page } from './state.ts'

const chosenTerritory = () => boxOf('territory').value

function drawBreadcrumb(): void {
  const account = rnParam('a')
  const query = account ? `?a=${account}` : chosenTerritory() && `?t=${chosenTerritory()}`
  draw($('crumb'), html`<a href="accounts.html${query}">Accounts</a> › People from the bank sheet`)
}

export async function comeIn({ role, territory_id, distributor_id }: Partial<Profile>): Promise<void> {
  if (!rnCanWork(role)) {
    rnNav('accounts.html', role, null, territory_id)
    return noAccess(
      html`<p>An account's people are kept by the territory's rep.</p><p><a class="btn" href="app.html">Home</a></p>`,
      'Not this login',
    )
  }
  const territoriesAnswer = Promise.resolve(
    client.from('territories').select('id, name').eq('distributor_id', distributor_id!).order('name'),
  )
  const allTerritories = territoriesAnswer.then(({ data }) => data ?? [])
  // The territories that the signed-in person may work on.
  const mine = rnMyTerritories(client, allTerritories, role, territory_id)
  const { error } = await territoriesAnswer
  if (error) return startLater('the territories', error.message)
  page.TERRS = await mine
  // The territory to begin with: the one that the address names, or else the person's own.
  const wanted = [rnParam('t'), territory_id].find(id => page.TERRS.some(territory => territory.id === id))
  draw(
    $('territory'),
    html`${page.TERRS.map(({ id, name }) => html`<option value="${id}">Territory ${name}</option>`)}`,
  )
  boxOf('territory').value = wanted ?? page.TERRS[0]?.id ?? ''
  $('terrField').hidden = page.TERRS.length < 2
  rnNav('accounts.html', role, chosenTerritory(), territory_id)
  drawBreadcrumb()
  if (!page.TERRS.length) return tell('message', 'There is no territory on this login to fill.')
  boxOf('since').value = `${rnToday().slice(0, 4)}-01-01`
  $<HTMLFieldSetElement>('choices').disabled = false
  await loadTerritory(chosenTerritory())
}

export function wireTerritory(): void {
  $('territory').addEventListener('change', () => {
    drawBreadcrumb()
    void loadTerritory(chosenTerritory())
  })
}
