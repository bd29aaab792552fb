// What the distributor tells its stores: two cards on their page, and the e-mail after a visit.
import type { Row } from '../data/index.ts'
import { rnIsAdmin, rnToday } from '../session/index.ts'
import { $, draw, html, type Markup } from '../theme/index.ts'
import { tell } from './controls.ts'
import { fill, readForm, settle } from '../page/forms.ts'
import { loadShopBadge } from './grid.ts'
import { ntcDate } from './notice-rows.ts'
import { pressed } from './pressed.ts'
import { isEmpty, isShipped, savedWords, SHOP_SLOTS, type ShopText, type Slot } from './shop-slots.ts'
import { client, page } from './state.ts'
import { refusal, removal } from '../page/written.ts'

const formOf = ({ key }: Slot) => `shop-${key}`

function editor(slot: Slot): Markup {
  const { key, heading, about, shipped } = slot
  const form = formOf(slot)
  const mayWrite = rnIsAdmin(page.ME?.role)
  return html`<form id="${form}" class="card" data-slot="${key}" novalidate>
    <div class="head"><h2>${heading}</h2><p class="sub">${about}</p></div>
    <fieldset${!mayWrite && html` disabled`}>
      <div class="fields">
        ${shipped ? html`
          <label class="f wide">Subject <input name="title" autocomplete="off"></label>
          <label class="f wide">Message <textarea name="body" rows="12"></textarea></label>` : html`
          <label class="f wide">Title <input name="title" autocomplete="off" placeholder="what the card is headed"></label>
          <label class="f wide">Body <textarea name="body" rows="5" placeholder="the text of the card"></textarea></label>
          <label class="f">Link <input name="link_url" type="url" autocomplete="off" placeholder="https://"></label>
          <label class="f">Link reads <input name="link_label" autocomplete="off" placeholder="what the button says"></label>`}
      </div>
    </fieldset>
    <div class="row">
      ${mayWrite
        ? html`<button type="submit" id="${form}Save" class="btn go">Save ${heading.toLowerCase()}</button>
          ${shipped && html`<button type="button" class="btn" data-shipped
            title="Put the shipped wording back in the boxes; nothing changes until you save">Start from the default</button>`}`
        : html`<span class="muted">A distributor admin writes these.</span>`}
      <span class="stands muted"></span>
    </div>
  </form>`
}

function stands({ shipped }: Slot, row: Row<'rn_shop_cards'> | undefined): string {
  if (row) return `Last saved ${ntcDate(rnToday(row.updated_at))}`
  if (shipped) return 'This is the default wording — reps send it as it stands until you change it here.'
  return 'Not written yet — the store sees nothing here.'
}

let asked = 0
let isUnread = false

export async function loadShopCards(): Promise<void> {
  const mine = ++asked
  const { data, error } = await client.from('rn_shop_cards').select('*')
  if (mine !== asked) return
  $('shopCards').before($('shopMsg'))
  tell('shopMsg', error?.message ?? '')
  isUnread = !!error
  if (error) return
  // Made once: a text that somebody is at must not be drawn over.
  if (!$('shopCards').hasChildNodes()) draw($('shopCards'), html`${SHOP_SLOTS.map(editor)}`)
  for (const slot of SHOP_SLOTS) {
    const row = data.find(one => one.slot === slot.key)
    const { shipped } = slot
    fill(formOf(slot), {
      title: row?.title || shipped?.subject || '', body: row?.body || shipped?.body || '',
      ...!shipped && { link_url: row?.link_url ?? '', link_label: row?.link_label ?? '' },
    })
    $(formOf(slot)).querySelector('.stands')!.textContent = stands(slot, row)
  }
}

/** The view's one message line goes to where somebody is at work. */
function say(slot: Slot, message: string, tone: 'bad' | 'ok' = 'ok'): void {
  $(formOf(slot)).querySelector('.row')!.append($('shopMsg'))
  tell('shopMsg', message, tone)
}

/** Answers what went wrong, or null. */
async function write({ key }: Slot, text: ShopText | null): Promise<string | null> {
  const table = () => client.from('rn_shop_cards')
  const distributor_id = page.ME!.distributor_id!
  if (!text) {
    const gone = await table().delete().eq('distributor_id', distributor_id).eq('slot', key).select('id')
    return removal(gone, 1, () => table().select('id').eq('distributor_id', distributor_id).eq('slot', key))
  }
  const columns = Object.fromEntries(Object.entries(text).map(([name, value]) => [name, value || null]))
  return refusal(await table().upsert({ ...columns, distributor_id, slot: key }, { onConflict: 'distributor_id,slot' }).select('id'))
}

export async function saveShopCard(key: string): Promise<void> {
  const slot = SHOP_SLOTS.find(one => one.key === key)!
  const form = formOf(slot)
  const typed = readForm(form, slot.shipped ? ['title', 'body'] : ['title', 'body', 'link_url', 'link_label'])
  const of = (name: string) => typed[name]?.trim() ?? ''
  const text: ShopText = { title: of('title'), body: of('body'), link_url: of('link_url'), link_label: of('link_label') }
  if (text.link_url && !/^https?:\/\//i.test(text.link_url)) return say(slot, 'The link needs to start with http:// or https://', 'bad')
  const problem = await pressed(`${form}Save`, null, () => write(slot, isShipped(slot, text) || isEmpty(text) ? null : text))
  if (problem === null) settle(form, typed)
  await loadShopCards()
  if (problem === null) say(slot, savedWords(slot, text))
  else say(slot, `Not saved: ${problem}`, 'bad')
  void loadShopBadge()
}

function startFromShipped(form: HTMLFormElement): void {
  const slot = SHOP_SLOTS.find(({ key }) => key === form.dataset.slot)!
  form.querySelector('input')!.value = slot.shipped!.subject
  form.querySelector('textarea')!.value = slot.shipped!.body
  say(slot, 'The default wording is back in the boxes — press Save to use it.')
}

export function wireMarketing(): void {
  addEventListener('rn-data-online', () => { if (isUnread) void loadShopCards() })
  $('shopCards').addEventListener('submit', event => {
    event.preventDefault()
    void saveShopCard((event.target as HTMLElement).dataset.slot!)
  })
  $('shopCards').addEventListener('click', event => {
    const button = (event.target as Element).closest('[data-shipped]')
    if (button) startFromShipped(button.closest('form')!)
  })
}
