// The count that a distributor admin calls on the vans.
import { isLive, lots } from '../../data/index.ts'
import { client, newest, tell, working } from '../../page/index.ts'
import { closeModal, openModal, rnIsAdmin } from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import type { Card } from '../card.ts'
import { page, whenChanged, type Territory } from '../state.ts'
import { countOpen, saveWords } from './words.ts'

/** When the count was opened, by territory, as last read. */
let opened = new Map<string, string>()

const readCounts = async () => client.from('rn_territory_counts').select('territory_id, opened_at')

const loadCounts = newest(readCounts, answer => {
  if (answer.error) {
    $('countLine').textContent = `Could not read the counts: ${answer.error.message}`
    return false
  }
  opened = new Map(answer.data.map(({ territory_id, opened_at }) => [territory_id, opened_at]))
  const open = countOpen(page.TERRS, opened)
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

/** The counts as the dialog showed them: what somebody opened since is not closed by it. */
let shown = opened
/** The territories that a press without an answer may have opened or closed. */
let unheard = new Set<string>()

const ticks = () => [...$('tcList').querySelectorAll('input')]

function openDialog(): void {
  shown = opened
  const isNew = !page.TERRS.some(({ id }) => shown.has(id))
  const line = ({ id, name }: Territory) => html`<label class="tick">
    <input type="checkbox" value="${id}"${(isNew || shown.has(id)) && html` checked`}> <span>Territory ${name}</span>
    ${shown.has(id) && html`<span class="pill good">open</span>`}
  </label>`
  draw($('tcList'), html`${page.TERRS.map(line)}`)
  tell('tcMsg', '')
  nameSave()
  openModal('mCount', $('tcCancel'))
}

function nameSave(): void {
  const ticked = ticks().filter(({ checked }) => checked).length
  $('tcSave').textContent = saveWords(ticked, page.TERRS.length, shown.size > 0)
}

function tickAll(checked: boolean): void {
  for (const box of ticks()) box.checked = checked
  nameSave()
}

/** Answers what went wrong, or null. */
async function writeCounts(add: string[], drop: string[]): Promise<string | null> {
  const table = () => client.from('rn_territory_counts')
  if (add.length) {
    const rows = page.TERRS.filter(({ id }) => add.includes(id)).map(({ id, distributor_id }) => ({
      territory_id: id,
      distributor_id: distributor_id ?? page.ME!.distributor_id!,
    }))
    // Somebody else may have opened one meanwhile, and its day stays.
    const { error } = await table().upsert(rows, { onConflict: 'territory_id', ignoreDuplicates: true })
    if (error) return error.message
  }
  for (const some of lots(drop)) {
    const gone = await table().delete().in('territory_id', some).select('territory_id')
    if (gone.error) return gone.error.message
    if (gone.data.length === some.length) continue
    const left = await table().select('territory_id').in('territory_id', some)
    if (left.error) return left.error.message
    if (left.data.length) return 'this login could not close the count on every territory'
  }
  return null
}

async function save(): Promise<void> {
  const turned = ticks().filter(({ value, checked }) => checked !== shown.has(value) || unheard.has(value))
  const idsOf = (opens: boolean) => turned.filter(({ checked }) => checked === opens).map(({ value }) => value)
  const problem = await working('mCount', () => writeCounts(idsOf(true), idsOf(false)))
  unheard = new Set(problem === null ? [] : turned.map(({ value }) => value))
  if (problem !== null) {
    void loadCounts()
    return tell('tcMsg', `Could not save: ${problem}`)
  }
  closeModal('mCount')
  await loadCounts()
}

export const territoryCount: Card = {
  wire() {
    whenChanged(['rollup'], () => void loadCounts())
    $('countOpen').addEventListener('click', openDialog)
    $('tcList').addEventListener('change', nameSave)
    $('tcAll').addEventListener('click', () => tickAll(true))
    $('tcNone').addEventListener('click', () => tickAll(false))
    $('tcCancel').addEventListener('click', () => closeModal('mCount'))
    $('tcSave').addEventListener('click', () => void save())
  },
}
