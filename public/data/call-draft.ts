// Where the device keeps what a rep has typed on a call's sheet and never saved: one draft for each store.
import { device } from '../theme/index.ts'

const prefix = 'rn.draft.'

/** The name under which the device keeps a store's draft. `account`: the store's id. */
export const callDraftKey = (account: string): string => prefix + account

/** The ids of the stores of which the device keeps a draft. */
export const storesWithDraft = (): string[] =>
  device
    .keys()
    .filter(key => key.startsWith(prefix))
    .map(key => key.slice(prefix.length))
