// The dialog behind the button "+ New price list".
import { saveRows, whyNot } from '../../data/index.ts'
import { boxOf, client, tell, typedIn, withButtonOff } from '../../page/index.ts'
import { closeModal, openModal } from '../../session/index.ts'
import { $ } from '../../theme/index.ts'
import { isCatalogueWhole, readCatalogue } from '../load.ts'
import { changed, page } from '../state.ts'
import { sameName } from './names.ts'

const say = (message: string) => tell('nlMsg', message)

/** The new list's id, made when the dialog opens: pressed again after a lost answer, the button makes no second list. */
let id = ''

async function open(): Promise<void> {
  if (!(await isCatalogueWhole())) return
  id = crypto.randomUUID()
  boxOf('nl_name').value = ''
  boxOf('nl_oem').checked = false
  say('')
  openModal('listDialog', boxOf('nl_name'))
}

async function create(): Promise<void> {
  const name = typedIn('nl_name')
  if (!name) return say('It needs a name.')
  const known = page.LISTS.find(list => sameName(list.name, name))
  if (known) return say(`“${known.name}” already exists — that name is taken.`)
  say('Creating…')
  const rest = { distributor_id: page.ME!.distributor_id! }
  const row = { key: { id }, now: { name, oem: boxOf('nl_oem').checked }, known: null, rest }
  const { data, error } = await withButtonOff('nlCreate', null, () => saveRows(client, 'rn_price_lists', [row]))
  if (error) return say(whyNot('Failed', error.message))
  readCatalogue.outdate()
  page.LISTS = [...page.LISTS, ...data!].sort((a, b) => a.name.localeCompare(b.name))
  void changed('lists')
  closeModal('listDialog')
}

export function wireNewList(): void {
  $('newList').addEventListener('click', () => void open())
  $('nlCreate').addEventListener('click', () => void create())
}
