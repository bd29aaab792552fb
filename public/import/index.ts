// Loads the master price workbook into the catalogue: what it would do is shown first, then it is written.
import { loadXlsx, rnEyes, rnIsAdmin, rnNav, rnProfile, rnRoleLabel, rnSignIn, rnSignOut, rnToday } from '../session/index.ts'
import { $, draw, html } from '../theme/index.ts'
import { apply } from './apply.ts'
import { dropReading, handleFile, readAgain } from './file.ts'
import { openLog, say } from './log.ts'
import { sayOfApply, showImpossible } from './preview.ts'
import { client, page } from './state.ts'

const box = (id: string) => $<HTMLInputElement>(id)

async function boot(): Promise<void> {
  const { data: { session } } = await client.auth.getSession()
  $('login').style.display = session ? 'none' : 'flex'
  if (!session) return
  const { data } = await rnProfile(client, session)
  page.ME = data ?? {}
  page.DIST = page.ME.distributor_id ?? null
  const { role, territory_id } = page.ME
  const mayImport = rnIsAdmin(role)
  rnNav('import.html', role, null, territory_id)
  draw($('who'), html`<b>${session.user.email}</b>${rnRoleLabel(role)}${!mayImport && ' · read-only'}`)
  $<HTMLFieldSetElement>('choices').disabled = !mayImport
  $('drop').classList.toggle('off', !mayImport)
  if (!mayImport) draw($('drop'), html`<b>Importing needs distributor admin</b><span>You are signed in as ${rnRoleLabel(role)}</span>`)
}

function wireSignIn(): void {
  const button = $<HTMLButtonElement>('signin')
  $('login').querySelector('.sub')!.textContent = 'Import · by Marrick Enterprises'
  rnEyes()
  button.addEventListener('click', async () => {
    button.disabled = true
    $('loginMsg').textContent = ''
    const start = () => void boot()
    const problem = await rnSignIn(client, box('email').value.trim(), box('pass').value, page.ME.id, start, start)
    button.disabled = false
    $('loginMsg').textContent = problem?.message ?? ''
  })
  box('pass').addEventListener('keydown', event => { if (event.key === 'Enter') button.click() })
  $('signout').addEventListener('click', () => void rnSignOut(client))
}

const isTooEarly = () => box('from').validity.rangeUnderflow

/** The date counts only with prices. */
function syncFrom(): void {
  $('fromRow').hidden = !box('pricing').checked
  if (box('pricing').checked && (!box('from').value || isTooEarly())) box('from').value = rnToday()
}

function wireChoices(): void {
  const drop = $('drop')
  const picker = box('file')
  const take = (file: File | undefined) => { if (file) void handleFile(file) }
  drop.addEventListener('click', () => {
    // The same file may be chosen again.
    picker.value = ''
    picker.click()
  })
  picker.addEventListener('change', () => take(picker.files?.[0]))
  // A file that misses the area would open in place of the page.
  for (const type of ['dragover', 'drop'] as const) document.addEventListener(type, event => event.preventDefault())
  document.addEventListener('dragover', event => drop.classList.toggle('over', drop.contains(event.target as Node)))
  document.addEventListener('drop', event => {
    drop.classList.remove('over')
    if (drop.contains(event.target as Node) && !drop.matches(':disabled')) take(event.dataTransfer?.files[0])
  })
  box('pricing').addEventListener('change', () => {
    syncFrom()
    readAgain()
  })
  box('from').addEventListener('change', () => {
    if (!isTooEarly()) return readAgain()
    dropReading()
    showImpossible('Prices cannot take effect before 1900-01-01.')
  })
  $('again').addEventListener('click', () => {
    dropReading()
    picker.value = ''
    $('preview').hidden = true
    $('drop').focus()
  })
}

function wireTabs(): void {
  const read = (change: () => unknown) => {
    change()
    readAgain()
  }
  $('tabs').addEventListener('change', event => {
    const tick = event.target as HTMLInputElement
    read(() => page.TAB_OFF[tick.checked ? 'delete' : 'add'](tick.dataset.tab!))
  })
  $('tabs').addEventListener('click', event => {
    const { id } = event.target as HTMLElement
    if (id === 'tickAll') read(() => page.TAB_OFF.clear())
    if (id !== 'untickAll') return
    read(() => { for (const { raw, kind } of page.TABS) if (kind !== 'history' && kind !== 'skipped') page.TAB_OFF.add(raw) })
  })
}

async function applyNow(): Promise<void> {
  const parsed = page.PARSED
  if (!parsed) return
  const button = $<HTMLButtonElement>('apply')
  const choices = ['choices', 'tabs', 'again'].map(id => $<HTMLFieldSetElement | HTMLButtonElement>(id))
  const busy = (on: boolean) => { for (const part of choices) part.disabled = on }
  button.disabled = true
  busy(true)
  page.IN_FORCE = null
  openLog()
  sayOfApply('')
  try {
    await apply(parsed, page.DIST)
    sayOfApply('Imported', 'ok')
  } catch (error) {
    say(`FAILED: ${error instanceof Error ? error.message : String(error)}`, 'bad')
    say('Nothing further was written. Fix the cause and run it again — the import is repeatable.')
    sayOfApply('Failed')
    button.disabled = false
  }
  busy(false)
}

wireSignIn()
wireChoices()
wireTabs()
$('apply').addEventListener('click', () => void applyNow())
syncFrom()
// A failure is told when a file comes that needs it.
loadXlsx().catch(() => {})
void boot()
