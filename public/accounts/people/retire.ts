// Retires people, and forgets names by which commission reports know them. Both are saved at once. What is typed on the card waits for the record's
// save.
import { saveRows } from '../../data/index.ts'
import { client, confirmChange, refusal } from '../../page/index.ts'
import { html, rnSay } from '../../theme/index.ts'
import { confirmRemove } from '../remove.ts'
import { changed, page } from '../state.ts'
import { singular, type Person } from './roster.ts'
import { correctPerson, savedRow } from './rows.ts'

const table = () => client.from('rn_account_employees')

/** Asks before a person is retired. `hasCounts`: the Incentives card has counts for them in the week that it shows. */
export function askRetire({ id, name, kind }: Pick<Person, 'id' | 'name' | 'kind'>, hasCounts: boolean): void {
  confirmRemove(
    name,
    singular(kind),
    () => retirePerson(id, true),
    hasCounts &&
      html`They have counts on this week's grid, so their row stays there,
    marked retired, until those counts are cleared and the week is saved.`,
    "comes off this account's incentive grid. Past payouts keep their name, and they can be brought back from here or from the People card.",
    'Retire this person?',
    'Retire',
  )
}

/** Retires a person, or brings them back if `retire` is false. */
export async function retirePerson(id: string, retire: boolean): Promise<void> {
  const accountId = page.CURRENT?.id
  if (!accountId || !id) return
  const change = retire ? { retired_at: new Date().toISOString(), source: 'manual' } : { retired_at: null }
  const { retired_at } = change
  const columns = 'id, retired_at, name'
  // oxlint-disable-next-line fieldhand/one-way -- retires a person, or brings them back
  const answer = await confirmChange(await table().update(change).eq('id', id).select(columns), () => {
    // Finds the person only if the change is on file.
    const rowAsSet = table().select(columns).eq('id', id)
    return retired_at ? rowAsSet.eq('retired_at', retired_at) : rowAsSet.is('retired_at', null)
  })
  const title = `Could not ${retire ? 'retire this person' : 'bring this person back'}`
  if (answer.error) return rnSay(`${title}: ${answer.error.message}`)
  const [row] = answer.data
  if (!row) return rnSay(`${title} -- this login may not change this account's people.`)
  if (page.CURRENT?.id !== accountId) return
  correctPerson(id, { ...change, retired_at: row.retired_at })
  await changed('people')
  if (page.SPIFF?.forAccount() === accountId)
    page.SPIFF.say(retire ? `Retired ${row.name}.` : `${row.name} is back on the grid.`)
}

/** Forgets one of the names that commission reports use for a person. The next report with that name asks again whom it means. */
export async function forgetAlias(id: string, place: number): Promise<void> {
  const name = savedRow(id)?.dms_aliases?.[place]
  // Reads the person's names again, so that those which others have added stay.
  const { data, error } = await table().select('dms_aliases').eq('id', id).maybeSingle()
  if (error) return rnSay('Not forgotten', error.message)
  const known = { dms_aliases: data?.dms_aliases ?? [] }
  const dms_aliases = known.dms_aliases.filter(one => one !== name)
  const why = refusal(await saveRows(client, 'rn_account_employees', [{ key: { id }, now: { dms_aliases }, known }]), 0)
  if (why !== null) return rnSay('Not forgotten', why)
  correctPerson(id, { dms_aliases })
  await changed('people')
}
