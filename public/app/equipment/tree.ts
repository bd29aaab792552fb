// The tree of machines on loan: territories, their stores, and the machines there.
import { isLive, rnFetchAll } from '../../data/index.ts'
import { client, newest } from '../../page/index.ts'
import { isInked, money, usDate } from '../../session/index.ts'
import { $, counted, draw, html, type Markup } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { page, whenChanged } from '../state.ts'
import { toggleAll, toggleAllWords, treeNode, wireTree } from '../tree.ts'
import {
  countsOf,
  equipGroups,
  type Counts,
  type Machine,
  type StoreMachines,
  type TerritoryMachines,
} from './groups.ts'
import { openEquipPrint } from './print.ts'

/** All machines that were ever lent, also those that came back; null until they were read. */
let EQ_ROWS: Machine[] | null = null

const machinesByTerritory = (showReturned = false): TerritoryMachines[] =>
  equipGroups(EQ_ROWS ?? [], { territories: page.TERRS, stores: [...page.ACCT_BY.values()].flat() }, showReturned)

/** A Print button. `key`: `all`, `t:` and a territory's id, or `a:` and a store's id. `of`: the name of what it prints. */
const printButton = (key: string, of: string) =>
  html`<button type="button" class="btn sm" data-print="${key}" aria-label="Print ${of}">Print</button>`

const returnedWords = (n: number) => (n ? ` · ${n} returned` : '')
const countsWords = ({ on, cost, returned: returnedCount }: Counts, noun = 'machine') =>
  `${counted(on, noun)} · ${money(cost)}${returnedWords(returnedCount)}`

const muted = (words: string) => html`<span class="muted">${words}</span>`

const machineRow = ({
  part_no,
  description,
  serial_no,
  placed_on,
  removed_on,
  cost,
  agreement_id,
  rn_equipment_agreements: agreement,
}: Machine): Markup => html`
  <tr ${removed_on && html`class="back"`}>
    <td><b class="mono">${part_no}</b></td>
    <td>${description} ${removed_on && html`<span class="gold">returned ${usDate(removed_on)}</span>`}</td>
    <td class="below"><span class="serial">${serial_no || '—'}</span></td>
    <td class="below">${usDate(placed_on) || '—'}</td>
    <td class="n">${cost === null ? muted('no cost') : money(cost)}</td>
    <td class="below">${!agreement_id ? 'paper only' : agreement && !isInked(agreement) ? 'agreement not signed' : 'agreement on file'}</td>
  </tr>`

function storeNode(store: StoreMachines, territory: TerritoryMachines): Markup {
  // `isKnown`: whether this login can open the store's record.
  const { id, name, isKnown, machines, on: onSiteCount, returned: returnedCount } = store
  const link =
    isKnown &&
    territory.id !== '' &&
    html` <a href="accounts.html?t=${territory.id}&a=${id}#equipment">open account ›</a>`
  return treeNode(
    `ea:${territory.id}:${id}`,
    'store',
    html`${name}${link} ${printButton(`a:${id}`, name)}`,
    onSiteCount ? countsWords(store) : `none on site${returnedWords(returnedCount)}`,
    machines.length
      ? html`<div class="scroll"><table class="stacks" data-nosort>
          <thead><tr><th>Part</th><th>Description</th><th class="below">Serial</th><th class="below">Placed</th><th class="n">Cost</th><th class="below">Paper</th></tr></thead>
          <tbody>${machines.map(machineRow)}</tbody></table></div>`
      : html`<p class="muted">Nothing on site</p>`,
  )
}

function territoryNode(territory: TerritoryMachines): Markup {
  const { id, name, stores } = territory
  const heading = name === null ? '(no territory)' : `Territory ${name}`
  return treeNode(
    `e:${id}`,
    'territory',
    html`<b>${heading}</b> ${printButton(`t:${id}`, heading)}`,
    `${counted(stores.length, 'account')} · ${countsWords(territory)}`,
    html`${stores.map(store => storeNode(store, territory))}`,
  )
}

const showsReturned = () => $<HTMLInputElement>('eqReturned').checked

function renderEquipTree(): void {
  if (!EQ_ROWS) return
  $('eqTools').hidden = !EQ_ROWS.length
  if (!EQ_ROWS.length) return draw($('eqTree'), html`<p class="empty">No equipment recorded yet.</p>`)
  const name = page.ORG_NAME || 'Distributor'
  const { on, cost, returned: returnedCount } = countsOf(EQ_ROWS)
  // For example "12 machines on site · $3,400.00 · 2 returned".
  const total = `${counted(on, 'machine')} on site · ${money(cost)}${returnedWords(returnedCount)}`
  draw(
    $('eqTree'),
    html`<div class="root"><b>${name}</b> <span class="count">${total}</span> ${printButton('all', name)}</div>
    ${machinesByTerritory(showsReturned()).map(territoryNode)}`,
  )
  labelExpandButton()
}

function labelExpandButton(): void {
  $('eqExpand').textContent = toggleAllWords($('eqTree'))
}

const readMachines = () =>
  rnFetchAll(() =>
    client
      .from('rn_account_equipment')
      .select(
        'id, account_id, account_name, territory_id, part_no, description, serial_no, placed_on, removed_on, cost, agreement_id, rn_equipment_agreements(signed_at, signed_on_paper)',
      )
      .eq('ownership', 'loaned'),
  )

const loadEquipTree = newest(readMachines, answer => {
  const { data, error } = answer
  if (error) {
    EQ_ROWS = null
    $('eqTools').hidden = true
    draw($('eqTree'), html`<p class="msg">Could not read the machines: ${error.message}</p>`)
  } else {
    EQ_ROWS = data
    renderEquipTree()
  }
  return isLive(answer)
})

/** The tree of machines on loan. */
export const onSite: HomeCard = {
  view: 'orgequip',
  load: () => loadEquipTree(),
  wire() {
    // Stores and territories may be read after the machines, so the tree is drawn again.
    whenChanged(['distributor'], renderEquipTree)
    const tree = $('eqTree')
    wireTree(tree)
    tree.addEventListener('click', event => {
      const key = (event.target as Element).closest<HTMLElement>('[data-print]')?.dataset.print
      if (key) void openEquipPrint(key, machinesByTerritory())
      labelExpandButton()
    })
    $('eqReturned').addEventListener('change', renderEquipTree)
    $('eqExpand').addEventListener('click', () => {
      toggleAll(tree)
      labelExpandButton()
    })
  },
}
