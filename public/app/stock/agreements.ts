// The agreements that machines go out on loan under, and who signs them for the distributor.
import { isLive, type Row } from '../../data/index.ts'
import { boxOf, client, newest, tell, typedIn } from '../../page/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import type { Card } from '../card.ts'
import { writeSettings } from '../settings/row.ts'
import { page, whenChanged } from '../state.ts'

let terms: Row<'rn_equipment_terms'>[] = []

function readTerms() {
  const distributor = page.ME!.distributor_id!
  return Promise.all([
    client
      .from('rn_equipment_terms')
      .select('*')
      .eq('distributor_id', distributor)
      .eq('active', true)
      .order('jurisdiction'),
    client
      .from('rn_distributor_settings')
      .select('signatory_name, signatory_title')
      .eq('distributor_id', distributor)
      .maybeSingle(),
  ])
}

const loadTerms = newest(readTerms, ([wordings, signer]) => {
  terms = wordings.data ?? []
  // Somebody may have typed since the page came in.
  boxOf('eqSigner').value ||= signer.data?.signatory_name ?? ''
  boxOf('eqSignerTitle').value ||= signer.data?.signatory_title ?? ''
  // Saving empty boxes that nobody emptied would take the signer off every later agreement.
  $<HTMLButtonElement>('eqSave').disabled = !!signer.error
  tell('eqMsg', signer.error ? `Could not read who signs: ${signer.error.message}` : '')
  const states = terms.map(({ jurisdiction }) => jurisdiction)
  const chosen = boxOf('eqState').value
  const none = html`<option value="">none yet</option>`
  draw($('eqState'), html`${states.map(state => html`<option>${state}</option>`)}${!states.length && none}`)
  boxOf('eqState').value = states.includes(chosen) ? chosen : (states[0] ?? '')
  showTerms()
  return isLive(wordings) && isLive(signer)
})

function showTerms(): void {
  const wording = terms.find(({ jurisdiction }) => jurisdiction === boxOf('eqState').value)
  boxOf('eqCode').value = wording?.code ?? ''
  boxOf('eqTitle').value = wording?.title ?? ''
  boxOf('eqBody').value = wording?.body ?? ''
}

async function saveSigner(): Promise<void> {
  const problem = await writeSettings('eqSave', {
    signatory_name: typedIn('eqSigner') || null,
    signatory_title: typedIn('eqSignerTitle') || null,
  })
  if (problem === null) tell('eqMsg', 'Signatory saved.', 'ok')
  else tell('eqMsg', `Could not save: ${problem}`)
}

export const agreements: Card = {
  wire() {
    whenChanged(['arrival'], () => {
      if (page.LEVEL === 'distributor' && page.ME?.distributor_id) void loadTerms()
    })
    $('eqState').addEventListener('change', showTerms)
    $('eqSave').addEventListener('click', () => void saveSigner())
  },
}
