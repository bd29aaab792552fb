// The machines of a workbook as they are written: one row for each machine and account, under an id that every import of it makes again.
import type { Insert } from '../../../data/index.ts'
import { idFor } from '../../../theme/index.ts'
import type { Machine, StoreTab } from '../../../workbook-reader/equipment.ts'
import { resolveProduct } from '../../shelf/lines.ts'
import { accountWith, page } from '../../state.ts'
import { matchEquipmentAccount, type MatchedTab } from './match.ts'

export interface EquipmentReview {
  file: string
  notes: string[]
  rows: MatchedTab[]
  /** The ids that went out from here. */
  sent: Set<string>
}

export type MachineRow = Insert<'rn_account_equipment'> & { id: string }

export const proposeAccounts = (tab: StoreTab): MatchedTab =>
  matchEquipmentAccount(tab, {
    accounts: page.ALL,
    numberOf: id => page.SETTINGS.get(id)?.account_no,
    territory: page.TERR?.id,
  })

const chosen = ({ rows }: EquipmentReview): MatchedTab[] =>
  rows.filter(({ use, to, elsewhere }) => use && to.length && !elsewhere)

export const machineCount = (review: EquipmentReview): number =>
  chosen(review).reduce((count, { to, items }) => count + to.length * items.length, 0)

export function machineRows(review: EquipmentReview): MachineRow[] {
  const met = new Map<string, number>()
  const row = ({ tab }: MatchedTab, account_id: string, machine: Machine): MachineRow => {
    // Its date and cost may be put right in the workbook later on. Without a serial number its date tells it from others, if anything does.
    const alike = JSON.stringify([account_id, tab, machine.part_no, machine.serial_no ?? machine.placed_on])
    const count = met.get(alike) ?? 0
    met.set(alike, count + 1)
    return {
      ...machine,
      id: idFor(`${alike} ${count}`),
      distributor_id: (accountWith(account_id)?.distributor_id ?? page.ME!.distributor_id)!,
      account_id,
      product_id: resolveProduct(machine.part_no)?.id ?? null,
      source: 'import',
      note: [machine.note, `imported from ${review.file} · ${tab}`].filter(Boolean).join(' · '),
    }
  }
  return chosen(review).flatMap(tab => tab.to.flatMap(account => tab.items.map(machine => row(tab, account, machine))))
}
