// Opens the page for distributor admins, with the territory and store whose data can be cleared.
import { boxOf, noAccess, readTerritories, startLater } from '../page/index.ts'
import { rnIsAdmin, rnNav, rnParam, type Profile } from '../session/index.ts'
import { $, draw, html } from '../theme/index.ts'
import { load, refresh } from './load.ts'
import { page } from './state.ts'

const canUse = () => rnIsAdmin(page.ME?.role)

export async function comeIn({ role, territory_id }: Partial<Profile>): Promise<void> {
  rnNav('tools.html', role, territory_id, territory_id)
  if (!canUse()) {
    return noAccess(
      html`<p>Clearing test data is a distributor admin job. You are <b>${role ?? 'unknown'}</b>.</p>
      <p><a class="btn" href="app.html">Back</a></p>`,
    )
  }
  const { data, error } = await readTerritories()
  if (error) return startLater('the territories', error.message)
  page.TERRS = data
  draw($('territory'), html`${data.map(({ id, name }) => html`<option value="${id}">Territory ${name}</option>`)}`)
  // The territory to begin with: the one that the address names, or else the person's own.
  const wanted = [rnParam('t'), territory_id].find(id => data.some(territory => territory.id === id))
  boxOf('territory').value = wanted ?? data[0]?.id ?? ''
  // Not awaited: the page is shown while the data is being counted.
  void load(boxOf('territory').value, rnParam('a') ?? '')
}

export function wireScope(): void {
  $('territory').addEventListener('change', () => void refresh('found', ''))
  $('account').addEventListener('change', () => void refresh())
  $('refresh').addEventListener('click', () => void refresh())
}
