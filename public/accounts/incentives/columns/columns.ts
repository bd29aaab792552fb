// Adds and deletes columns of an account's incentive grid. Columns say what is counted and at which rate, but not what was paid: each saved payout
// keeps its own rate.
import { REMOVE_AGAIN, saveRows, whyNot } from '../../../data/index.ts'
import { client, refusal, tell } from '../../../page/index.ts'
import { money } from '../../../session/index.ts'
import { counted, html, rnConfirm } from '../../../theme/index.ts'
import { confirmRemove } from '../../remove.ts'
import { accountWith, type Account } from '../../state.ts'
import { GROUP_TITLE } from '../build.ts'
import { unsavedKeys } from '../draft.ts'
import { hasTypedHeading, headingOf } from '../headings.ts'
import { load } from '../load.ts'
import { COUNTED, redraw, spiff, valueAt, type Column, type CountedGroup } from '../state.ts'

export const columnsTable = () => client.from('rn_account_spiff_columns')

export const columnWith = (id: string | undefined): Column | undefined => spiff.COLUMNS.find(column => column.id === id)

/** Says why a column was refused. Two columns of a group with one rate, or for one service, could not be told apart. */
export function colRefusal(why: string, group: CountedGroup, rate: number): string {
  if (/rn_spiffcol_prod_uniq/i.test(why)) return 'That service already has a column on this grid.'
  if (/duplicate key|rn_spiffcol_band_uniq/i.test(why))
    return `${GROUP_TITLE[group]} already have a ${money(rate)} column — change that one's rate, or pick a rate the grid does not have.`
  return whyNot('', why)
}

/** The lowest rate in whole dollars that no column for an ordinary spiff has in this group. */
function freeRate(group: CountedGroup, columns = spiff.COLUMNS): number {
  const taken = columns
    .filter(
      ({ staff_group, kind, payout_type }) => staff_group === group && kind === 'incentive' && payout_type === 'Spiff',
    )
    .map(({ rate }) => Number(rate).toFixed(2))
  let rate = 1
  while (taken.includes(rate.toFixed(2))) rate++
  return rate
}

/** Replaces columns by what is stored now, each in its place. What is typed in them stays. */
export async function replaceColumns(rows: Column[]): Promise<void> {
  const byId = new Map(rows.map(row => [row.id, row]))
  const renewed = (columns: Column[]) => columns.map(column => byId.get(column.id) ?? column)
  spiff.COLUMNS = renewed(spiff.COLUMNS)
  for (const group of COUNTED) spiff.COLS[group] = renewed(spiff.COLS[group])
  await redraw('grids')
}

/** What the caller says of a new column: whom it pays, how many dollars for each piece, and for which product. `insertColumn` adds the rest. */
type NewColumn = Pick<Column, 'id' | 'staff_group' | 'rate' | 'payout_type' | 'product_id'>

/**
 * Adds a column. Sending it again under the same id makes no second one. `column`: as it is stored; null if that failed, and `why` says why.
 * `isHeard`: whether there was an answer, good or bad.
 */
export async function insertColumn({ id: account_id, distributor_id }: Account, values: NewColumn) {
  const { id, staff_group, rate } = values
  const ord = spiff.COLUMNS.filter(column => column.staff_group === staff_group).length
  const row = { ...values, distributor_id, account_id, ord, kind: 'incentive', label: null }
  const answer = await columnsTable().insert(row).select()
  // If the column was refused as a duplicate, an earlier press may have saved it without an answer: then it is found under its id. Otherwise another
  // column has this rate or service.
  const stored = answer.error?.code === '23505' ? await columnsTable().select().eq('id', id) : answer
  const column = stored.data?.[0] ?? null
  const why = column ? '' : colRefusal(refusal(answer) ?? '', staff_group as CountedGroup, rate)
  return { column, why, isHeard: !!answer.status }
}

/** Adds the column to the grid, as the last of its group. */
export function showColumn(column: Column): void {
  const group = column.staff_group as CountedGroup
  spiff.COLUMNS = [...spiff.COLUMNS, column]
  spiff.COLS[group] = [...spiff.COLS[group], column]
}

/** Ids of columns that were sent and not answered yet, by account, group and rate: another press sends the same column again. */
const unansweredIds = new Map<string, string>()

/** Adds a column to a group, at a rate that no other column has. Returns the column's id, or null if that failed. */
export async function addColumn(group: CountedGroup): Promise<string | null> {
  const account = accountWith(spiff.FOR)
  if (!account) return null
  const defaults = { staff_group: group, rate: freeRate(group), payout_type: 'Spiff', product_id: null }
  const sentKey = [account.id, group, defaults.rate].join('|')
  const id = unansweredIds.get(sentKey) ?? crypto.randomUUID()
  unansweredIds.set(sentKey, id)
  // `isHeard`: whether there was an answer. `column`: null if the column could not be added.
  const { column, why, isHeard } = await insertColumn(account, { id, ...defaults })
  if (isHeard) unansweredIds.delete(sentKey)
  if (spiff.FOR !== account.id) return null
  if (!column) {
    tell(`spNote_${group}`, why)
    return null
  }
  showColumn(column)
  await redraw('grids')
  return column.id
}

/** How many counts are typed into these columns and not saved. */
const unsavedIn = (columns: Column[]): number =>
  unsavedKeys().filter(key => columns.some(({ id }) => key.endsWith(`|${id}`)) && valueAt(key) > 0).length

export function askToDeleteColumn(column: Column): void {
  const { rate, payout_type: payoutType } = column
  const unsavedCount = unsavedIn([column])
  const name = headingOf(column) || money(rate)
  const rateWords = payoutType === 'Spiff' ? money(rate) : `${money(rate)} ${payoutType}`
  const have = unsavedCount === 1 ? 'has' : 'have'
  confirmRemove(
    name,
    rateWords === name ? '' : rateWords,
    () => deleteColumn(column),
    html`Payouts already saved keep their money and stay on the payout list — a saved line is not attached to the column it was entered on.`,
    unsavedCount
      ? `and the ${counted(unsavedCount, 'count')} typed into it, which ${have} not been saved, will be removed with it.`
      : 'will be removed from this account’s grid.',
    'Remove this column?',
  )
}

/** Deletes columns, unless somebody has changed them since they were read. Returns why they stay, or null. */
async function deleteColumns(columns: Column[]): Promise<string | null> {
  const rows = columns.map(({ id, label, rate }) => ({ key: { id }, now: null, known: { label, rate } }))
  return refusal(await saveRows(client, 'rn_account_spiff_columns', rows, undefined, REMOVE_AGAIN), 0)
}

async function deleteColumn(column: Column): Promise<void> {
  const { id, account_id } = column
  const why = await deleteColumns([column])
  if (spiff.FOR !== account_id) return
  if (why !== null) return tell('spiffMsg', whyNot('', why))
  const others = (columns: Column[]) => columns.filter(one => one.id !== id)
  const words = headingOf(column) || 'column'
  spiff.COLUMNS = others(spiff.COLUMNS)
  for (const group of COUNTED) spiff.COLS[group] = others(spiff.COLS[group])
  await redraw('grids')
  tell('spiffMsg', `Removed the ${words} column.`, 'ok')
}

/** Deletes the grid's columns, so that it can be built again from the incentives on the store's shelf. */
export async function rebuildGrid(): Promise<void> {
  const account = accountWith(spiff.FOR)
  if (!account) return
  const columns = spiff.COLUMNS
  const typedCount = columns.filter(hasTypedHeading).length
  const unsavedCount = unsavedIn(columns)
  const columnsWords = columns.length === 1 ? 'Its 1 column is' : `Its ${columns.length} columns are`
  const question = [
    'Rebuild this grid from the price list?',
    [
      `${columnsWords} replaced and you choose the shape again.`,
      typedCount && `${counted(typedCount, 'heading')} you typed will be lost.`,
      unsavedCount && `${counted(unsavedCount, 'unsaved count')} will be lost.`,
    ]
      .filter(Boolean)
      .join('\n'),
    'Payouts already saved are NOT affected — a saved line carries its own rate.',
  ]
  if (!(await rnConfirm(question.join('\n\n'), { ok: 'Yes', isCostly: true }))) return
  const why = await deleteColumns(columns)
  if (spiff.FOR !== account.id) return
  if (why !== null) return tell('spiffMsg', why)
  await load(account)
}
