// Before the form for a new machine, agreement or receipt opens, finds out whether the last one was saved, if no answer came when it was sent.
import { eqSay, readRegister } from './acts.ts'
import { equipment, takeRegister, type Register } from './state.ts'

/** What the Equipment card says if a machine, an agreement or a receipt was saved after all, although no answer came. */
const savedAfterAll = {
  machines: 'Your earlier machine was added after all.',
  agreements: 'Your earlier agreement was raised after all.',
  receipts: 'Your earlier receipt was raised after all.',
} satisfies Record<keyof Register, string>

/** The machine, agreement and receipt that were sent last, as long as nobody knows whether they were saved. */
const sentIds = new Map<keyof Register, { account: string; id: string }>()

/** Notes the id of the machine, agreement or receipt that is being sent; null once it is known whether it was saved. */
export function noteSent(what: keyof Register, id: string | null): void {
  if (id) sentIds.set(what, { account: equipment.EQUIP_FOR, id })
  else sentIds.delete(what)
}

/**
 * Whether the form may open for a new machine, agreement or receipt. If the last one got no answer, but was saved, the Equipment card says so
 * instead. While nobody knows whether it was saved, the form stays shut.
 */
export async function mayOpenNew(what: keyof Register): Promise<boolean> {
  const lastSent = sentIds.get(what)
  if (lastSent?.account !== equipment.EQUIP_FOR) return true
  const { data, error } = await readRegister(lastSent.account)
  if (error) {
    eqSay(
      `Whether the last one went through is not known yet: ${error.message}. Try again when you are back in signal.`,
    )
    return false
  }
  await takeRegister(lastSent.account, data!)
  const hasLanded = sayIfSaved(what, data!)
  sentIds.delete(what)
  return !hasLanded
}

/** Tells the person if the machine, agreement or receipt that was sent last was saved, although no answer came. Returns whether it was. */
export function sayIfSaved(what: keyof Register, register: Register): boolean {
  const hasLanded = register[what].some(({ id }) => id === sentIds.get(what)?.id)
  if (hasLanded) eqSay(savedAfterAll[what], 'ok')
  return hasLanded
}
