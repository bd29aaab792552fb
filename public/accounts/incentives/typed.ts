// Handles typing and presses on the Incentives card. The card itself listens, because its body may be redrawn at any time.
import { saveRows, SEE_LATER, tellsOutcome, whyNot } from '../../data/index.ts'
import { client, refusal, wireGridKeys } from '../../page/index.ts'
import { onChosen } from '../../session/index.ts'
import { $, rnConfirm, rnSay } from '../../theme/index.ts'
import { askRetire, retirePerson } from '../people/retire.ts'
import { accountWith, page, settingsOf } from '../state.ts'
import { buildGrid } from './build.ts'
import { untilIdle } from './busy.ts'
import { discard, noteNewValues, noteUnsaved, unsavedKeys } from './draft.ts'
import { foldSection, PAY_METHODS, searchSection } from './face.ts'
import { isZero } from './grids.ts'
import { load } from './load.ts'
import { paintAfterTyping } from './paint.ts'
import { setPotOutside, toggleDocuments } from './pot.ts'
import { saveCounts } from './save/save.ts'
import { dollarsIn, heldCounts, isWeekOver, payOf, redraw, spiff, type CountedGroup, type Group } from './state.ts'
import { outdatedWords, typeIn } from './week.ts'

function takeTyped({ target }: Event): void {
  const box = target as HTMLInputElement
  const { key, find: group } = box.dataset
  if (group) return searchSection(group as Group, box.value)
  if (key) {
    typeIn(key, box.value)
    box.classList.toggle('nil', isZero(key))
    noteUnsaved()
    return paintAfterTyping(key)
  }
  if (box.id === 'spPotIn') spiff.DMS_POT.spiff = dollarsIn(box)
  else if (box.id === 'spPotOem') spiff.DMS_POT.oem = dollarsIn(box)
  else return
  noteUnsaved()
  void redraw('totals')
}

/** Reads again how the account pays each group, after somebody has chosen another way and the save got no answer. */
async function rereadPayMethods(account_id: string): Promise<void> {
  const { data } = await client.from('rn_account_settings').select('*').eq('account_id', account_id).maybeSingle()
  if (data) page.SETTINGS.set(account_id, data)
  if (data && spiff.FOR === account_id) await redraw('grids')
}

/** Saves how the account pays a group from now on: by card or in cash. Without a value, some tokens are paid in cash and everything else by card. */
async function setPay(group: CountedGroup, value: string): Promise<void> {
  const account = accountWith(spiff.FOR)
  if (!account) return
  const method = value === 'card' || value === 'cash' ? value : null
  // The column of the account's settings that says how this group is paid.
  const column = group === 'advisor' ? 'spiff_pay_advisor' : 'spiff_pay_technician'
  const { id: account_id, distributor_id } = account
  const settings = settingsOf(account_id)
  const row = {
    key: { account_id },
    now: { [column]: method },
    known: { [column]: settings?.[column] ?? null },
    rest: { distributor_id },
  }
  const answer = await saveRows(
    client,
    'rn_account_settings',
    [row],
    (_, stands) => `It reads “${PAY_METHODS[(stands as keyof typeof PAY_METHODS) ?? '']}”`,
    'Choose again to put yours in its place.',
  )
  // The account's settings as this save has left them; nothing if it has failed.
  const [written] = answer.data ?? []
  // The settings as they are on file now: as saved here, or with what somebody else has chosen meanwhile. Nothing if neither is known.
  const settingsNow = written ?? (answer.others && { ...settings!, [column]: answer.others[0]!.stands ?? null })
  if (settingsNow) page.SETTINGS.set(account_id, settingsNow)
  if (spiff.FOR === account_id) await redraw('grids')
  const why = refusal(answer, 0)
  if (!tellsOutcome(answer)) addEventListener('rn-data-again', () => void rereadPayMethods(account_id), { once: true })
  if (why !== null) return void rnSay('How this account is paid', whyNot('Not saved', why, SEE_LATER))
  // If another week is being read, the question waits for it. Otherwise it would be asked about one week, and the answer change the other.
  await untilIdle()
  if (spiff.FOR === account_id) await askPayAnew()
}

/**
 * After another way to pay a group was chosen, asks whether counts that are saved already are to be paid in that way, too. This is not done unasked,
 * because tokens may have been handed out as cash already.
 */
async function askPayAnew(): Promise<void> {
  // How many saved counts the new setting would change, in words; blank if there is nothing to ask.
  const saved = isWeekOver() ? '' : outdatedWords()
  const answers = { ok: 'Pay all as set today', cancel: 'Leave them', isCostly: true }
  if (saved && (await rnConfirm(`Use the new setting for counts already saved, too?\n\n${saved}`, answers)))
    await payAnew()
}

/** Pays counts that were saved before by today's settings, too. */
async function payAnew(): Promise<void> {
  spiff.ANEW = true
  await noteNewValues()
  await saveCounts()
}

/** Runs for “Throw them away”. What was typed since the counts came back goes with them, so the person is asked. */
async function discardAndReload(): Promise<void> {
  const account = accountWith(spiff.FOR)
  const n = unsavedKeys().length
  const what = n > 1 ? `${n} counts were` : 'It was'
  if (!(await rnConfirm(`Discard what was typed here?\n\n${what} never saved, so this cannot be undone.`))) return
  discard()
  if (account) await load(account)
}

function onPress(event: MouseEvent): unknown {
  const pressed = (event.target as Element).closest<HTMLElement>('[data-act]')
  const { act, person: id } = pressed?.dataset ?? {}
  switch (act) {
    case 'fold':
      return foldSection(pressed!.closest<HTMLElement>('[data-group]')!.dataset.group as Group)
    case 'documents':
      return toggleDocuments()
    case 'build':
      return buildGrid()
    case 'dropDraft':
      return discardAndReload()
    case 'payAnew':
      return payAnew()
    case 'back':
      return retirePerson(id!, false)
    case 'retire': {
      const person = page.EMPLOYEES.get(spiff.FOR ?? '')?.find(row => row.id === id)
      return person && askRetire(person, heldCounts(person.id))
    }
    default:
      return undefined
  }
}

export function wireTyped(): void {
  const card = $('cardSpiff')
  card.addEventListener('click', event => void onPress(event))
  onChosen(card, '[data-pay]', ({ dataset, value }) => {
    const group = dataset.pay as CountedGroup
    if (value !== (payOf(group) ?? '')) void setPay(group, value)
  })
  card.addEventListener('change', ({ target }) => {
    const { dataset, checked } = target as HTMLInputElement
    if (dataset.outside) void setPotOutside(dataset.outside, checked)
  })
  $('spiffBody').addEventListener('input', takeTyped)
  // Scrolls the page for somebody who moves by keys, so that the window shows as many of the grid's rows as it can.
  $('spiffBody').addEventListener('keydown', ({ key, target }) => {
    if (/^(Enter|Tab|Arrow)/.test(key)) (target as Element).closest('.grid')?.scrollIntoView({ block: 'nearest' })
  })
  wireGridKeys($('spiffBody'), { boxes: 'input.num', across: true, isOneTable: true })
}
