// The bar above the list of accounts. It gives one type, such as dealership, to all accounts that have none. Exceptions are corrected in their own
// records.
import { batches, whyNot } from '../../data/index.ts'
import { boxOf, client, tell, withButtonOff } from '../../page/index.ts'
import { $, counted, device, draw, html } from '../../theme/index.ts'
import { loadList } from '../load.ts'
import { page, settingsOf, whenChanged, type Account } from '../state.ts'

/** Under this key the device notes that somebody has hidden the bar with which accounts get their type. */
const BULK_HIDE_KEY = 'rn.bulktype.hidden'

/**
 * The territory's accounts without a type, as far as their settings were read. Its own accounts, such as the one for write-offs, need none: they are
 * neither dealerships nor independents.
 */
const unclassifiedHere = (): Account[] =>
  page.ACCTS.filter(({ id }) => {
    const row = settingsOf(id)
    return page.READ.settings.has(id) && !row?.internal_kind && !row?.account_type_id
  })

function renderBulkType(): void {
  const untypedCount = unclassifiedHere().length
  $('bulkType').hidden = !untypedCount || !page.ATYPES.length || device.read(BULK_HIDE_KEY) === '1'
  draw(
    $('untyped'),
    html`<b>${counted(untypedCount, 'account')} in this territory</b>
    ${untypedCount === 1 ? 'has no type set. Give it one.' : 'have no type set. Give them all one, then correct the exceptions.'}`,
  )
  const chosen = boxOf('bulkChoice').value
  draw($('bulkChoice'), html`${page.ATYPES.map(({ id, name }) => html`<option value="${id}">${name}</option>`)}`)
  boxOf('bulkChoice').value = page.ATYPES.find(({ id }) => id === chosen)?.id ?? page.ATYPES[0]?.id ?? ''
}

/** Sets the type of accounts that have none, and leaves a type that somebody has set meanwhile. Returns how many were set, or why it failed. */
async function fillBlankTypes(account_type_id: string, accounts: Account[]): Promise<number | string> {
  const table = () => client.from('rn_account_settings')
  const updated_at = new Date().toISOString()
  // How many accounts were given the type.
  let filled = 0
  // Accounts that have a row of settings, in batches.
  for (const some of batches(accounts.filter(({ id }) => settingsOf(id)))) {
    // oxlint-disable-next-line fieldhand/one-way -- fills in blank types only
    const { data, error } = await table()
      .update({ account_type_id, updated_at })
      .in(
        'account_id',
        some.map(({ id }) => id),
      )
      .is('account_type_id', null)
      .select('id')
    if (error) return error.message
    filled += data.length
  }
  // Accounts that nobody has set up: they have no row of settings yet.
  const rows = accounts
    .filter(({ id }) => !settingsOf(id))
    .map(({ id, distributor_id }) => ({
      account_id: id,
      distributor_id: distributor_id ?? page.ME!.distributor_id!,
      account_type_id,
    }))
  if (!rows.length) return filled
  const { data, error } = await table().upsert(rows, { onConflict: 'account_id', ignoreDuplicates: true }).select('id')
  return error ? error.message : filled + data.length
}

/** Gives the chosen type to all accounts that have none. */
async function setTypes(): Promise<void> {
  const type = page.ATYPES.find(({ id }) => id === boxOf('bulkChoice').value)
  const accounts = unclassifiedHere()
  if (!type || !accounts.length) return
  tell('checkMsg', 'Setting…', 'busy')
  const filled = await withButtonOff('setTypes', null, () => fillBlankTypes(type.id, accounts))
  if (typeof filled === 'string') return tell('checkMsg', whyNot('Failed', filled))
  tell('checkMsg', `${filled} set to ${type.name}.`, 'ok')
  await loadList()
}

export function wireBulkType(): void {
  whenChanged(['list'], renderBulkType)
  $('setTypes').addEventListener('click', () => void setTypes())
  $('hideTypes').addEventListener('click', () => {
    device.write(BULK_HIDE_KEY, '1')
    $('bulkType').hidden = true
  })
}
