// Fills in, from the bank's sheet, what is blank about a person on file.
import { client, confirmChange } from '../../page/index.ts'
import { fillsOf, rosterColumns, type Blank, type Person, type PlanEntry } from './plan.ts'

const table = () => client.from('rn_account_employees')

/** Fills in only what is still blank: somebody may do so on another device, too. Answers false if the signed-in person may not change `row`. */
export async function fillIn({ person }: PlanEntry, row: Person): Promise<boolean> {
  const fills = fillsOf(row, person.data)
  // oxlint-disable-next-line fieldhand/one-way -- fills in what is blank
  const update = table()
    .update({ ...fills, updated_at: new Date().toISOString() })
    .eq('id', row.id)
    .is('retired_at', null)
  for (const field of Object.keys(fills) as Blank[]) {
    if (row[field] === null) void update.is(field, null)
    else void update.eq(field, row[field])
  }
  const readFilled = () =>
    table()
      .select('id')
      .match({ id: row.id, ...fills })
  const { data, error } = await confirmChange(await update.select('id'), readFilled)
  if (error) throw new Error(error.message)
  if (data.length) return true

  const now = await table().select(rosterColumns).eq('id', row.id).maybeSingle()
  if (now.error) throw new Error(now.error.message)
  // What is blank on file after the attempt to fill it in. If that is the same as before, the signed-in person may not change it.
  const stillBlank = now.data && !now.data.retired_at ? fillsOf(now.data, person.data) : {}
  if (!Object.keys(stillBlank).length) return true
  return JSON.stringify(stillBlank) !== JSON.stringify(fills) && fillIn({ person } as PlanEntry, now.data!)
}
