// Hides a store in the list of stores beside the days (the pool), or shows it there again. Its calls stay as they are.
import { client, rememberFocus } from '../../page/index.ts'
import { $ } from '../../theme/index.ts'
import { changePlan, inTurn } from '../change.ts'
import { isHidden } from '../grid/members.ts'
import { accountWith, page } from '../state.ts'

/** Hides a store in the list of stores (the pool), or shows it there again. */
const toggleHide = (id: string): Promise<unknown> =>
  inTurn(async () => {
    const account = accountWith(id)
    if (!account) return
    /** Whether the list of stores (the pool) will show the store after this press. */
    const in_call_pool = isHidden(page, id)
    const row = {
      account_id: id,
      distributor_id: account.distributor_id,
      in_call_pool,
      updated_at: new Date().toISOString(),
    }
    const { activeElement: pressed } = document
    const restoreFocus = rememberFocus(pressed, pressed?.closest('.acct'))
    await changePlan(
      // oxlint-disable-next-line fieldhand/one-way -- hides a store, or shows it again
      () => client.from('rn_account_settings').upsert(row, { onConflict: 'account_id' }).select('account_id'),
      () => isHidden(page, id) !== in_call_pool,
    )
    restoreFocus()
  })

export function wireHiding(): void {
  $('poolList').addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('.hider')
    if (button) void toggleHide(button.dataset.account!)
  })
}
