// Lists accounts that were never given a territory. An admin can move them to the territory in view.
import { client } from '../../page/index.ts'
import { $, draw, html, rnSay } from '../../theme/index.ts'
import { loadAll } from '../load.ts'
import { page, whenChanged } from '../state.ts'

function renderOrphans(): void {
  $('orphans').hidden = !page.ORPHANS.length
  draw(
    $('orphanRows'),
    html`${page.ORPHANS.map(
      ({ id, name }) => html`<li><b>${name}</b>
    <button type="button" class="btn sm" data-move="${id}">Move into territory ${page.TERR?.name}</button></li>`,
    )}`,
  )
}

async function moveIntoTerritory(button: HTMLButtonElement): Promise<void> {
  button.disabled = true
  button.textContent = 'Moving…'
  // oxlint-disable-next-line fieldhand/one-way -- gives a territory to an account without one
  const { data, error } = await client
    .from('accounts')
    .update({ territory_id: page.TERR!.id })
    .eq('id', button.dataset.move!)
    .is('territory_id', null)
    .select('id')
  if (error) {
    button.disabled = false
    button.textContent = 'Move failed'
    return rnSay('The move did not go through', error.message)
  }
  await loadAll()
  if (!data.length) await rnSay('The move did not go through', 'The account already has a territory.')
}

export function wireOrphans(): void {
  whenChanged(['list'], renderOrphans)
  $('orphans').addEventListener('click', event => {
    const button = (event.target as Element).closest<HTMLButtonElement>('[data-move]')
    if (button) void moveIntoTerritory(button)
  })
}
