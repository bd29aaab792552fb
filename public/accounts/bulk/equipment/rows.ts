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

/** `there`: the machines on file by their ids, and whether they still stand at their store. */
export function machineRows(review: EquipmentReview, there: Map<string, boolean>): MachineRow[] {
  const met = new Map<string, number>()
  const nextId = (alike: string) => idFor(`${alike} ${met.get(alike) ?? 0}`)
  const row = ({ tab }: MatchedTab, account_id: string, machine: Machine): MachineRow => {
    // Its date and cost may be put right in the workbook later on. Without a serial number its date tells it from others, if anything does.
    const alikeBy = (mark: string | null) => JSON.stringify([account_id, tab, machine.part_no, mark])
    const unnumbered = alikeBy(machine.placed_on)
    const own = machine.serial_no ? alikeBy(machine.serial_no) : unnumbered
    // One that was imported before the workbook had its number. Without a date it may also have come in the place of one that is gone.
    const isKnown = machine.placed_on ? there.has(nextId(unnumbered)) : there.get(nextId(unnumbered))
    const alike = !there.has(nextId(own)) && isKnown ? unnumbered : own
    const id = nextId(alike)
    met.set(alike, (met.get(alike) ?? 0) + 1)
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
  // Nothing but their day tells which ones on file those without a number are, so they choose first.
  const inOrder = (items: Machine[]) => items.toSorted((a, b) => Number(!!a.serial_no) - Number(!!b.serial_no))
  return chosen(review).flatMap(tab => tab.to.flatMap(account => inOrder(tab.items).map(one => row(tab, account, one))))
}
