// What became of a press that had no answer, for whoever opens its form again.
import { eqSay, readRegister } from './acts.ts'
import { equipment, take, type Register } from './state.ts'

const words = {
  machines: 'The machine sent before was added after all.',
  agreements: 'The agreement sent before was raised after all.',
  receipts: 'The receipt sent before was raised after all.',
} satisfies Record<keyof Register, string>

const sent = new Map<keyof Register, { account: string; id: string }>()

/** Without an id there is nothing left to ask for. */
export function noteSent(what: keyof Register, id: string | null): void {
  if (id) sent.set(what, { account: equipment.EQUIP_FOR, id })
  else sent.delete(what)
}

/** Answers whether the form may open for another one. */
export async function isSettled(what: keyof Register): Promise<boolean> {
  const last = sent.get(what)
  if (last?.account !== equipment.EQUIP_FOR) return true
  const { data, error } = await readRegister(last.account)
  if (error) {
    eqSay(
      `Whether the last one went through is not known yet: ${error.message}. Try again when you are back in signal.`,
    )
    return false
  }
  await take(last.account, data!)
  const hasLanded = sayLanded(what, data!)
  sent.delete(what)
  return !hasLanded
}

/** Says so where the last one stands in the register by now. */
export function sayLanded(what: keyof Register, register: Register): boolean {
  const hasLanded = register[what].some(({ id }) => id === sent.get(what)?.id)
  if (hasLanded) eqSay(words[what], 'ok')
  return hasLanded
}
