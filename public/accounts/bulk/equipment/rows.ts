// Turns the machines of a workbook into rows, one for each machine and account. Importing the workbook again makes the same ids, so nothing is
// written twice.
import type { Insert, Row } from '../../../data/index.ts'
import { normPart } from '../../../session/index.ts'
import { idFor } from '../../../theme/index.ts'
import type { Machine, StoreTab } from '../../../workbook-reader/equipment.ts'
import { keyOf, resolveProduct } from '../../shelf/lines.ts'
import { accountWith, page } from '../../state.ts'
import { matchEquipmentAccount, type MatchedTab } from './match.ts'

/** A workbook of lent machines that waits to be imported. `notes`: what could not be read as it was written. */
export interface EquipmentReview {
  file: string
  notes: string[]
  /** The workbook's tabs, each with its machines and the accounts that they go to. */
  rows: MatchedTab[]
  /** The ids of the machines that this page has sent to the database. */
  sent: Set<string>
  /** Whether somebody has chosen tabs or accounts for these machines. */
  isChosen?: boolean
}

export type MachineRow = Insert<'rn_account_equipment'> & { id: string }

export const proposeAccounts = (tab: StoreTab): MatchedTab =>
  matchEquipmentAccount(tab, {
    accounts: page.ALL,
    numberOf: id => page.SETTINGS.get(id)?.account_no,
    territory: page.TERR?.id,
  })

/** The tabs that are ticked and have an account for their machines. */
const chosenTabs = ({ rows }: EquipmentReview): MatchedTab[] =>
  rows.filter(({ use, to, elsewhere }) => use && to.length && !elsewhere)

/** How many machines are chosen for the import, those on file already included. A tab that goes to two accounts counts twice. */
export const machineCount = (review: EquipmentReview): number =>
  chosenTabs(review).reduce((count, { to, items }) => count + to.length * items.length, 0)

/** A machine on file. */
export type MachineOnFile = Pick<
  Row<'rn_account_equipment'>,
  'id' | 'account_id' | 'part_no' | 'serial_no' | 'placed_on' | 'removed_on'
>

/** Makes a row for each chosen machine and each account that it goes to. `machinesOnFile`: the machines on file by their ids. */
export function machineRows(review: EquipmentReview, machinesOnFile: Map<string, MachineOnFile>): MachineRow[] {
  // How many machines have had the same key so far. Machines that are alike get an id each.
  const seenCount = new Map<string, number>()
  const nextId = (key: string) => idFor(`${key} ${seenCount.get(key) ?? 0}`)
  const row = ({ tab }: MatchedTab, account_id: string, machine: Machine): MachineRow => {
    // The id is made from what stays the same: the serial number, because date and cost may be corrected in the workbook later. Without a serial
    // number, it is made from the date.
    const keyBy = (mark: string | null) => JSON.stringify([account_id, tab, machine.part_no, mark])
    const keyByDate = keyBy(machine.placed_on)
    const preferredKey = machine.serial_no ? keyBy(machine.serial_no) : keyByDate
    // A machine that was imported before the workbook had its serial number keeps its old id, which was made from its date. If it has no date, the
    // old id would fit any machine of this part. Then it is kept only if the machine on file with that id is still at the store.
    const keepsOldId = machine.placed_on
      ? machinesOnFile.has(nextId(keyByDate))
      : machinesOnFile.get(nextId(keyByDate))?.removed_on === null
    const chosenKey = !machinesOnFile.has(nextId(preferredKey)) && keepsOldId ? keyByDate : preferredKey
    const id = nextId(chosenKey)
    seenCount.set(chosenKey, (seenCount.get(chosenKey) ?? 0) + 1)
    return {
      ...machine,
      id,
      distributor_id: (accountWith(account_id)?.distributor_id ?? page.ME!.distributor_id)!,
      account_id,
      product_id: resolveProduct(machine.part_no)?.id ?? null,
      source: 'import',
      note: [machine.note, `imported from ${review.file} · ${tab}`].filter(Boolean).join(' · '),
    }
  }
  // Machines without a serial number are matched first, because only their date tells which ones on file they are.
  const inOrder = (items: Machine[]) => items.toSorted((a, b) => Number(!!a.serial_no) - Number(!!b.serial_no))
  const rows = chosenTabs(review).flatMap(tab =>
    tab.to.flatMap(account => inOrder(tab.items).map(one => row(tab, account, one))),
  )
  // A machine may be on file under another id: it was typed in by hand, or its tab had another name. Each of those on file is matched only once.
  const ids = new Set(rows.map(({ id }) => id))
  const notMatchedYet = [...machinesOnFile.values()].filter(({ id }) => !ids.has(id))
  const machineKey = ({ account_id, part_no, serial_no, placed_on }: MachineRow | MachineOnFile) =>
    JSON.stringify([
      account_id,
      keyOf(part_no),
      serial_no ? normPart(serial_no.replace(/[\s-]/g, '')) : (placed_on ?? null),
    ])
  return rows.map(one => {
    // Where the same machine is in `notMatchedYet`; -1 if it isn't there, or is on file under its own id.
    const at = machinesOnFile.has(one.id)
      ? -1
      : notMatchedYet.findIndex(
          each => machineKey(each) === machineKey(one) && (one.serial_no || one.placed_on || !each.removed_on),
        )
    return at < 0 ? one : { ...one, id: notMatchedYet.splice(at, 1)[0]!.id }
  })
}
