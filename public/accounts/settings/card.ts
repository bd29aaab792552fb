// The record's first card: the account's name and its settings.
import { client, refusal } from '../../page/index.ts'
import { norm } from '../../session/index.ts'
import type { RecordCard, Step } from '../record/cards.ts'
import { drawName } from '../record/head.ts'
import { $ } from '../../theme/index.ts'
import { page, settingsOf, whenChanged, type Account, type Settings } from '../state.ts'
import { renderCountHints, syncCounts, wireCounts } from './counts.ts'
import type { Typed } from './fields.ts'
import { controlOf, fillLists, readForm, renderForm, setForm } from './form.ts'
import { applyTermPending, planFor, readTermPending, sendTerms } from './terms.ts'

const nameBox = () => controlOf('f_', 'acct_name')

/** First of all, so that a refused name stops the save before anything is written. */
async function saveName(account: Account): Promise<string | null> {
  const name = nameBox().value.trim()
  if (!name) return 'An account needs a name.'
  if (name === account.name) return null
  const other = page.ALL.find(({ id, name: taken }) => id !== account.id && norm(taken) === norm(name))
  if (other && norm(name) !== norm(account.name)) return `"${other.name}" already exists. Rename that one, or pick another name.`
  const why = refusal(await client.from('accounts').update({ name }).eq('id', account.id).select('id'))
  if (why !== null) return `Renaming failed: ${why}`
  account.name = name
  drawName(account)
  return null
}

/** Only what was changed here: the rest stays as somebody else may have left it. A first row says everything. */
function changesOf(typed: Typed, row: Settings | undefined): Typed {
  const isSame = (column: string, value: unknown) => {
    const before = row?.[column as keyof Settings] ?? null
    return typeof value === 'number' ? before !== null && Number(before) === value : (before === '' ? null : before) === value
  }
  return row ? Object.fromEntries(Object.entries(typed).filter(([column, value]) => !isSame(column, value))) : typed
}

async function save(account: Account): Promise<Step> {
  const failed = await saveName(account)
  if (failed) return { failed }
  const row = settingsOf(account.id)
  const typed = readForm('f_')
  const terms = planFor(typed.terms as string | null, row?.terms, !!row)
  const changes = changesOf({ ...typed, terms: terms.write }, row)
  if (!row || Object.keys(changes).length) {
    const { data, error } = await client.from('rn_account_settings').upsert({
      ...changes as Partial<Settings>, account_id: account.id, distributor_id: account.distributor_id ?? page.ME!.distributor_id!,
      updated_at: new Date().toISOString(),
    }, { onConflict: 'account_id' }).select().single()
    if (error) return { failed: `Failed: ${error.message}` }
    page.SETTINGS.set(account.id, data)
  }
  return sendTerms(account, terms)
}

export const settingsCard: RecordCard = {
  prepare: readTermPending,
  seed(account) {
    nameBox().value = account.name
    setForm('f_', settingsOf(account.id))
    applyTermPending()
    syncCounts()
    renderCountHints()
  },
  state: () => [nameBox().value.trim(), readForm('f_')],
  save,
}

export function wireSettings(): void {
  for (const prefix of ['m_', 'f_'] as const) renderForm(prefix, $(`${prefix}form`), $(`${prefix}checks`))
  wireCounts()
  whenChanged(['list'], fillLists)
}
