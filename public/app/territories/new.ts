// Creates a territory with its van and its throw-away accounts.
import { whyNot } from '../../data/index.ts'
import { boxOf, client, enterPresses, tell, typedIn, withDialogOff } from '../../page/index.ts'
import { closeModal, openModal, RN_INTERNAL } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { loadTerritories } from '../load.ts'
import { page } from '../state.ts'
import { createInternalAccounts, createVan } from './internal.ts'

/** The id for the new territory, made when the form opens. So a second press on Create, after a lost answer, makes no second territory. */
let newId = ''

function openNew(): void {
  newId = crypto.randomUUID()
  boxOf('ntName').value = ''
  tell('ntMsg', '')
  openModal('mNewTerr', boxOf('ntName'))
}

/**
 * Creates the territory, its van and its throw-away accounts. Answers a note about these accounts, and about a van that is missing, or the error if
 * there is no new territory.
 */
async function makeTerritory(name: string): Promise<{ error: string } | { error: null; note: string }> {
  const distributor_id = page.ME!.distributor_id!
  // oxlint-disable-next-line fieldhand/one-way -- creates a territory
  const { data, error } = await client
    .from('territories')
    .upsert({ id: newId, distributor_id, name })
    .select('id, name, distributor_id')
  if (error || !data[0]) return { error: error?.message || 'the server refused' }
  const vanFailure = await createVan(data[0])
  const { made, failures } = await createInternalAccounts(data[0], Object.keys(RN_INTERNAL))
  if (vanFailure !== null) failures.unshift(vanFailure)
  const notes = [
    made.length && ` Its throw-away accounts were created: ${made.join(', ')}.`,
    failures.length && ` Not created: ${failures.join('; ')}.`,
  ]
  return { error: null, note: notes.filter(Boolean).join('') }
}

async function createTerritory(): Promise<void> {
  const name = typedIn('ntName')
  if (!name) return tell('ntMsg', 'Give it a name.')
  const isTaken = page.TERRS.some(other => other.name.toLowerCase() === name.toLowerCase())
  if (isTaken) return tell('ntMsg', `A territory called "${name}" already exists.`)
  tell('ntMsg', 'Creating…', 'busy')
  const outcome = await withDialogOff('mNewTerr', () => makeTerritory(name))
  if (outcome.error !== null) return tell('ntMsg', whyNot('Failed', outcome.error))
  closeModal('mNewTerr')
  await loadTerritories()
  $('terrSub').textContent = `Created ${name}.${outcome.note}`
}

export const newTerritory: HomeCard = {
  wire() {
    $('terrNew').addEventListener('click', openNew)
    $('ntCancel').addEventListener('click', () => closeModal('mNewTerr'))
    $('ntCreate').addEventListener('click', () => void createTerritory())
    enterPresses('ntName', 'ntCreate')
  },
}
