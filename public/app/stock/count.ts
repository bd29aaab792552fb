// The dialog in which a distributor admin opens and closes inventory counts, by territory. Reps can begin to count their vans only while one is open.
// What a rep has typed by then can still be posted after the count was closed: if it were refused, the rep would lose it on leaving the sheet.
import { isLive, saveRows, whyNot } from '../../data/index.ts'
import { client, newest, refusal, tell, withDialogOff } from '../../page/index.ts'
import { closeModal, openModal, rnIsAdmin } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import type { HomeCard } from '../card.ts'
import { page, whenChanged, type Territory } from '../state.ts'
import { countOpen, saveWords } from './words.ts'

/** When the inventory count of each territory was opened, by the territory's id. */
let openedAt = new Map<string, string>()

const readCounts = async () => client.from('rn_territory_counts').select('territory_id, opened_at')

const loadCounts = newest(readCounts, answer => {
  if (answer.error) {
    $('countLine').textContent = `Could not read the counts: ${answer.error.message}`
    return false
  }
  openedAt = new Map(answer.data.map(({ territory_id, opened_at }) => [territory_id, opened_at]))
  const open = countOpen(page.TERRS, openedAt)
  const where = open && `on ${open.where} since ${open.since}`
  draw(
    $('countLine'),
    open
      ? html`<span class="pill good">open</span> ${where} — reps see Count inventory until you close it.`
      : html`No count open. Reps do not see Count inventory until you open one.`,
  )
  $('countOpen').hidden = !rnIsAdmin(page.ME?.role)
  return isLive(answer)
})

/** The inventory counts that were open when the dialog was drawn. One that somebody else has opened since is not closed by saving. */
let openedWhenDrawn = openedAt

const ticks = () => [...$('tcList').querySelectorAll('input')]

function openDialog(): void {
  openedWhenDrawn = openedAt
  const isNoneOpen = !page.TERRS.some(({ id }) => openedWhenDrawn.has(id))
  const line = ({ id, name }: Territory) => html`<label class="tick">
    <input type="checkbox" value="${id}"${(isNoneOpen || openedWhenDrawn.has(id)) && html` checked`}> <span>Territory ${name}</span>
    ${openedWhenDrawn.has(id) && html`<span class="pill good">open</span>`}
  </label>`
  draw($('tcList'), html`${page.TERRS.map(line)}`)
  tell('tcMsg', '')
  labelSave()
  openModal('mCount', $('tcCancel'))
}

function labelSave(): void {
  const ticked = ticks().filter(({ checked }) => checked).length
  $('tcSave').textContent = saveWords(ticked, page.TERRS.length, openedWhenDrawn.size > 0)
}

function tickAll(checked: boolean): void {
  for (const box of ticks()) box.checked = checked
  labelSave()
}

async function save(): Promise<void> {
  // An inventory count that somebody else has opened since this dialog was drawn keeps its date.
  const rows = ticks().map(({ value, checked }) => ({
    key: { territory_id: value },
    now: checked ? {} : null,
    known: openedWhenDrawn.has(value) ? {} : null,
    rest: { distributor_id: page.TERRS.find(({ id }) => id === value)?.distributor_id ?? page.ME!.distributor_id! },
  }))
  const problem = await withDialogOff('mCount', async () =>
    refusal(await saveRows(client, 'rn_territory_counts', rows), 0),
  )
  if (problem !== null) {
    void loadCounts()
    return tell('tcMsg', whyNot('Could not save', problem))
  }
  closeModal('mCount')
  await loadCounts()
}

/** The line that says where an inventory count is open, and the dialog that opens and closes counts. */
export const territoryCount: HomeCard = {
  wire() {
    whenChanged(['rollup'], () => void loadCounts())
    $('countOpen').addEventListener('click', openDialog)
    $('tcList').addEventListener('change', labelSave)
    $('tcAll').addEventListener('click', () => tickAll(true))
    $('tcNone').addEventListener('click', () => tickAll(false))
    $('tcCancel').addEventListener('click', () => closeModal('mCount'))
    $('tcSave').addEventListener('click', () => void save())
  },
}
