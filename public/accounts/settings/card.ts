// The record's first card: the account's name and its settings.
import { changesOf, saveRows, sayValueNow, tellsOutcome, type FormRow, type SayValue } from '../../data/index.ts'
import { client, isUnread, refusal } from '../../page/index.ts'
import { holderOf, norm } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import { distributorRules } from '../load.ts'
import { refill, type RecordCard, type SaveOutcome } from '../record/cards.ts'
import { accountWith, page, settingsOf, whenChanged, type Account, type Settings } from '../state.ts'
import { renderCountHints, syncCounts, wireCounts } from './counts.ts'
import { CHECKS, FIELDS, rnPct, type TypedSettings } from './fields.ts'
import { addOption, controlOf, fillLists, readForm, renderForm, setForm } from './form.ts'
import { readTermPending, sendTerms, showTerms } from './terms.ts'

/** All that the settings card saves. */
interface NameAndSettings {
  name: string
  settings: TypedSettings
}

const nameBox = () => controlOf('f_', 'acct_name')

/** Saves the account's name. That comes first, so that a refused name stops the save before anything is written. */
async function saveName(account: Account, name: string, known: string): Promise<SaveOutcome> {
  if (!name) return { failed: 'An account needs a name.' }
  const other = page.ALL.find(({ id, name: taken }) => id !== account.id && norm(taken) === norm(name))
  if (other && norm(name) !== norm(account.name))
    return { failed: `"${other.name}" already exists. Rename that one, or pick another name.` }
  const row = { key: { id: account.id }, now: { name }, known: { name: known } }
  const why = refusal(await saveRows(client, 'accounts', [row]), 0)
  if (why !== null) return { failed: `Renaming failed: ${why}` }
  account.name = name
  return {}
}

/** Says what a setting is now, if somebody else has changed it. */
const sayValue: SayValue = (column, stands) => {
  const field = FIELDS.find(one => one.column === column)
  const shownValue = field?.percent ? rnPct(stands as number | null) : stands
  return sayValueNow(field?.label ?? CHECKS.find(one => one.column === column)!.label, shownValue)
}

/** Saves the settings. Returns null, or why that failed. `isHeard`: whether the database has answered, so that nothing is in doubt. */
async function saveSettings({ id: account_id, distributor_id }: Account, now: TypedSettings, known: TypedSettings) {
  const row = { key: { account_id }, now, known, rest: { distributor_id } } as FormRow<'rn_account_settings'>
  const answer = await saveRows(client, 'rn_account_settings', [row], sayValue)
  const why = refusal(answer, 0)
  if (why !== null) return { failed: `Failed: ${why}`, isHeard: tellsOutcome(answer) }
  for (const stored of answer.data!) {
    // Drops the container costs that the page has, because they are those of the old price list.
    if (stored.price_list_id !== settingsOf(account_id)?.price_list_id) page.COSTS.delete(account_id)
    page.SETTINGS.set(account_id, stored)
  }
  return null
}

/** A note if another account has the same number: on paper the two would look like one store. */
function sharedNumberNote({ id }: Account, { account_no }: TypedSettings): string | undefined {
  const other = accountWith(holderOf(account_no as string | null, page.SETTINGS.values(), id))
  return other && `${other.name} has account # ${account_no}, too.`
}

/** Fills the card. */
function show({ name, settings }: { name: string; settings: Partial<Settings> | undefined }): void {
  nameBox().value = name
  setForm('f_', settings)
  showTerms()
  syncCounts()
  renderCountHints()
}

export const settingsCard: RecordCard<NameAndSettings> = {
  at: 'f_form',
  async read(account) {
    await Promise.all([readTermPending(account), distributorRules])
    if (page.CURRENT?.id === account.id) refill(settingsCard, account)
  },
  readAgain: readTermPending,
  seed: ({ id, name }) => show({ name, settings: settingsOf(id) }),
  state: () => ({ name: nameBox().value.trim(), settings: readForm('f_') }),
  typed() {
    const { name, settings } = settingsCard.state!()
    // A box that can't be read is left out, and later shows what is on file.
    const isRead = ([column]: [string, unknown]) => !isUnread(controlOf('f_', column))
    return { name, settings: Object.fromEntries(Object.entries(settings).filter(isRead)) }
  },
  retype({ name, settings }) {
    const onFile = settingsOf(page.CURRENT!.id)
    show({ name, settings: { ...onFile, ...settings, terms: onFile?.terms } as Partial<Settings> })
    // The box offers the terms in force and the requested ones by now. One of these is chosen, not what the person chose.
    const [box, terms] = [controlOf('f_', 'terms'), (settings.terms ?? '') as string]
    addOption(box, terms, terms)
    box.value = terms
  },
  async save(account, now, was) {
    const nameOutcome = now.name === was.name ? {} : await saveName(account, now.name, was.name)
    if (nameOutcome.failed) return nameOutcome
    const terms = now.settings.terms as string | null
    // Whether the new payment terms have to be requested. Those that an account begins with need nobody's approval.
    const isHeld = page.TERM_HOLD && !!settingsOf(account.id) && 'terms' in changesOf(now.settings, was.settings)
    const known = isHeld ? { ...was.settings, terms } : was.settings
    const refused = await saveSettings(account, now.settings, known)
    if (refused) return { failed: refused.failed, ...(refused.isHeard && { known: { ...was, name: now.name } }) }
    const shared = 'account_no' in changesOf(now.settings, was.settings) && sharedNumberNote(account, now.settings)
    const step = isHeld ? await sendTerms(account, terms) : {}
    return { ...step, note: [shared, step.note].filter(Boolean).join(' ') }
  },
}

export function wireSettings(): void {
  for (const prefix of ['m_', 'f_'] as const) renderForm(prefix, $(`${prefix}form`), $(`${prefix}checks`))
  wireCounts()
  whenChanged(['list'], fillLists)
}
