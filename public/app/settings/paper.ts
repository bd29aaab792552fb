// The forms for the distributor's letterhead, for when the count sheet suggests whole cases of OEM parts, for the price list of machines, and for the
// day on which the week ends.
import type { Row } from '../../data/index.ts'
import { client, fill, mayFill, newest, onSubmit, readAgainLater, readForm, tell } from '../../page/index.ts'
import { numberIn, rnSetWeekEnd, rnWeekEndName } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { changed, page, whenChanged } from '../state.ts'
import { readLogo } from './logo.ts'
import { saveSettings } from './row.ts'
import { openForm } from './unsaved.ts'
import { caseLimitsProblem, textOrNull, weekEndWords } from './values.ts'

/** `logo_data` is the logo as a PNG in a `data:` address. */
const letterheadColumns = [
  'legal_name',
  'address',
  'city',
  'state',
  'postal_code',
  'phone',
  'supplier_no',
  'logo_data',
] as const

/** Reads the settings that four forms show (letterhead, cases of OEM parts, machines, week), and the names of the distributor's price lists. */
function readPaper() {
  const distributor = page.ME!.distributor_id!
  return Promise.all([
    client.from('rn_distributor_settings').select('*').eq('distributor_id', distributor).maybeSingle(),
    client.from('rn_price_lists').select('id, name').eq('distributor_id', distributor).order('name'),
  ])
}

/** Fills the four forms: `letterhead`, `bands` (when to suggest cases of OEM parts), `sheet` (price list for machines), `week` (its last day). */
const loadPaper = newest(readPaper, ([settings, lists]) => {
  if (!lists.error) drawLists(lists.data)
  if (mayFill('letterhead', settings)) fillForms(settings.data)
  openForm('week', [settings], drawWeekEndNote)
  openForm('bands', [settings])
  openForm('letterhead', [settings], showLogo)
  // Without the price lists nothing would be chosen on the form, and a save would remove the list that is set.
  openForm('sheet', [settings, lists])
  drawWeekEndNote()
  showLogo()
})

/** `stored`: the distributor's settings; null if none were ever saved. */
function fillForms(stored: Row<'rn_distributor_settings'> | null): void {
  // A stored value as the text of its box.
  const text = (value: string | number | null | undefined, otherwise: string | number = '') =>
    String(value ?? otherwise)
  fill('week', { week_ends_on: text(stored?.week_ends_on, 5) })
  fill('bands', { oem_case_high: text(stored?.oem_case_high, 0.75), oem_case_low: text(stored?.oem_case_low, 0.25) })
  fill('sheet', { equipment_price_list_id: text(stored?.equipment_price_list_id) })
  fill('letterhead', {
    ...Object.fromEntries(letterheadColumns.map(name => [name, text(stored?.[name])])),
    invoice_template: text(stored?.invoice_template, 'classic'),
  })
}

const drawWeekEndNote = () => {
  $('weekLate').textContent = weekEndWords($('week').querySelector('select')!.value)
}

/** Offers the price lists from which machines may get their cost. */
function drawLists(lists: { id: string; name: string }[]): void {
  const choice = $('sheet').querySelector('select')!
  const chosen = choice.value
  draw(
    choice,
    html`<option value="">the account's own price list</option>
    ${lists.map(({ id, name }) => html`<option value="${id}">${name}</option>`)}`,
  )
  choice.value = chosen
}

const logoBox = () => $('letterhead').querySelector<HTMLInputElement>('[name=logo_data]')!

function showLogo(src = logoBox().value): void {
  logoBox().value = src
  $<HTMLImageElement>('logoShown').src = src
  $('logoShown').hidden = $('logoRemove').hidden = !src
  $('logoNone').hidden = !!src
}

async function chooseLogo(): Promise<void> {
  const picker = $<HTMLInputElement>('logoFile')
  const [file] = picker.files ?? []
  if (!file) return
  const read = await readLogo(file)
  // The box for the file is emptied, so that choosing the same file again is a change, too.
  picker.value = ''
  if ('why' in read) return tell('letterheadMsg', read.why)
  showLogo(read.logo)
  tell('letterheadMsg', '')
}

async function saveLetterhead(): Promise<void> {
  const typed = readForm('letterhead', [...letterheadColumns, 'invoice_template'])
  if (!(await saveSettings('letterhead', typed, textOrNull))) return
  tell('letterheadMsg', 'Saved — the next invoice opened prints with this.', 'ok')
  void changed('letterhead')
  await loadPaper()
}

/** Saves the two limits by which the count sheet suggests whole cases of OEM parts. */
async function saveCaseLimits(): Promise<void> {
  const typed = readForm('bands', ['oem_case_high', 'oem_case_low'])
  const columnsOf = (given: typeof typed) => ({
    oem_case_high: numberIn(given.oem_case_high!) ?? NaN,
    oem_case_low: numberIn(given.oem_case_low!) ?? NaN,
  })
  const { oem_case_high: high, oem_case_low: low } = columnsOf(typed)
  const problem = caseLimitsProblem(high, low)
  if (problem) return tell('bandsMsg', problem)
  if (!(await saveSettings('bands', typed, columnsOf))) return
  loadPaper.outdate()
  const rule = `the count sheet suggests whole OEM cases from ${high} of a case per call and none below ${low}.`
  tell('bandsMsg', `Saved — ${rule}`, 'ok')
}

/** Saves from which price list machines get their cost. */
async function saveSheet(): Promise<void> {
  const typed = readForm('sheet', ['equipment_price_list_id'])
  const chosenText = $('sheet').querySelector('select')!.selectedOptions[0]!.textContent
  if (!(await saveSettings('sheet', typed, textOrNull))) return
  loadPaper.outdate()
  tell(
    'sheetMsg',
    typed.equipment_price_list_id
      ? `Saved — a machine placed from now on is costed off ${chosenText}.`
      : "Saved — a machine is costed off the account's own price list.",
    'ok',
  )
}

/** Saves on which day the week ends. */
async function saveWeek(): Promise<void> {
  const typed = readForm('week', ['week_ends_on'])
  if (!(await saveSettings('week', typed, ({ week_ends_on }) => ({ week_ends_on: Number(week_ends_on) })))) return
  loadPaper.outdate()
  rnSetWeekEnd(typed.week_ends_on)
  const expected = `week-ending boxes now expect a ${rnWeekEndName()}.`
  tell('weekMsg', `Saved — ${expected} Runs already entered keep the week they were filed under.`, 'ok')
}

/** The forms for the letterhead, for cases of OEM parts, for the price list of machines, and for the day on which the week ends. */
export const paper: HomeCard = {
  wire() {
    whenChanged(['arrival'], () => {
      if (page.LEVEL === 'distributor' && page.ME?.distributor_id) void loadPaper()
    })
    readAgainLater('sheet', loadPaper)
    onSubmit('letterhead', saveLetterhead)
    onSubmit('bands', saveCaseLimits)
    onSubmit('sheet', saveSheet)
    onSubmit('week', saveWeek)
    $('week').addEventListener('change', drawWeekEndNote)
    $('logoFile').addEventListener('change', () => void chooseLogo())
    $('logoRemove').addEventListener('click', () => showLogo(''))
  },
}
