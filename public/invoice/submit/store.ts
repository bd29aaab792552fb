// What the store's settings say about its paper: read once for the page, again only after a reading that failed.
import type { Row } from '../../data/index.ts'
import { client } from '../../page/index.ts'

export type StoreSettings = Pick<
  Row<'rn_account_settings'>,
  'pay_method' | 'terms' | 'account_type_id' | 'internal_kind'
>

const known = new Map<string, StoreSettings | null>()

/** Null for a store without settings, and for one whose settings could not be read: nobody at the counter waits for them. */
export async function settingsOf(account: string | null): Promise<StoreSettings | null> {
  if (!account) return null
  if (!known.has(account)) {
    const { data, error } = await client
      .from('rn_account_settings')
      .select('pay_method, terms, account_type_id, internal_kind')
      .eq('account_id', account)
      .maybeSingle()
    if (error) return null
    known.set(account, data)
  }
  return known.get(account)!
}

/** Whether the territory writes goods off there. */
export const isWriteoff = async (account: string | null): Promise<boolean> =>
  (await settingsOf(account))?.internal_kind === 'writeoff'
