// Machines out on loan, by territory and store.
import { isLive, rnFetchAll, type Row } from '../../data/index.ts'
import { client, newest } from '../../page/index.ts'
import { $, counted, draw, grouped, html, type Markup } from '../../theme/index.ts'
import type { Card } from '../card.ts'
import { numberOf, orgUsd } from '../figures.ts'
import { page, type Territory } from '../state.ts'
import { treeNode, wireTree } from '../tree.ts'

type Machine = Pick<
  Row<'rn_account_equipment'>,
  'id' | 'account_id' | 'account_name' | 'territory_id' | 'part_no' | 'description' | 'serial_no' | 'cost'
>

/** The territory whose money bought the machine, else that of the store it stands in. */
function territoryOf({ territory_id, account_id }: Machine): string {
  const isAt = ([, stores]: [string, { id: string }[]]) => stores.some(store => store.id === account_id)
  const id = territory_id ?? [...page.ACCT_BY].find(isAt)?.[0]
  return page.TERRS.some(territory => territory.id === id) ? id! : ''
}

function total(machines: Machine[]): string {
  const cost = machines.reduce((sum, machine) => sum + numberOf(machine.cost), 0)
  return `${counted(machines.length, 'machine')} · ${orgUsd(cost)}`
}

const line = ({ part_no, description, serial_no, cost }: Machine): Markup => html`<div class="person">
  <b class="mono">${part_no}</b> ${description}
  <span class="muted">${serial_no} ${cost === null ? 'no cost' : orgUsd(cost)}</span>
</div>`

function storesOf(machines: Machine[]): Markup {
  const stores = [...grouped(machines, ({ account_id }) => account_id)]
    .map(([id, group]) => ({ id, group, name: group[0]!.account_name ?? '(account gone)' }))
    .sort((a, b) => a.name.localeCompare(b.name))
  return html`${stores.map(({ id, group, name }) =>
    treeNode(`ea:${id}`, 'store', name, total(group), html`${group.map(line)}`),
  )}`
}

const readMachines = () =>
  rnFetchAll(() =>
    client
      .from('rn_account_equipment')
      .select('id, account_id, account_name, territory_id, part_no, description, serial_no, cost')
      .eq('ownership', 'loaned')
      .is('removed_on', null),
  )

const loadMachines = newest(readMachines, answer => {
  const { data, error } = answer
  if (error) draw($('eqTree'), html`<p class="msg">Could not read the machines: ${error.message}</p>`)
  else if (!data.length) draw($('eqTree'), html`<p class="empty">No equipment recorded yet.</p>`)
  else drawMachines(data)
  return isLive(answer)
})

function drawMachines(machines: Machine[]): void {
  const at = grouped(machines, territoryOf)
  const node = ({ id, name }: Pick<Territory, 'id' | 'name'>) => {
    const heading = html`<b>${name ? `Territory ${name}` : '(no territory)'}</b>`
    return treeNode(`e:${id}`, 'territory', heading, total(at.get(id)!), storesOf(at.get(id)!))
  }
  const places = [...page.TERRS, { id: '', name: '' }].filter(({ id }) => at.has(id))
  draw($('eqTree'), html`${places.map(node)}`)
}

export const machines: Card = {
  view: 'orgequip',
  load: () => loadMachines(),
  wire: () => wireTree($('eqTree')),
}
