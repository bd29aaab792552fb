// The form to request a special order outside of a call. It also asks for the store and the rep, which a call would know.
import { rnFetchAll } from '../../data/index.ts'
import { boxOf, client, enterPresses, newest, readStores, tell, typedIn, withButtonOff } from '../../page/index.ts'
import {
  normPart,
  numberIn,
  RN_CANON_LOOSE,
  RN_REQ_WORDS,
  rnCanonRow,
  rnIsAdmin,
  rnLoadCanon,
  rnRaiseSpecialOrder,
  rnRepsTerritory,
  usDayAt,
} from '../../session/index.ts'
import { $, draw, html } from '../../theme/index.ts'
import { readAtStart } from '../come-in.ts'
import { tidy } from '../figures.ts'
import { page } from '../state.ts'
import { renderSpecialOrders } from './list.ts'
import { sayUnread, SO_ACCTS, SO_NAMES } from './state.ts'

/** Reads the stores that an order can be for and, for admins, the people in whose name they may request it. */
async function readPickers() {
  const territory = page.TERR!.id
  const [stores, people] = await Promise.all([
    readStores(territory),
    rnIsAdmin(page.ME!.role)
      ? rnFetchAll(() => client.from('profiles').select('id, name, role').eq('territory_id', territory))
      : { data: [], error: null },
    rnLoadCanon(client),
  ])
  return { stores, people }
}

/** Fills a list of choices. If the person has chosen from it already, the choice stays. */
function fillChoices(id: string, blankChoice: string, options: { id: string; name: string | null }[]): void {
  const picker = $<HTMLSelectElement>(id)
  const chosen = picker.value
  draw(
    picker,
    html`<option value="">${blankChoice}</option>${options.map(({ id, name }) => html`<option value="${id}">${name || id}</option>`)}`,
  )
  picker.value = options.some(option => option.id === chosen) ? chosen : ''
}

const loadPickers = newest(readPickers, ({ stores, people }) => {
  const error = stores.error ?? people.error
  sayUnread({ stores: error?.message ?? '' })
  if (error) return false
  SO_ACCTS.clear()
  for (const { id, name, distributor_id } of stores.data) SO_ACCTS.set(id, { name, distributor_id })
  fillChoices('soAcct', 'choose an account', stores.data)
  const reps = people.data
    .filter(({ id, role }) => rnRepsTerritory(role) && id !== page.ME!.id)
    .sort((a, b) => (a.name ?? '').localeCompare(b.name ?? ''))
  for (const { id, name } of reps) SO_NAMES.set(id, name)
  fillChoices('soFor', 'me', reps)
  $('soForWrap').hidden = !reps.length
  return true
})

async function loadSpecialOrders(): Promise<void> {
  if (page.TERR) await Promise.all([loadPickers(), renderSpecialOrders()])
}

/** Shows which product the typed number means. A number that is not in the catalogue can be requested, too. */
function soHint(): void {
  const typed = typedIn('soPart')
  const product = rnCanonRow(typed)
  const hint = (words: string, isGood = false) =>
    draw($('soHint'), html`<span class="${isGood ? 'good' : 'gold'}">${words}</span>`)
  if (!typed) return draw($('soHint'), html``)
  if (!product) {
    return hint(
      RN_CANON_LOOSE?.get(normPart(typed)) === null
        ? `More than one product answers to “${typed}” — type the full number, or it goes as typed.`
        : `The catalogue cannot place “${typed}” — it will be sent exactly as typed.`,
    )
  }
  const name = `${product.part_no}${product.description ? ` — ${product.description}` : ''}`
  if (product.special_order) hint(name, true)
  else hint(`${name} — not marked special order in the catalogue; the request will still go`)
}

async function raiseSpecialOrder(): Promise<void> {
  tell('soMsg', '')
  const [account_id, part_no, qty] = [boxOf('soAcct').value, typedIn('soPart'), numberIn(boxOf('soQty').value)]
  const store = SO_ACCTS.get(account_id)
  if (!store) return tell('soMsg', 'Pick the account this is for.')
  if (!part_no) return tell('soMsg', 'A part number is needed.')
  if (!qty || qty <= 0) return tell('soMsg', 'How many is needed, and it has to be more than none.')
  // The id of the rep in whose name the request is made; blank for one's own.
  const other = boxOf('soFor').value
  tell('soMsg', 'Requesting…', 'busy')
  // The form is locked: what is typed from here on would not be sent.
  $('soForm').inert = true
  // `dup`: an earlier request for the same store and part that is still open, and was made outside of a call, too. If there is one, nothing more was
  // requested. `product`: the part in the catalogue, if it is there.
  const { ok, offline, dup, error, product } = await withButtonOff('soRaise', null, () =>
    rnRaiseSpecialOrder(client, {
      distributor_id: store.distributor_id ?? page.ME!.distributor_id,
      account_id,
      part_no,
      qty,
      needed_by: boxOf('soNeeded').value || null,
      note: boxOf('soNote').value,
      requested_by: other || page.ME!.id!,
    }),
  ).finally(() => {
    $('soForm').inert = false
  })
  if (offline)
    return tell(
      'soMsg',
      'No connection — a special order request is not held on the device. Ask again when there is signal.',
    )
  if (dup) {
    // The list may lack the earlier request: somebody else has made it, or the answer to it was lost.
    await renderSpecialOrders()
    return tell(
      'soMsg',
      `Already asked for: ${tidy(dup.qty)} × ${part_no} on ${usDayAt(dup.requested_at)} — ${RN_REQ_WORDS[dup.status] ?? dup.status}. Nothing was raised again.`,
    )
  }
  if (!ok) return tell('soMsg', `Could not raise the request: ${error}`)
  for (const box of ['soPart', 'soQty', 'soNeeded', 'soNote']) boxOf(box).value = ''
  soHint()
  await renderSpecialOrders()
  // Names the rep for whom somebody else has made the request.
  const whose = other ? ` in ${SO_NAMES.get(other) || 'the rep'}'s name` : ''
  const asTyped = product ? '' : ' The catalogue could not place that part number, so it carries it as typed.'
  tell(
    'soMsg',
    `Special order requested: ${tidy(qty)} × ${part_no} for ${store.name}${whose} — waiting for a distributor admin to approve it.${asTyped}`,
    'ok',
  )
}

export function wireAsk(): void {
  readAtStart(loadSpecialOrders)
  $('soPart').addEventListener('input', soHint)
  $('soRaise').addEventListener('click', () => void raiseSpecialOrder())
  enterPresses('soQty', 'soRaise')
}
