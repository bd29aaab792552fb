// The record's first card: the account's name and its settings.
import type { Insert } from '../../data/index.ts'
import { client, refusal } from '../../page/index.ts'
import { norm } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import { tenant } from '../load.ts'
import { refill, type RecordCard } from '../record/cards.ts'
import { page, settingsOf, whenChanged, type Account } from '../state.ts'
import { renderCountHints, syncCounts, wireCounts } from './counts.ts'
import type { Typed } from './fields.ts'
import { controlOf, fillLists, readForm, renderForm, setForm } from './form.ts'
import { readTermPending, sendTerms, showTerms } from './terms.ts'

interface State {
  name: string
  settings: Typed
}

const nameBox = () => controlOf('f_', 'acct_name')

/** First of all, so that a refused name stops the save before anything is written. */
async function saveName(account: Account, name: string): Promise<string | null> {
  if (!name) return 'An account needs a name.'
  const other = page.ALL.find(({ id, name: taken }) => id !== account.id && norm(taken) === norm(name))
  if (other && norm(name) !== norm(account.name))
    return `"${other.name}" already exists. Rename that one, or pick another name.`
  const why = refusal(await client.from('accounts').update({ name }).eq('id', account.id).select('id'))
  if (why !== null) return `Renaming failed: ${why}`
  account.name = name
  return null
}

/** Only the columns that were changed here: the others stay as somebody else may have left them. */
async function saveSettings({ id: account_id, distributor_id }: Account, changes: Typed): Promise<string | null> {
  const { data, error } = await client
    .from('rn_account_settings')
    .upsert(
      {
        ...(changes as Partial<Insert<'rn_account_settings'>>),
        account_id,
        distributor_id,
        updated_at: new Date().toISOString(),
      },
      { onConflict: 'account_id' },
    )
    .select()
    .single()
  if (error) return `Failed: ${error.message}`
  page.SETTINGS.set(account_id, data)
  // They are those of the list it had.
  if ('price_list_id' in changes) page.COSTS.delete(account_id)
  return null
}

export const settingsCard: RecordCard<State> = {
  at: 'f_form',
  async read(account) {
    await Promise.all([readTermPending(account), tenant])
    if (page.CURRENT?.id === account.id) refill(settingsCard, account)
  },
  readAgain: readTermPending,
  seed({ id, name }) {
    nameBox().value = name
    setForm('f_', settingsOf(id))
    showTerms()
    syncCounts()
    renderCountHints()
  },
  state: () => ({ name: nameBox().value.trim(), settings: readForm('f_') }),
  async save(account, now, was) {
    const changes = Object.fromEntries(
      Object.entries(now.settings).filter(([column, value]) => value !== was.settings[column as keyof Typed]),
    )
    // The terms that an account begins with need nobody's approval.
    const isHeld = 'terms' in changes && page.TERM_HOLD && !!settingsOf(account.id)
    if (isHeld) delete changes.terms
    const failed =
      (now.name !== was.name && (await saveName(account, now.name))) ||
      (Object.keys(changes).length > 0 && (await saveSettings(account, changes)))
    if (failed) return { failed }
    return isHeld ? sendTerms(account, now.settings.terms as string | null) : {}
  },
}

export function wireSettings(): void {
  for (const prefix of ['m_', 'f_'] as const) renderForm(prefix, $(`${prefix}form`), $(`${prefix}checks`))
  wireCounts()
  whenChanged(['list'], fillLists)
}
