// The machines at the open account, lent or its own, with their agreements and receipts, as they were last read.
import type { Row } from '../../data/index.ts'
import { changes } from '../../page/index.ts'
import { assign } from '../../theme/index.ts'

/** A machine at a store, lent to it or its own. */
export type Machine = Row<'rn_account_equipment'> & {
  /** The number of the invoice that sold the machine to the store. */
  document_no: string | null
}
/** A loan agreement for machines. */
export type Agreement = Row<'rn_equipment_agreements'>
/** The receipt for machines that came back from the store. */
export type Receipt = Row<'rn_equipment_returns'>

/** A store's machines, agreements and receipts, as the database answers when they are read and after each change. */
export interface Register {
  machines: Machine[]
  agreements: Agreement[]
  receipts: Receipt[]
}

/** All that the Equipment card knows. */
export const equipment = {
  /** The id of the account whose machines the Equipment card shows. */
  EQUIP_FOR: '',
  /** The store's machines, those that were returned included. */
  EQUIP_ROWS: [] as Machine[],
  /** The store's loan agreements. */
  AGREEMENTS: [] as Agreement[],
  /** The receipts for machines that the store has given back. */
  RETURNS: [] as Receipt[],
  /** Whether machines that were returned, or are gone, are shown, too. */
  EQUIP_SHOW_GONE: false,
  /** Whether the row for a new machine is open. */
  EQUIP_ADDING: false,
  /** The id of the machine whose line asks for the day on which it came back. */
  EQUIP_RETURNING: null as string | null,
  /** The place that was chosen last when a machine went out. It is proposed for the next machine, which likely comes from there, too. */
  EQUIP_FROM_LAST: '',
}

/** `changed` tells the Equipment card that the machines have changed, or what it shows of them; `whenChanged` listens for that. */
export const { changed, whenChanged } = changes<'register'>()

/** Takes over a store's machines, agreements and receipts. Machines keep their places on the Equipment card, and new ones come first. */
export async function takeRegister(account: string, { machines, agreements, receipts }: Register): Promise<void> {
  if (equipment.EQUIP_FOR !== account) return
  const indexes = new Map(equipment.EQUIP_ROWS.map(({ id }, i) => [id, i]))
  const indexOf = ({ id }: Machine) => indexes.get(id) ?? -1
  // The machine whose line asks for the day of its return.
  const asking = machines.find(({ id }) => id === equipment.EQUIP_RETURNING)
  assign(equipment, {
    EQUIP_ROWS: indexes.size ? machines.toSorted((a, b) => indexOf(a) - indexOf(b)) : machines,
    AGREEMENTS: agreements,
    RETURNS: receipts,
    // If the machine has been returned meanwhile, its line no longer asks for the day. Otherwise it would ask again once that return is undone.
    EQUIP_RETURNING: asking && !asking.removed_on ? asking.id : null,
  })
  await changed('register')
}

export const machineWith = (id: string | undefined): Machine | undefined =>
  equipment.EQUIP_ROWS.find(machine => machine.id === id)
