// Machines out on loan, and who signs their agreements for the distributor.
import { rnFetchAll, type Row } from '../data/index.ts'
import { $, counted, draw, html, type Markup } from '../theme/index.ts'
import { boxOf, tell } from './controls.ts'
import { numberOf, orgUsd } from './figures.ts'
import { grouped } from './grouped.ts'
import { loadPaper } from './paper.ts'
import { pressed } from './pressed.ts'
import { client, page } from './state.ts'
import { treeNode, wireTree } from './tree.ts'
import { refusal } from '../page/written.ts'

let terms: Row<'rn_equipment_terms'>[] = []

export async function loadEquipTerms(): Promise<void> {
  const distributor = page.ME?.distributor_id
  if (!distributor) return
  const [wordings, signer] = await Promise.all([
    client.from('rn_equipment_terms').select('*').eq('distributor_id', distributor).eq('active', true).order('jurisdiction'),
    client.from('rn_distributor_settings').select('signatory_name, signatory_title').eq('distributor_id', distributor).maybeSingle(),
  ])
  terms = wordings.data ?? []
  boxOf('eqSigner').value = signer.data?.signatory_name ?? ''
  boxOf('eqSignerTitle').value = signer.data?.signatory_title ?? ''
  // Saving empty boxes that nobody emptied would take the signer off every later agreement.
  $<HTMLButtonElement>('eqSave').disabled = !!signer.error
  if (signer.error) tell('eqMsg', `Could not read who signs: ${signer.error.message}`)
  const shown = terms.some(({ jurisdiction }) => jurisdiction === boxOf('eqState').value) ? boxOf('eqState').value : terms[0]?.jurisdiction
  draw($('eqState'), html`${terms.map(({ jurisdiction }) => html`<option>${jurisdiction}</option>`)}${!terms.length && html`<option value="">none yet</option>`}`)
  boxOf('eqState').value = shown ?? ''
  showTerms()
}

function showTerms(): void {
  const wording = terms.find(({ jurisdiction }) => jurisdiction === boxOf('eqState').value)
  boxOf('eqCode').value = wording?.code ?? ''
  boxOf('eqTitle').value = wording?.title ?? ''
  boxOf('eqBody').value = wording?.body ?? ''
}

async function saveSigner(): Promise<void> {
  const written = (id: string) => boxOf(id).value.trim() || null
  const problem = refusal(await pressed('eqSave', null, () => client.from('rn_distributor_settings').upsert({
    distributor_id: page.ME!.distributor_id!, signatory_name: written('eqSigner'), signatory_title: written('eqSignerTitle'),
    updated_at: new Date().toISOString(),
  }, { onConflict: 'distributor_id' }).select('id')))
  if (problem !== null) return tell('eqMsg', `Could not save: ${problem}`)
  tell('eqMsg', 'Signatory saved.', 'ok')
  await loadPaper()
}

type Machine = Pick<Row<'rn_account_equipment'>, 'id' | 'account_id' | 'account_name' | 'territory_id' | 'part_no' | 'description' | 'serial_no' | 'cost'>

/** The territory whose money bought the machine, else that of the store it stands in. */
function territoryOf({ territory_id, account_id }: Machine): string {
  const id = territory_id ?? [...page.ACCT_BY].find(([, stores]) => stores.some(store => store.id === account_id))?.[0]
  return page.TERRS.some(territory => territory.id === id) ? id! : ''
}

const total = (machines: Machine[]) =>
  `${counted(machines.length, 'machine')} · ${orgUsd(machines.reduce((sum, { cost }) => sum + numberOf(cost), 0))}`

const storesOf = (machines: Machine[]): Markup => html`${[...grouped(machines, ({ account_id }) => account_id).values()]
  .map(group => ({ name: group[0]!.account_name ?? '(account gone)', group }))
  .sort((a, b) => a.name.localeCompare(b.name))
  .map(({ name, group }) => treeNode(`ea:${group[0]!.account_id}`, 'store', name, total(group), html`${group.map(machine => html`<div class="person">
    <b class="mono">${machine.part_no}</b> ${machine.description}
    <span class="muted">${machine.serial_no} ${machine.cost === null ? 'no cost' : orgUsd(machine.cost)}</span>
  </div>`)}`))}`

export async function loadEquipTree(): Promise<void> {
  const { data, error } = await rnFetchAll(() => client.from('rn_account_equipment')
    .select('id, account_id, account_name, territory_id, part_no, description, serial_no, cost').eq('ownership', 'loaned').is('removed_on', null))
  if (error) return draw($('eqTree'), html`<p class="msg">Could not read the machines: ${error.message}</p>`)
  if (!data.length) return draw($('eqTree'), html`<p class="empty">No equipment recorded yet.</p>`)
  const at = grouped(data, territoryOf)
  draw($('eqTree'), html`${[...page.TERRS, { id: '', name: '' }].filter(({ id }) => at.has(id)).map(({ id, name }) =>
    treeNode(`e:${id}`, 'territory', html`<b>${name ? `Territory ${name}` : '(no territory)'}</b>`, total(at.get(id)!), storesOf(at.get(id)!)))}`)
}

export function wireEquipment(): void {
  wireTree($('eqTree'))
  $('eqState').addEventListener('change', showTerms)
  $('eqSave').addEventListener('click', () => void saveSigner())
}
