// "+ New price list".
import { closeModal, openModal } from '../session/index.ts'
import { $ } from '../theme/index.ts'
import { fillListFilter, isWhole } from './load.ts'
import { sameName } from './names.ts'
import { client, page, wordsOf } from './state.ts'

const box = (id: string) => $<HTMLInputElement>(id)
const say = (message: string) => { $('nlMsg').textContent = message }

/** The new list's own, however often it is sent. */
let id = ''

async function open(): Promise<void> {
  if (!await isWhole()) return
  id = crypto.randomUUID()
  box('nl_name').value = ''
  box('nl_oem').checked = false
  say('')
  openModal('listDialog', box('nl_name'))
}

async function create(): Promise<void> {
  const name = box('nl_name').value.trim()
  if (!name) return say('It needs a name.')
  const known = page.LISTS.find(list => sameName(list.name, name))
  if (known) return say(`“${known.name}” already exists — that name is taken.`)
  say('Creating…')
  const button = $<HTMLButtonElement>('nlCreate')
  button.disabled = true
  const { data, error } = await client.from('rn_price_lists')
    .upsert({ id, distributor_id: page.ME!.distributor_id!, name, oem: box('nl_oem').checked }).select('id, name, oem').single()
  button.disabled = false
  if (error) return say(`Failed: ${wordsOf(error)}`)
  page.LISTS = [...page.LISTS, data].sort((a, b) => a.name.localeCompare(b.name))
  fillListFilter()
  closeModal('listDialog')
}

export function wireNewList(): void {
  $('newList').addEventListener('click', () => void open())
  $('nlCreate').addEventListener('click', () => void create())
}
