// Sends what is done to machines. Each act is one function of the database. It answers with the store's machines, agreements and receipts as they are
// afterwards.
import type { Client } from '../../data/index.ts'
import { client, newest, tell, withDialogOff, type Tone } from '../../page/index.ts'
import { hideMachines } from './draw.ts'
import { equipment, machineWith, takeRegister, type Register } from './state.ts'
import type { Place } from './words.ts'

/** The answer when machines were lent, returned or deleted, for instance. */
interface ActDone {
  /** The locations whose stock the machines left or joined. */
  stock: Place[]
}

/** Why a change of machines was refused, or got no answer. */
interface ActFailed {
  why: string
  /** No answer came: the change may have been made all the same. */
  isUnsure?: boolean
  /** Which step of the change was refused, if the database names it: `stock` for instance. */
  step?: string | null
}

/** Shows a message on the Equipment card. */
export const eqSay = (message: string, tone: Tone = 'bad'): void => tell('eqMsg', message, tone)

/** Reads an account's register: its machines, agreements and receipts. */
export const readRegister = async (account: string) => {
  const answer = await client.rpc('rn_equipment', { p_account: account }, { get: true })
  return { ...answer, data: answer.data as unknown as Register | null }
}

/** If no answer came to a change of machines: tells the person what became of it, once the machines could be read again. */
let unansweredAct: { account: string; say: (register: Register) => unknown } | null = null

/**
 * Reads a store's machines, agreements and receipts: when the Equipment card opens and, if no answer came to a change, as soon as there is signal.
 */
export const loadRegister = newest(
  (account: string, _isOpening?: boolean) => readRegister(account),
  async ({ data, error }, account, isOpening?) => {
    if (!data) {
      if (isOpening) hideMachines(error?.message)
      return false
    }
    await takeRegister(account, data)
    if (unansweredAct?.account === account && isOpen(account)) unansweredAct.say(data)
    unansweredAct = null
    return true
  },
)

/** The name of a database function that does something to machines. */
type Act = Parameters<Client['rpc']>[0] & `rn_equipment_${string}`

/**
 * Has the database change something about machines, and takes over the machines, agreements and receipts that it answers with. `outcome`: says what
 * became of the change, if the answer is lost and the machines are read later.
 */
export async function act(
  name: Act,
  account: string,
  params: Record<string, unknown>,
  outcome?: (register: Register) => unknown,
): Promise<ActDone | ActFailed> {
  unansweredAct = null
  const answer = await withDialogOff('cardEquip', () => client.rpc(name, { p_account: account, ...params } as never))
  if (answer.error) {
    if (!answer.status) {
      if (outcome) unansweredAct = { account, say: outcome }
      loadRegister.later(account)
    }
    return { why: answer.error.message, isUnsure: !answer.status, step: answer.error.details }
  }
  // `changed` holds the ids of machines that others have changed since this page read them. If there are any, nothing was done.
  const { changed, stock, ...register } = answer.data as unknown as Register & ActDone & { changed: string[] }
  const parts = changed.map(id => machineWith(id)?.part_no).join(', ')
  loadRegister.outdate()
  await takeRegister(account, register)
  return changed.length
    ? { why: `${parts || 'this machine'} has changed in the meantime. Check how it stands now.` }
    : { stock }
}

/** Whether the Equipment card still shows this account: an answer may come late. */
export const isOpen = (account: string): boolean => equipment.EQUIP_FOR === account
