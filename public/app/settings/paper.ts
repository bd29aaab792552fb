// What the distributor prints on its paper, and the rules of its cases, machines and weeks.
import type { Row } from '../../data/index.ts'
import {
  allowSave,
  client,
  fill,
  mayFill,
  newest,
  onSubmit,
  readForm,
  settle,
  tell,
  unsettled,
  whenRead,
} from '../../page/index.ts'
import { rnSetWeekEnd, rnWeekEndName } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import type { Card } from '../card.ts'
import { page, whenChanged } from '../state.ts'
import { readLogo } from './logo.ts'
import { closed, saveSettings } from './row.ts'
import { bandsProblem } from './values.ts'

/** As last read; null before, and when the distributor has none yet. */
let stored: Row<'rn_distributor_settings'> | null = null
/** The logo chosen since the last save: a PNG in text, null for none; undefined leaves the stored one alone. */
let newLogo: string | null | undefined

const letterhead = ['legal_name', 'address', 'city', 'state', 'postal_code', 'phone', 'supplier_no'] as const

function readPaper() {
  const distributor = page.ME!.distributor_id!
  return Promise.all([
    client.from('rn_distributor_settings').select('*').eq('distributor_id', distributor).maybeSingle(),
    client.from('rn_price_lists').select('id, name').eq('distributor_id', distributor).order('name'),
  ])
}

const loadPaper = newest(readPaper, ([settings, lists]) => {
  if (!lists.error) drawLists(lists.data)
  if (mayFill('letterhead', settings)) {
    if (!settings.error) stored = settings.data
    fillForms()
  }
  for (const form of ['week', 'bands', 'letterhead']) allowSave(form, closed(), settings)
  // A list that the choice cannot show would be saved away.
  allowSave('sheet', closed(), settings, lists)
})

function fillForms(): void {
  const text = (value: string | number | null | undefined, otherwise: string | number = '') =>
    String(value ?? otherwise)
  fill('week', { week_ends_on: text(stored?.week_ends_on, 5) })
  fill('bands', { oem_case_high: text(stored?.oem_case_high, 0.75), oem_case_low: text(stored?.oem_case_low, 0.25) })
  fill('sheet', { equipment_price_list_id: text(stored?.equipment_price_list_id) })
  fill('letterhead', {
    ...Object.fromEntries(letterhead.map(name => [name, text(stored?.[name])])),
    invoice_template: text(stored?.invoice_template, 'classic'),
  })
  if (newLogo === undefined) showLogo(stored?.logo_data)
}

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

function showLogo(src: string | null | undefined): void {
  $<HTMLImageElement>('logoShown').src = src ?? ''
  $('logoShown').hidden = $('logoRemove').hidden = !src
  $('logoNone').hidden = !!src
}

async function chooseLogo(): Promise<void> {
  const picker = $<HTMLInputElement>('logoFile')
  const [file] = picker.files ?? []
  if (!file) return
  const read = await readLogo(file)
  // Choosing the same file again has to be noticed.
  picker.value = ''
  if ('why' in read) return tell('letterheadMsg', read.why)
  newLogo = read.logo
  showLogo(newLogo)
  tell('letterheadMsg', '')
}

async function saveLetterhead(): Promise<void> {
  const names = [...letterhead, 'invoice_template']
  const typed = readForm('letterhead', names)
  const logo = newLogo
  const saved = await saveSettings('letterhead', {
    // What nobody touched here stays as another admin may have set it since.
    ...Object.fromEntries(unsettled('letterhead', names).map(name => [name, typed[name]!.trim() || null])),
    ...(logo !== undefined && { logo_data: logo }),
  })
  if (!saved) return
  settle('letterhead', typed)
  if (newLogo === logo) newLogo = undefined
  tell('letterheadMsg', 'Saved — the next invoice opened prints with this.', 'ok')
  await loadPaper()
}

async function saveBands(): Promise<void> {
  const typed = readForm('bands', ['oem_case_high', 'oem_case_low'])
  const [high, low] = [Number(typed.oem_case_high), Number(typed.oem_case_low)]
  const problem = bandsProblem(high, low)
  if (problem) return tell('bandsMsg', problem)
  if (!(await saveSettings('bands', { oem_case_high: high, oem_case_low: low }))) return
  settle('bands', typed)
  void loadPaper()
  const rule = `the count sheet suggests whole OEM cases from ${high} of a case per call and none below ${low}.`
  tell('bandsMsg', `Saved — ${rule}`, 'ok')
}

async function saveSheet(): Promise<void> {
  const typed = readForm('sheet', ['equipment_price_list_id'])
  const chosen = $('sheet').querySelector('select')!.selectedOptions[0]!.textContent
  if (!(await saveSettings('sheet', { equipment_price_list_id: typed.equipment_price_list_id || null }))) return
  settle('sheet', typed)
  void loadPaper()
  tell(
    'sheetMsg',
    typed.equipment_price_list_id
      ? `Saved — a machine placed from now on is costed off ${chosen}.`
      : "Saved — a machine is costed off the account's own price list.",
    'ok',
  )
}

async function saveWeek(): Promise<void> {
  const typed = readForm('week', ['week_ends_on'])
  const day = Number(typed.week_ends_on)
  if (!(await saveSettings('week', { week_ends_on: day }))) return
  settle('week', typed)
  void loadPaper()
  rnSetWeekEnd(day)
  const expected = `week-ending boxes now expect a ${rnWeekEndName()}.`
  tell('weekMsg', `Saved — ${expected} Runs already entered keep the week they were filed under.`, 'ok')
}

export const paper: Card = {
  wire() {
    whenChanged(['arrival'], () => {
      if (page.LEVEL === 'distributor' && page.ME?.distributor_id) void loadPaper()
    })
    whenRead('sheet', loadPaper)
    onSubmit('letterhead', saveLetterhead)
    onSubmit('bands', saveBands)
    onSubmit('sheet', saveSheet)
    onSubmit('week', saveWeek)
    $('logoFile').addEventListener('change', () => void chooseLogo())
    $('logoRemove').addEventListener('click', () => {
      newLogo = null
      showLogo(newLogo)
    })
  },
}
