// The machines of a workbook as they are written: one row for each machine and account, under an id that every press sends again.
import type { Insert } from '../../../data/index.ts'
import { resolveProduct } from '../../shelf/lines.ts'
import { accountWith, page } from '../../state.ts'
import type { Machine, StoreTab } from './book.ts'
import { matchEquipmentAccount, type MatchedTab } from './match.ts'

export interface EquipmentReview {
  file: string
  notes: string[]
  rows: MatchedTab[]
  /** By machine and account. */
  ids: Map<string, string>
  /** The ids of those that stand. */
  written: Set<string>
}

export type MachineRow = Insert<'rn_account_equipment'> & { id: string }

export const proposeAccounts = (tab: StoreTab): MatchedTab =>
  matchEquipmentAccount(tab, {
    accounts: page.ALL,
    numberOf: id => page.SETTINGS.get(id)?.account_no,
    territory: page.TERR?.id,
  })

export const chosen = ({ rows }: EquipmentReview): MatchedTab[] =>
  rows.filter(({ use, to, elsewhere }) => use && to.length && !elsewhere)

export const machineCount = (review: EquipmentReview): number =>
  chosen(review).reduce((count, { to, items }) => count + to.length * items.length, 0)

function idOf({ ids }: EquipmentReview, ...what: (string | number)[]): string {
  const key = what.join(' ')
  const id = ids.get(key) ?? crypto.randomUUID()
  ids.set(key, id)
  return id
}

export function machineRows(review: EquipmentReview): MachineRow[] {
  const row = ({ tab }: MatchedTab, account_id: string, machine: Machine, place: number): MachineRow => ({
    ...machine,
    id: idOf(review, account_id, place, tab),
    distributor_id: (accountWith(account_id)?.distributor_id ?? page.ME!.distributor_id)!,
    account_id,
    product_id: resolveProduct(machine.part_no)?.id ?? null,
    source: 'import',
    note: [machine.note, `imported from ${review.file} · ${tab}`].filter(Boolean).join(' · '),
  })
  return chosen(review).flatMap(tab =>
    tab.to.flatMap(account => tab.items.map((machine, place) => row(tab, account, machine, place))),
  )
}
